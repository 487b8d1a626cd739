/*
 * Measures corner detection, description, matching and feature vectors over a range of image sides
 * and cores. Each benchmark draws its discs before it passes the work to MeasurePixels, so the
 * drawing is not part of the measured function.
 */
#include "ovra/keypoints.h"
#include "testing/bench.h"
#include "testing/outlines.h"
#include "testing/owned.h"

namespace {

TestImage Discs(const benchmark::State& state) {
  return PartImage(state.range(0), state.range(0), DiscGrid{16});
}

void BM_Fast(benchmark::State& state) {
  const TestImage image = Discs(state);
  MeasurePixels(state, 1, [&] { Owned(ovraFastDetection(image, nullptr, 70, 1)); });
}
BENCHMARK(BM_Fast)->Apply(SidesAndCores);

void BM_Harris(benchmark::State& state) {
  const TestImage image = Discs(state);
  const CornerDetectionOptions_struct options{OVRA_CORNER_HARRIS, 5, 20};
  MeasurePixels(state, 1, [&] { Owned(ovraCornerDetection(image, nullptr, &options, 0)); });
}
BENCHMARK(BM_Harris)->Apply(SidesAndCores);

// As many keypoints as the image has rows.
auto DescribeScattered(const TestImage& image) {
  std::vector<PointFloat> points;
  // Successive rows get columns 97 apart, wrapped at the width: with 512 columns, row 5 gets 485
  // and row 6 gets 582 - 512 = 70.
  for (int y = 0; y < image->height; ++y)
    points.push_back({float(y * 97 % image->width), float(y)});
  return Owned(ovraFeatureDescription(image, points.data(), image->height, OVRA_DESCRIPTOR_FREAK));
}

void BM_Describe(benchmark::State& state) {
  const TestImage image = Discs(state);
  MeasurePixels(state, 1, [&] { DescribeScattered(image); });
}
BENCHMARK(BM_Describe)->Apply(SidesAndCores);

void BM_MatchFeatures(benchmark::State& state) {
  // Described once, outside the measured function. Matched against itself, each descriptor has an
  // exact counterpart.
  const auto set = DescribeScattered(Discs(state));
  MeasurePixels(state, 1, [&] { Owned(ovraFeatureMatching(set.get(), set.get(), 100, 3)); });
}
BENCHMARK(BM_MatchFeatures)->Apply(SidesAndCores);

template <int kMethod>
void BM_FeatureVector(benchmark::State& state) {
  const TestImage image = Discs(state);
  // A side of 512 gives HOG cells 512 / 8 = 64 pixels wide and LBP cells 510 / 8 = 63 wide, and
  // both give 8 * 8 * 9 = 576 values.
  MeasurePixels(state, 1, [&] { Owned(ovraFeatureExtraction(image, nullptr, 9, 8, 8, kMethod)); });
}
BENCHMARK(BM_FeatureVector<OVRA_FEATURES_HOG>)->Apply(SidesAndCores);
BENCHMARK(BM_FeatureVector<OVRA_FEATURES_LBP>)->Apply(SidesAndCores);

}  // namespace
