/*
 * Checks reconstruction through the plain C functions and through the ones that report to a
 * HostError. Grey results are compared, in each type that ForEachGreyType supplies, with a slow
 * reference that applies the definition until nothing changes. Binary results are compared with
 * small drawings. The last test feeds in unusable input, where the status counts and the image
 * must stay as it was.
 */
#include "ovra/reconstruction.h"

#include <cmath>

#include "gw/morphology.h"
#include "platform/services/regions/rectangles.h"
#include "testing/checks.h"
#include "testing/plain_filters.h"
#include "testing/regions.h"

namespace {

// Clips the marker by the source, then lets levels spread in passes until one changes nothing.
// Pixels where `inside` is 0 neither give nor take, and come back with the marker's own, unclipped
// values.
template <class P>
TestImage Plainly(const TestImage& source, TestImage marker, const TestImage& inside,
                  const StructuringElement_struct& element, bool byErosion) {
  // Erosion is dilation with the order turned round, so max takes the place of min and the rest
  // serves both.
  const auto lower = [=](auto a, auto b) { return byErosion ? std::max(a, b) : std::min(a, b); };
  const auto clip = [&](auto own, auto limit) { return lower(own, limit); };
  const TestImage clipped = Combined<P>(clip, marker, source);
  const auto levels = WritablePixelsOf<P>(clipped);
  const auto counts = [&](int x, int y) {
    return IsInside(source, {x, y}) && inside.at<PixelU8>(x, y);
  };
  for (bool changed = true; std::exchange(changed, false);) {
    for (int i = 0; i < source->width * source->height; ++i) {
      const int x = i % source->width, y = i / source->width;
      if (!counts(x, y)) continue;
      // A later neighbour may still raise this pixel after the copy, but the last pass changes no
      // level, so its copies are final.
      marker.at<P>(x, y) = levels(x, y);
      for (int j = 0; j < element.columns * element.rows; ++j) {
        const int u = x + j % element.columns - element.columns / 2,
                  v = y + j / element.columns - element.rows / 2;
        if (!element.values[j] || !counts(u, v)) continue;
        const auto given = lower(levels(x, y), source.at<P>(u, v));
        // Holds only if `given` is strictly higher. In a dilation, level 7 beside a source pixel
        // of 5 gives 5: a level of 2 there rises to 5, while a 5 stays and lets the loop end.
        if (lower(given, levels(u, v)) != given) levels(u, v) = given, changed = true;
      }
    }
  }
  return marker;
}

TEST(Reconstruction, EqualsItsDefinitionInEveryType) {
  constexpr int kWidth = 37, kHeight = 21;
  const int32_t cross[] = {0, 1, 0, 1, 1, 1, 0, 1, 0};
  // Moves to (1, -1), (-2, 0), (1, 0), (-1, 1) and (0, 1). The centre is 0 and the shape is
  // lopsided, so a mirrored element would reach other pixels.
  const int32_t skewed[] = {0, 0, 0, 1, 0, 1, 0, 0, 1, 0, 0, 1, 1, 0, 0};
  const AutoROI none, oval = RegionOf({{OVRA_CONTOUR_OVAL, {5, 3, 45, 18}}});
  const TestImage all = GeneratedImage<PixelU8>(kWidth, kHeight, [](int, int) { return 1; });
  ForEachGreyType([&]<class P, class T = ValueOf<P>>(P) {
    const TestImage source = RandomImage<P>(kWidth, kHeight),
                    seeds = RandomImage<P>(kWidth, kHeight, 2);
    // Bit 1 picks erosion, 2 the oval, 4 the skewed element; variant 6 is a dilation in the oval
    // with the skewed one.
    for (int variant = 0; variant < 8; ++variant) {
      const bool byErosion = variant & 1, inOval = variant & 2;
      const auto element = variant & 4 ? StructuringElement_struct{5, 3, 0, skewed}
                                       : StructuringElement_struct{3, 3, 1, cross};
      const TestImage marker = WithBorder(GeneratedImage<P>(kWidth, kHeight, [&](int x, int y) {
        return x % 9 + y % 8 == 0 ? seeds.at<P>(x, y) : byErosion ? kHighest<T> : kLowest<T>;
      }));
      // Worked out before the call, which may write its result over the marker.
      const TestImage expected = Plainly<P>(
          source, marker, inOval ? MaskOf(oval, kWidth, kHeight) : all, element, byErosion);
      // Both ways of working in place are covered. In the oval the result replaces the source
      // copy, yet pixels outside it must end up with the marker's values.
      const TestImage copy = source, &result = inOval ? copy : marker;
      ASSERT_TRUE(ovraGrayMorphologyReconstruct(result, copy, marker, nullptr, 0, byErosion,
                                                &element, inOval ? oval : none));
      EXPECT_TRUE(SamePixels(result, expected)) << variant;
    }
  });
}

TEST(Reconstruction, BinaryFromPoints) {
  const TestImage source = Drawn({"77..7.", "..7.7.", "77..7."}), result;
  // Coordinates are cut, not rounded: (0.9, 0.9) means pixel (0, 0), which is set, while (1, 1) is
  // background.
  const PointFloat object{0.9f, 0.9f}, background{5, 0};
  ASSERT_TRUE(ovraMorphologyReconstruct(result, source, nullptr, &object, 1, 0, 1, nullptr));
  EXPECT_TRUE(SamePixels(result, Drawn({"##....", "..#...", "##...."})));
  // With 2 instead of 1, diagonal neighbours no longer connect, so the object ends after its first
  // two pixels.
  ASSERT_TRUE(ovraMorphologyReconstruct(result, source, nullptr, &object, 1, 0, 2, nullptr));
  EXPECT_TRUE(SamePixels(result, Drawn({"##....", "......", "......"})));
  HostError error;
  GW_MorphologyReconstruct(source.ref(), source.ref(), nullptr, HostArray{background}, nullptr, 0,
                           1, &error);
  // Only background joined to the point survives. Column 4 is solid and shuts column 5 off from
  // the gaps on its left, which are filled.
  EXPECT_TRUE(SamePixels(source, Drawn({"#####.", "#####.", "#####."})));
}

TEST(Reconstruction, RefusesWhatItCannotUse) {
  const TestImage image = ImageOf<PixelFloat32>({{1, 2, 3}, {4, NAN, 6}, {7, 8, 9}}),
                  before = image;
  // Only the first entry is 1, the rest are 0. Fifteen entries are enough for the widest table
  // below, 5 x 3.
  const int32_t ones[15] = {1};
  const auto run = [&](const GRImage_struct* marker, std::vector<PointFloat> points,
                       int columns = 3, const ROI_struct* roi = nullptr) {
    const StructuringElement_struct element{columns, 3, 0, ones};
    return Outcome(ovraGrayMorphologyReconstruct(image, image, marker, points.data(),
                                                 int(points.size()), 0, &element, roi));
  };
  EXPECT_EQ(run(nullptr, {}), kReconstructionNoMarkers);
  EXPECT_EQ(run(before, {{0, 0}}), kReconstructionAmbiguousMarkers);
  // The bad point comes second, so checking just the first would miss it.
  EXPECT_EQ(run(nullptr, {{0, 0}, {NAN, 0}}), kOutsideImage);
  EXPECT_EQ(run(nullptr, {{3, 0}}), kOutsideImage);
  EXPECT_EQ(run(before, {}, 4), kBadKernelSize);
  EXPECT_EQ(run(before, {}, 5), kBadBlockSize);
  EXPECT_EQ(run(before, {}, 3, RegionOf({{OVRA_CONTOUR_RECT, {9, 9, 20, 20}}})), kBadRegion);
  EXPECT_EQ(run(before, {}, 3, RegionOf({{OVRA_CONTOUR_LINE, {0, 0, 2, 2}}})), kRegionNotClosed);
  EXPECT_TRUE(SamePixels(image, before));
  HostError error;
  GW_GrayMorphologyReconstruct(image.ref(), image.ref(), before.ref(), nullptr, nullptr, nullptr, 0,
                               &error);
  EXPECT_EQ(error.Take(), kBadKernelSize);
}

}  // namespace
