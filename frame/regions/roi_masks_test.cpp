/*
 * Checks that masks survive the way to regions and back, and pins down the order of points, the
 * point limit and the disposal of regions. Most tests trace through Traced, which also expects
 * success.
 */
#include "frame/regions/roi_masks.h"

#include <random>

#include "frame/calls/roi_result.h"
#include "testing/checks.h"
#include "testing/regions.h"

namespace {

using Words = std::vector<int32_t>;

AutoROI Traced(const GRImage_struct* mask, TracingOptions options = {}, uint32_t* cut = nullptr) {
  AutoROI roi;
  EXPECT_EQ(MaskToROIImpl(mask, options, roi, cut), kSuccess);
  return roi;
}

TEST(RoiMasks, RandomMasksComeBackPixelForPixel) {
  // Fixed seeds make a failing round repeatable.
  std::mt19937 random(1);
  for (int round = 0; round < 3000; ++round) {
    // Noise is read at x / grain, so pixels form blocks of up to 3 by 3.
    const int width = 1 + random() % 40, height = 1 + random() % 30, grain = 1 + round % 3;
    const TestImage noise = RandomImage<PixelU8>(width, height, round);
    // 0 gives an empty mask and 256 a full one, since a U8 pixel is at most 255.
    const unsigned density = random() % 257;
    const TestImage mask = GeneratedImage<PixelU8>(width, height, [&](int x, int y) {
      return noise.at<PixelU8>(x / grain, y / grain) < density;
    });
    const AutoROI roi = Traced(mask);
    ASSERT_TRUE(SamePixels(MaskOf(roi, width, height), mask)) << "round " << round;
    for (const ROIContour_struct& contour : ContoursOf(roi))
      ASSERT_TRUE(SamePixel(ContourPoints(&contour).front(), ContourPoints(&contour).back()));
  }
}

TEST(RoiMasks, IslandsInHolesAndTheOffsetComeBack) {
  const AutoROI roi = RegionOf({{OVRA_CONTOUR_ROTATED_RECT, {-30, -20, 40, 30, 25000}},
                                {OVRA_CONTOUR_OVAL, {-15, -12, 25, 22}, true},
                                {OVRA_CONTOUR_ANNULUS, {5, 5, 4, 9, 0, 0}}});
  const TestImage mask, again;
  // Without a model the mask takes size and offset from the region, which starts at negative
  // coordinates. Tracing has to add that offset again for the comparison at 60 by 60 to hold.
  ASSERT_EQ(ROIToMaskCore(mask, nullptr, roi, 255), kSuccess);
  const AutoROI traced = Traced(mask);
  // The turned rectangle, the oval hole in it, the ring inside that hole and the ring's own hole.
  // Without holes two remain.
  EXPECT_EQ(traced->contourCount, 4u);
  ASSERT_EQ(ROIToMaskCoreAt(again, 60, 60, traced, 1), kSuccess);
  EXPECT_TRUE(SamePixels(again, MaskOf(roi, 60, 60)));
  EXPECT_EQ(Traced(mask, {.externalOnly = true})->contourCount, 2u);
}

TEST(RoiMasks, OutlinesRunDownTheLeftSideAndHolesLieOnTheirOwnPixels) {
  const AutoROI roi = Traced(Drawn({".##.", "#..#", "####"}));
  ASSERT_EQ(roi->contourCount, 2u);
  // From the first pixel down the left side, along the bottom, up the right side and back to the
  // start.
  EXPECT_EQ(WordsOf(roi->first), (Words{1, 0, 0, 1, 0, 2, 1, 2, 2, 2, 3, 2, 3, 1, 2, 0, 1, 0}));
  EXPECT_EQ(WordsOf(roi->last), (Words{2, 1, 2, 1, 1, 1, 1, 1, 2, 1}));
  // The far edges lie outside: columns 0 to 3 give 4.
  EXPECT_EQ(WordsOf(roi->bounds), (Words{0, 0, 4, 3}));
}

TEST(RoiMasks, ThePointLimitSpansAllContours) {
  const TestImage mask = Drawn({"#.#"});  // three points for each pixel
  // Six points fit exactly. Five cut the second contour short but keep it, three leave no room to
  // begin it, and a negative limit allows none.
  for (const auto& [limit, contours, expectedCut] :
       {std::tuple{6, 2u, 0u}, {5, 2u, 1u}, {3, 1u, 1u}, {-1, 0u, 1u}}) {
    // A start value that tracing never reports shows that 0 is really written.
    uint32_t cut = 7;
    EXPECT_EQ(Traced(mask, {limit}, &cut)->contourCount, contours) << limit;
    EXPECT_EQ(cut, expectedCut) << limit;
  }
  EXPECT_EQ(MaskToROIImpl(TestImage(OVRA_IMAGE_I16), {}, AutoROI()), kTypeNotSupported);
}

TEST(RoiMasks, ARegionHandedToACallerIsKnownByItsDisposeProcedure) {
  auto result = HandToCaller(RegionOf({{OVRA_CONTOUR_POINT, {1, 2}}}));
  EXPECT_EQ(FindDisposeProc(result.get()), &DisposeROIProc);
  // release() gives up ownership, so the region is disposed of once.
  EXPECT_EQ(DisposeObject(result.release()), kSuccess);
  EXPECT_EQ(DisposeROIProc(nullptr, nullptr), kNullPointer);
}

}  // namespace
