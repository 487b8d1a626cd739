/*
 * Checks the contour adders through their C interface, first for what they store and then for
 * which error wins when several arguments are bad. The first test builds one region with every
 * adder and then walks its contour list in step with a table of expectations.
 */
#include "frame/calls/results.h"
#include "ovra/regions.h"
#include "platform/services/regions/roi.h"
#include "testing/checks.h"

namespace {

constexpr Point_struct kCorners[] = {{1, 2}, {7, 2}, {4, 9}};

TEST(RegionBuilding, EachAdderAppendsItsShapeAndTellsItsIdentifier) {
  // The braces below evaluate their calls from top to bottom, so the rows of the table stand in
  // the order of the contour list.
  const CallerResult<ROI_struct> owner(ovraCreateROI());
  ROI_struct* roi = owner.get();
  const struct {
    ContourID id;
    uint32_t kind;
    // Rectangles are stored by their edges: top 1, left 2, height 30, width 40 become 2, 1, 42,
    // 31. Angles are stored in thousandths, so 5 becomes 5000.
    std::vector<int32_t> words;
  } cases[] = {
      {ovraAddPointContour(roi, {1, 2}), OVRA_CONTOUR_POINT, {1, 2}},
      {ovraAddLineContour(roi, {1, 2}, {3, 4}), OVRA_CONTOUR_LINE, {1, 2, 3, 4}},
      {ovraAddRectContour(roi, {1, 2, 30, 40}), OVRA_CONTOUR_RECT, {2, 1, 42, 31}},
      {ovraAddOvalContour(roi, {1, 2, 30, 40}), OVRA_CONTOUR_OVAL, {2, 1, 42, 31}},
      {ovraAddClosedContour(roi, kCorners, 3), OVRA_CONTOUR_POLYGON, {1, 2, 7, 2, 4, 9, 1, 2}},
      {ovraAddClosedContour(roi, kCorners, -3), OVRA_CONTOUR_POLYGON, {}},
      {ovraAddOpenContour(roi, kCorners, 3), OVRA_CONTOUR_POLYLINE, {1, 2, 7, 2, 4, 9}},
      {ovraAddAnnulusContour(roi, {{5, 6}, 2, 4, 10, 20}),
       OVRA_CONTOUR_ANNULUS,
       {5, 6, 2, 4, 10'000, 20'000}},
      {ovraAddRotatedRectContour(roi, {1, 2, 3, 4, 5}),
       OVRA_CONTOUR_ROTATED_RECT,
       {2, 1, 6, 4, 5000}},
      {ovraAddRotatedRectContour2(roi, {1, 2, 3, 4, 5}),
       OVRA_CONTOUR_ROTATED_RECT,
       {2, 1, 6, 4, 5000}},
  };
  // Must stop the test on a mismatch, as the loop follows `next` once per row.
  ASSERT_EQ(roi->contourCount, std::size(cases));
  const ROIContour_struct* contour = roi->first;
  for (const auto& [id, kind, words] : cases) {
    EXPECT_EQ(contour->id, id);
    EXPECT_EQ(contour->kind, kind);
    EXPECT_TRUE(std::ranges::equal(ContourWords(contour), words)) << kind;
    contour = contour->next;
  }
}

TEST(RegionBuilding, RefusesNegativeSidesBeforeAMissingRegion) {
  EXPECT_EQ(Outcome(ovraAddRectContour(nullptr, {0, 0, -1, 5})), kBadRectangle);
  EXPECT_EQ(Outcome(ovraAddOvalContour(nullptr, {0, 0, 1, 5})), kNullPointer);
  // The exported function is named, not the shared AddCall.
  EXPECT_EQ(FailedFunction(), "ovraAddOvalContour");
  EXPECT_EQ(Outcome(ovraAddOpenContour(AutoROI(), nullptr, 0)), kNullPointer);
}

}  // namespace
