/*
 * Exercises building, growing, copying, converting, validating and transforming regions by
 * comparing stored words with hand-computed lists. Regions come from the adders or from RegionOf,
 * and WordsOf flattens contours, bounds and points into integers. Boxes are stored as left, top,
 * right, bottom with the far edges outside, while rectangles handed to the adders run top, left,
 * height, width, so the same numbers appear in a different order.
 */
#include "platform/services/regions/roi.h"

#include <cmath>

#include "platform/services/regions/roi_shapes.h"
#include "testing/checks.h"
#include "testing/regions.h"

namespace {

using Words = std::vector<int32_t>;

std::vector<uint32_t> Ids(const ROI_struct* roi) {
  std::vector<uint32_t> ids;
  for (const ROIContour_struct& contour : ContoursOf(roi)) ids.push_back(contour.id);
  return ids;
}

TEST(Roi, AddersStoreWordsAndExtendTheBounds) {
  const AutoROI roi;
  const auto added = [&](Status status) { return status ? Words{} : WordsOf(roi->last); };
  EXPECT_EQ(added(AddRectContour(roi, {20, 10, 50, 100})), (Words{10, 20, 110, 70}));
  // Zero height is stored as given, bottom equal to top, and the bounds checked below do not reach
  // out to this oval.
  EXPECT_EQ(added(AddOvalContour(roi, {500, 500, 0, 9})), (Words{500, 500, 509, 500}));
  EXPECT_EQ(added(AddRotatedRectContour(roi, {40, 30, 5, 6, -12.3456})),
            (Words{30, 40, 36, 45, -12346}));
  EXPECT_EQ(added(AddAnnulusContour(roi, {{50, 50}, 1, 2, 0, 3600090})),
            (Words{50, 50, 1, 2, 0, 90000}));
  EXPECT_EQ(added(AddClosedContour(roi, {{{20, 30}, {25, 30}, {20, 35}}})),
            (Words{20, 30, 25, 30, 20, 35, 20, 30}));
  EXPECT_TRUE(ROIIsClosed(roi));
  EXPECT_EQ(added(AddLineContour(roi, {-1, 80}, {3, 4})), (Words{-1, 80, 3, 4}));
  // -1 and 4 come from the line, 110 from the rectangle's right edge, and 81 from the line's pixel
  // row 80 plus one.
  EXPECT_EQ(WordsOf(roi->bounds), (Words{-1, 4, 110, 81}));
  EXPECT_FALSE(ROIIsClosed(roi));
  // INT32_MAX plus the width 1 has no int32_t result, so the add fails and the count below stays
  // 6.
  EXPECT_EQ(AddRectContour(roi, {0, INT32_MAX, 1, 1}), kBadRectangle);
  EXPECT_EQ(AddPointContour(nullptr, {}), kNullPointer);
  EXPECT_EQ(GetROIContourCount(roi), 6u);
  EXPECT_EQ(GetROIContour(roi, 6), nullptr);
}

TEST(Roi, AnyContourGrowsPointByPoint) {
  const AutoROI roi = RegionOf({{OVRA_CONTOUR_POLYLINE, {1, 2, 3, 4, 5, 6}}});
  ASSERT_NE(AddGrowableROIContour(roi, /*excluded=*/true, OVRA_CONTOUR_POLYGON), nullptr);
  // One contour starts with six words and the other with none, so growth is tried from both.
  for (ROIContour_struct* contour : {roi->first, roi->last}) {
    Words expected = WordsOf(contour);
    for (int i = 0; i < 1000; ++i) {
      ASSERT_EQ(AddROIContourCoordinate(contour, {{{i, -i}}}), kSuccess);
      expected.insert(expected.end(), {i, -i});
    }
    EXPECT_EQ(WordsOf(contour), expected);
  }
  EXPECT_EQ(roi->last->excluded, 1u);
  // This count is in words, two for each of the 1000 coordinates.
  EXPECT_EQ(GetROIContourPointCount(roi->last), 2000u);
  EXPECT_EQ(GetROIContourCoordinateCount(roi->last), 1000u);
}

TEST(Roi, CopiesKeepIdentifiersAndAppendedOnesGetNew) {
  const AutoROI source =
      RegionOf({{OVRA_CONTOUR_POINT, {1, 2}}, {OVRA_CONTOUR_POINT, {3, 4}, true}});
  // Raises the second id past its neighbour; the appended copies must then continue at 8 and 9.
  source->last->id = 7;
  const AutoROI copy = RegionOf({{OVRA_CONTOUR_POINT, {9, 9}}});
  ASSERT_EQ(CopyROI(source, copy), kSuccess);
  ASSERT_EQ(CopyROI(copy, copy, /*append=*/true), kSuccess);
  EXPECT_EQ(Ids(copy), (std::vector<uint32_t>{1, 7, 8, 9}));
  EXPECT_EQ(WordsOf(copy->bounds), (Words{1, 2, 4, 5}));
  EXPECT_EQ(copy->last->excluded, 1u);

  // With no id left above the last one, the new contours take the lowest free ones: 1 is in use,
  // so 2 and 3.
  copy->lastId = UINT32_MAX;
  ASSERT_EQ(CopyROI(source, copy, /*append=*/true), kSuccess);
  EXPECT_EQ(Ids(copy), (std::vector<uint32_t>{1, 7, 8, 9, 2, 3}));
}

TEST(Roi, TheHostFormKeepsEvenWhatIsNotUnderstood) {
  const std::vector<TestContour> contours{
      {OVRA_CONTOUR_OVAL, {1, 2, 3, 4}, true}, {99, {5}}, {OVRA_CONTOUR_ANNULUS, {}}};
  HostRegion host(RegionOf({{OVRA_CONTOUR_POINT, {0, 0}}}));
  ASSERT_EQ(ConvertToGWROI(RegionOf(contours), host), kSuccess);
  const AutoROI back(host);
  ASSERT_EQ(back->contourCount, 3u);
  for (const ROIContour_struct& contour : ContoursOf(back)) {
    const TestContour& expected = contours[contour.id - 1];
    EXPECT_EQ(std::tuple(contour.kind, WordsOf(&contour), bool(contour.excluded)),
              std::tie(expected.kind, expected.words, expected.excluded));
  }
  EXPECT_EQ(WordsOf(back->bounds), (Words{1, 2, 3, 4}));
  EXPECT_EQ(CreateFromGWROI(nullptr), nullptr);
}

TEST(Roi, TheHostFormKeepsTheHandlesThatItHas) {
  HostRegion host(RegionOf({{OVRA_CONTOUR_POINT, {0, 0}}, {OVRA_CONTOUR_POINT, {1, 1}}}));
  const auto handles = [region = static_cast<GW_ROI*>(host)] {
    return std::tuple(region->bounds, region->contours,
                      HostElements<GW_ROIContour>(region->contours)[0].words);
  };
  const auto known = handles();
  // Contour count and word count both change here, from two contours of two words to one of four,
  // yet the handles stay.
  ASSERT_EQ(ConvertToGWROI(RegionOf({{OVRA_CONTOUR_OVAL, {1, 2, 3, 4}}}), host), kSuccess);
  EXPECT_EQ(handles(), known);
  EXPECT_EQ(WordsOf(AutoROI(host)->first), (Words{1, 2, 3, 4}));
}

TEST(Roi, Validation) {
  const auto check = [](TestContour contour, bool strict) {
    return ValidateROIContour(RegionOf({contour})->first, strict);
  };
  EXPECT_EQ(check({OVRA_CONTOUR_RECT, {5, 5, 5, 5}}, true), kSuccess);
  EXPECT_EQ(check({OVRA_CONTOUR_RECT, {5, 5, 4, 5}}, false), kSuccess);
  EXPECT_EQ(check({OVRA_CONTOUR_RECT, {5, 5, 4, 5}}, true), kBadRegion);
  EXPECT_EQ(check({OVRA_CONTOUR_ROTATED_RECT, {0, 0, 5, 5}}, false), kBadRegion);
  EXPECT_EQ(check({13, {0, 0}}, false), kBadRegion);
}

TEST(Roi, CornersOfRotatedRectanglesAndAnnuli) {
  // The pixel centres span 10 to 20 and 20 to 24 around (15, 22). The top left one, 5 left and 2
  // above, turns a quarter to (13, 27).
  const int32_t quarterTurn[] = {10, 20, 21, 25, 90000};
  const ROIRotatedGeometry shape = ComputeInclusiveRotatedRectangle(quarterTurn);
  Words corners;
  for (const auto [x, y] : shape.corners)
    corners.insert(corners.end(), {int(std::lround(x)), int(std::lround(y))});
  EXPECT_EQ(corners, (Words{13, 27, 13, 17, 17, 27, 17, 17}));
  EXPECT_EQ(shape.top, std::min(shape.corners[1].y, shape.corners[3].y));

  const int32_t arc[] = {50, 50, 10, 20, -270000, 180000}, ring[] = {0, 0, 1, 2, 0, 360000};
  const ROIAnnulus a = ConvertToROIAnnulus(arc);
  EXPECT_EQ(WordsOf({{a.innerStart, a.innerEnd, a.outerStart, a.outerEnd}}),
            (Words{50, 40, 40, 50, 50, 30, 30, 50}));
  EXPECT_NEAR(a.startAngle, M_PI / 2, 1e-9);
  EXPECT_EQ(ConvertToROIAnnulus(ring).startAngle, ConvertToROIAnnulus(ring).endAngle);
}

TEST(Roi, TransformsBetweenCoordinateSystems) {
  const CoordinateSystem base{{10, 10}, 0, 0}, quarter{{10, 10}, 90, 0}, slanted{{10, 10}, 30, 0};
  const CoordinateSystem shifted{{-0.5f, 12}, 0, 0}, mirrored{{10, 10}, 0, 1};
  struct Case {
    CoordinateSystem to;
    TestContour in, out;
  };
  // In the second case the shift is (-10.5, 2): -10.5 becomes -11 and 9.5 becomes 9, so halves go
  // the same way and the line keeps its length. In the third the pixels 10 to 15 by 10 to 12 turn
  // to 10 to 12 by 5 to 10, and the far edges lie one beyond. Mirroring maps y to 20 - y, and it
  // negates and swaps the ring's angles so that the arc still runs counter-clockwise.
  const Case cases[] = {
      {quarter, {OVRA_CONTOUR_POINT, {20, 10}}, {OVRA_CONTOUR_POINT, {10, 0}}},
      {shifted, {OVRA_CONTOUR_LINE, {0, 0, 20, 0}}, {OVRA_CONTOUR_LINE, {-11, 2, 9, 2}}},
      {quarter, {OVRA_CONTOUR_RECT, {10, 10, 16, 13}}, {OVRA_CONTOUR_RECT, {10, 5, 13, 11}}},
      {slanted,
       {OVRA_CONTOUR_RECT, {8, 9, 13, 12}},
       {OVRA_CONTOUR_ROTATED_RECT, {8, 9, 13, 12, 30000}}},
      {slanted, {OVRA_CONTOUR_OVAL, {18, 8, 23, 13}}, {OVRA_CONTOUR_OVAL, {17, 3, 22, 8}}},
      {slanted,
       {OVRA_CONTOUR_OVAL, {8, 10, 13, 11}},
       {OVRA_CONTOUR_POLYGON, {12, 9, 11, 10, 10, 10, 9, 11, 8, 11, 9, 11, 10, 10, 11, 10, 12, 9}}},
      {mirrored,
       {OVRA_CONTOUR_ROTATED_RECT, {0, 0, 5, 3, 20000}},
       {OVRA_CONTOUR_ROTATED_RECT, {0, 18, 5, 21, -20000}}},
      {mirrored,
       {OVRA_CONTOUR_ANNULUS, {1, 2, 3, 4, 10000, 50000}},
       {OVRA_CONTOUR_ANNULUS, {1, 18, 3, 4, -50000, -10000}}},
      {quarter, {99, {1, 2}}, {99, {1, 2}}}};
  for (const auto& [to, in, out] : cases) {
    const AutoROI roi = RegionOf({in});
    // Equal systems must change nothing, even at a slant, where a plain rectangle could otherwise
    // become a rotated one.
    ASSERT_EQ(TransformROIContour(roi->first, slanted, slanted), kSuccess);
    ASSERT_EQ(TransformROIContour(roi->first, base, to), kSuccess);
    EXPECT_EQ(roi->first->kind, out.kind);
    EXPECT_EQ(WordsOf(roi->first), out.words);
  }
  EXPECT_EQ(TransformROIContour(RegionOf({cases[0].in})->first, base, {{0, 0}, NAN, 0}),
            kBadRegion);
}

}  // namespace
