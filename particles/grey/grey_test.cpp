/*
 * Checks the centroid against plain double sums over several pixel types, and the statistics
 * against values worked out by hand. Both plain and host forms are called, and one generic check
 * serves the old and new report types.
 */
#include "frame/calls/results.h"
#include "gw/quantify.h"
#include "testing/checks.h"

namespace {

std::pair<float, float> CentroidOf(const GRImage_struct* image, const GRImage_struct* mask) {
  PointFloat centre{};
  EXPECT_TRUE(ovraCentroid(image, &centre, mask));
  return {centre.x, centre.y};
}

TEST(Centroid, AgreesWithPlainSumsUnderAMaskAtItsOffset) {
  const TestImage mask = GeneratedImage<PixelU8>(700, 9, [](int x, int y) { return (x + y) % 3; });
  // Mask pixel (0, 0) now lies over image pixel (20, -2), so image pixel (x, y) is governed by
  // mask pixel (x - 20, y + 2) and the first 20 columns are not covered.
  ThrowIfError(SetOffset(mask, 20, -2));
  ForEachGreyType([&]<class P>(P) {
    // The left 290 columns hold the largest value up to 65535 that the type allows, more than one
    // full block of 256; the rest is small and dips to -3 in types with a sign.
    const TestImage image = GeneratedImage<P>(600, 5, [](int x, int y) {
      return x < 290 ? Saturate<ValueOf<P>>(65535) : Saturate<ValueOf<P>>(x % 7 * y - 3);
    });
    for (const bool masked : {false, true}) {
      double weight = 0, sumX = 0, sumY = 0;
      for (int y = 0; y < 5; ++y) {
        for (int x = 0; x < 600; ++x) {
          if (masked && (x < 20 || !mask.at<PixelU8>(x - 20, y + 2))) continue;
          const double value = image.at<P>(x, y);
          weight += value, sumX += x * value, sumY += y * value;
        }
      }
      const auto [x, y] = CentroidOf(image, masked ? mask.get() : nullptr);
      EXPECT_FLOAT_EQ(x, sumX / weight);
      EXPECT_FLOAT_EQ(y, sumY / weight);
    }
  });
}

TEST(Centroid, WithoutWeightItIsTheMiddle) {
  EXPECT_EQ(CentroidOf(TestImage(OVRA_IMAGE_U8, 101, 51), nullptr), std::pair(50.f, 25.f));
  EXPECT_EQ(CentroidOf(TestImage(), nullptr), std::pair(0.f, 0.f));
  // The mask covers 5, 0 and -5, whose weight is 0, so x is the middle of the covered part: 3 / 2
  // + 1 = 2.
  const TestImage balanced = ImageOf<PixelI16>({{9, 5, 0, -5}}), mask = Drawn({"###"});
  ThrowIfError(SetOffset(mask, 1, 0));
  PointFloat centre;
  HostError error;
  GW_Centroid(balanced.ref(), mask.ref(), &centre, &error);
  EXPECT_EQ(centre.x, 2);
  EXPECT_EQ(Outcome(ovraCentroid(mask, &centre, balanced)), kTypeNotSupported);
  EXPECT_EQ(Outcome(ovraCentroid(TestImage(OVRA_IMAGE_RGB32), &centre, nullptr)),
            kTypeNotSupported);
}

TEST(Quantify, EveryFormHandsOutTheRegions) {
  // The pixel with label 0 is left out: the mean is (2 + 4 + 9) / 3 = 5, over 75 percent of the
  // image. Label 2 has no pixels but still gets an entry, so that label 3 is found at index 2.
  const TestImage image = Drawn({"2479"}), labels = Drawn({"11.3"});
  const auto check = [](const auto& global, const auto& regions) {
    ASSERT_EQ(regions.size(), 3u);
    EXPECT_EQ(std::tuple(global.mean, global.percent, regions[0].stdDev, regions[1].numPixels,
                         regions[2].max, regions[0].area),
              std::tuple(5, 75, 1, 0, 9, 2));
  };
  const CallerResult<RegionStatisticsReport_struct> first(ovraQuantify(image, labels));
  check(first->global, std::span(first->regions, first->regionCount));
  const CallerResult<RegionStatisticsReport2_struct> second(ovraQuantify2(image, labels));
  check(second->global, std::span(second->regions, second->regionCount));
  EXPECT_EQ(second->regions[2].calibrationValid, 1);
  EXPECT_FALSE(
      CallerResult<RegionStatisticsReport2_struct>(ovraQuantify2(image, nullptr))->regions);

  HostError error;
  RegionStatistics_struct global;
  HostArray<RegionStatistics_struct> regions;
  GW_Quantify(image.ref(), labels.ref(), &global, regions, &error);
  check(global, regions.elements());
  RegionStatistics2_struct global2;
  HostArray<RegionStatistics2_struct> regions2;
  GW_Quantify_v2(image.ref(), labels.ref(), &global2, regions2, &error);
  check(global2, regions2.elements());
}

}  // namespace
