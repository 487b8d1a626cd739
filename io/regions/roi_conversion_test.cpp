/*
 * Exercises region editing and conversion through both the C interface and the host interface.
 * Small images drawn as text are traced into regions, moved, and drawn back, so that a comparison
 * of pixels covers the whole round trip. The host tests pass one error record through several
 * calls and examine it at the end.
 */
#include "frame/calls/results.h"
#include "gw/region_conversion.h"
#include "ovra/region_editing.h"
#include "testing/checks.h"
#include "testing/regions.h"

namespace {

using Words = std::vector<int32_t>;

// Reorders the box as left, top, width, height, whereas Rect_struct begins with top, left.
Words BoxOf(const ROI_struct* roi) {
  Rect_struct box{};
  EXPECT_TRUE(ovraGetROIBoundingBox(roi, &box));
  return {box.left, box.top, box.width, box.height};
}

TEST(RegionEditing, TheBoundsAndTheEndsOfTheListFollowEveryChange) {
  const AutoROI roi;
  const ContourID first = ovraAddPointContour(roi, {1, 2}),
                  last = ovraAddRectContour(roi, {5, 5, 2, 3});
  // The point goes from 1, 2 to 11, 2. Together with the rectangle, which covers x 5 to 7 and y 5
  // to 6, the box runs from 5, 2 to 11, 6: width 7, height 5.
  ASSERT_TRUE(ovraMoveContour(roi, first, 10, 0));
  EXPECT_EQ(BoxOf(roi), (Words{5, 2, 7, 5}));
  ASSERT_TRUE(ovraRemoveContour(roi, last));
  EXPECT_EQ(BoxOf(roi), (Words{11, 2, 1, 1}));
  // The copy goes to the end of the same region, so removing the original makes it the new head of
  // the list.
  const ContourID copy = ovraCopyContour(roi, roi, first);
  ASSERT_TRUE(ovraRemoveContour(roi, first));
  EXPECT_EQ(ovraGetContour(roi, 0), copy);
  EXPECT_EQ(Outcome(ovraGetContour(roi, 1)), kBadContourIndex);
  EXPECT_EQ(Outcome(ovraRemoveContour(roi, first)), kContourNotInRegion);
  ASSERT_TRUE(ovraRemoveContour(roi, OVRA_ALL_CONTOURS));
  // A count of 0 is a valid answer, so a null region gives -1.
  EXPECT_EQ(std::pair(ovraGetContourCount(roi), ovraGetContourCount(nullptr)), std::pair(0, -1));
}

TEST(RegionConversion, AMaskComesBackWithItsHolesFilled) {
  const TestImage mask = Drawn({"###..#", "#.#...", "###.##"}), back;
  int32_t complete = 0, fits = 0;
  const CallerResult<ROI_struct> roi(ovraMaskToROI(mask, &complete));
  // Inside pixels become 7 and all others 2. The hole at row 1, column 1 becomes 7 too, because
  // ovraMaskToROI keeps only outer contours.
  ASSERT_TRUE(ovraROIToMask2(back, roi.get(), 7, 2, mask, &fits));
  EXPECT_TRUE(SamePixels(back, Drawn({"777227", "777222", "777277"})));
  EXPECT_TRUE(complete && fits);
  // Moves everything one column to the right. The pixels from column 5 would land in column 6 of a
  // mask six wide, so they are lost and `fits` becomes 0.
  ASSERT_TRUE(ovraTransformROI(roi.get(), {0, 0}, 0, {1, 0}, 0) &&
              ovraROIToMask(back, roi.get(), 1, mask, &fits));
  EXPECT_TRUE(SamePixels(back, Drawn({".###..", ".###..", ".###.#"})));
  EXPECT_FALSE(fits);
}

TEST(RegionConversion, WithoutLabelsEveryValueGetsItsRegionNegativeOnesToo) {
  const TestImage image = ImageOf<PixelI16>({{7, -3, -3, 0}});
  const CallerResult<LabelToROIReport_struct> report(ovraLabelToROI(image, nullptr, 0, 100, 1));
  // The labels come in ascending order, so index 0 is -3, found in columns 1 and 2, and index 2 is
  // 7, found in column 0.
  ASSERT_EQ(Words(report->labels, report->labels + report->labelCount), (Words{-3, 0, 7}));
  EXPECT_EQ(BoxOf(report->rois[0]), (Words{1, 0, 2, 1}));
  EXPECT_EQ(BoxOf(report->rois[2]), (Words{0, 0, 1, 1}));
}

TEST(RegionConversion, TheHostsRegionsAreExtendedUngroupedAndGrouped) {
  HostRegion roi(AutoROI{}), group(AutoROI{});
  HostError error;
  const Point_struct a{1, 2}, b{3, 4};
  GW_ConvertPointToROI(roi, &a, &error);
  GW_ConvertLineToROI(roi, &a, &b, &error);
  // One part more than there are contours, to see the spare one become an empty region.
  const HostArray<GW_ROI> parts{{}, {}, {}};
  GW_UngroupROIs(parts, roi, &error);
  GW_GroupROIs(parts, group, &error);
  ASSERT_EQ(error.Take(), kSuccess);
  Words counts;
  for (GW_ROI& part : HostElements<GW_ROI>(parts))
    counts.push_back(HostCount(part.contours)), (void)DisposeGWROI(&part);
  // The point and the line fill one part each. The empty third part adds nothing to the group, so
  // its last contour is still the line.
  EXPECT_EQ(counts, (Words{1, 1, 0}));
  EXPECT_EQ(WordsOf(AutoROI(group)->last), (Words{1, 2, 3, 4}));
}

TEST(RegionConversion, TheHostTracesMovesAndFillsARegion) {
  const TestImage labels = Drawn({"11...", "1..2.", "....."}), mask;
  HostRegion traced(AutoROI{}), moved(AutoROI{});
  HostError error;
  // Both start at 9, so the zero sum below shows that the calls wrote them.
  uint32_t cut = 9, sticksOut = 9;
  const CoordinateSystem from{{0, 0}, 0, 0}, to{{1, 1}, 0, 0};
  GW_MaskToROI(labels.ref(), 100, 1, traced, &cut, &error);
  GW_TransformROI_v2(traced, &from, &to, moved, &error);
  // Every traced pixel moves by one column and one row: the 2 at column 3, row 1 lands at column
  // 4, row 2. The fill value is 5 whatever the label was.
  GW_ROIToMask(mask.ref(), labels.ref(), moved, 5, &sticksOut, &error);
  EXPECT_TRUE(SamePixels(mask, Drawn({".....", ".55..", ".5..5"})));
  EXPECT_EQ(cut + sticksOut, 0u);

  const HostArray<GW_ROI> rois{GW_ROI{}};
  // `flags` has its one element in advance, while `found` starts empty and is sized by the call.
  const HostArray<uint32_t> found, flags{9};
  const uint8_t externalOnly = 1;
  GW_LabelToROI(labels.ref(), HostArray<uint32_t>{2}, 100, &externalOnly, rois, found, flags,
                &error);
  ASSERT_EQ(error.Take(), kSuccess);
  GW_ROI& second = HostElements<GW_ROI>(rois)[0];
  EXPECT_EQ(BoxOf(AutoROI(&second)), (Words{3, 1, 1, 1}));
  EXPECT_EQ(std::pair(found.elements().at(0), flags.elements().at(0)), std::pair(2u, 0u));
  (void)DisposeGWROI(&second);
}

TEST(RegionEditing, TheBoxOfARotatedRectangleLiesAboutItsCentre) {
  // The centre is 40, 25. At 30 degrees the width is 40 cos 30 + 30 sin 30 = 49.64 and the height
  // 45.98, so the box starts at 15.18, 2.01. The fractions are dropped.
  const Rect_struct box = ovraMakeRectFromRotatedRect({10, 20, 30, 40, 30});
  EXPECT_EQ((Words{box.top, box.left, box.height, box.width}), (Words{2, 15, 45, 49}));
}

TEST(RegionConversion, BothInterfacesGiveThePointsOfACurve) {
  const TestImage image = Drawn({".......", ".#####.", "......."});
  int32_t count;
  const CallerResult<ContourPointsSegment_struct> segments(ovraGetPointsOnContour(image, &count));
  // Five pixels in a row make one curve of five points.
  ASSERT_EQ(std::pair(count, segments->pointCount), std::pair(1, 5u));
  const HostArray<GW_ContourSegment> hostSegments;
  HostError error;
  GW_GetPointsOnContour2(image.ref(), hostSegments, nullptr, &error);
  const GWHandle points = hostSegments.elements().at(0).points;
  EXPECT_EQ(HostElements<ContourPoint_struct>(points)[4].x, segments->points[4].x);
  // The points are a separate handle that HostArray does not release here.
  DisposeHandle(points);
}

}  // namespace
