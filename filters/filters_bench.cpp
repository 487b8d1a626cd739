/*
 * Times the filters on one and on four cores, with two kinds of input. Neighbourhood filters and
 * the reconstruction run on random noise through MeasureFilter, which takes the pixel type as a
 * template argument; skeleton, separation, hulls and Canny run on a drawn pattern of discs through
 * BM_OfDiscs. Images and patterns are built before the measured call, so their cost stays out of
 * the figures.
 */
#include "ovra.h"
#include "testing/bench.h"
#include "testing/outlines.h"

namespace {

void OnOneAndFourCores(benchmark::internal::Benchmark* benchmark) {
  benchmark->ArgNames({"side", "cores"})->Args({2048, 1})->Args({2048, 4});
  // Wall-clock time is what shows the gain of four cores; processor time would not fall when the
  // work is shared out.
  benchmark->UseRealTime()->Unit(benchmark::kMillisecond);
}

// call(destination, source) on noise.
template <class P, class Call>
void MeasureFilter(benchmark::State& state, Call call) {
  const int side = int(state.range(0));
  // A border of 15 is the reach of the widest median here, 31 / 2 rounded down.
  const TestImage source = WithBorder(RandomImage<P>(side, side), 15), result(P::kType);
  // Two values per pixel, one in each image: 2 bytes for PixelU8 and 4 for PixelU16.
  MeasurePixels(state, 2 * sizeof(ValueOf<P>), [&] { call(result, source); });
}

template <class P, int kSize>
void BM_Median(benchmark::State& state) {
  MeasureFilter<P>(state,
                   [](auto& to, auto& from) { ovraMedianFilter(to, from, kSize, kSize, nullptr); });
}
BENCHMARK(BM_Median<PixelU8, 15>)->Apply(OnOneAndFourCores);
BENCHMARK(BM_Median<PixelU8, 31>)->Apply(OnOneAndFourCores);
BENCHMARK(BM_Median<PixelU16, 7>)->Apply(OnOneAndFourCores);
BENCHMARK(BM_Median<PixelU16, 15>)->Apply(OnOneAndFourCores);

template <class P, int kSize>
void BM_LowerQuartile(benchmark::State& state) {
  MeasureFilter<P>(state, [](auto& to, auto& from) {
    // The integer division gives order 2 of the 9 pixels of a 3 x 3 window, and 6 of the 25 of a 5
    // x 5 one.
    ovraNthOrderFilter(to, from, kSize, kSize, kSize * kSize / 4, nullptr);
  });
}
BENCHMARK(BM_LowerQuartile<PixelU8, 3>)->Apply(OnOneAndFourCores);
BENCHMARK(BM_LowerQuartile<PixelU16, 5>)->Apply(OnOneAndFourCores);

template <int kSize>
void BM_CorrelateImages(benchmark::State& state) {
  const TestImage pattern = RandomImage<PixelU8>(kSize, kSize, /*seed=*/2);
  MeasureFilter<PixelU8>(state, [&](auto& to, auto& from) {
    // The largest extents from 0, 0 take in the whole image.
    ovraCorrelate(to, from, pattern, {0, 0, INT32_MAX, INT32_MAX});
  });
}
BENCHMARK(BM_CorrelateImages<16>)->Apply(OnOneAndFourCores);
BENCHMARK(BM_CorrelateImages<256>)->Apply(OnOneAndFourCores);

template <class P>
void BM_Sobel(benchmark::State& state) {
  MeasureFilter<P>(
      state, [](auto& to, auto& from) { ovraEdgeFilter(to, from, OVRA_EDGE_SOBEL, nullptr); });
}
BENCHMARK(BM_Sobel<PixelU8>)->Apply(OnOneAndFourCores);

template <class P>
void BM_LowPass(benchmark::State& state) {
  MeasureFilter<P>(state, [](auto& to, auto& from) { ovraLowPass(to, from, 5, 5, 40, nullptr); });
}
BENCHMARK(BM_LowPass<PixelU8>)->Apply(OnOneAndFourCores);

// One seed in noise is the hardest case: every pixel is reached by a winding path.
template <class P>
void BM_Reconstruction(benchmark::State& state) {
  const PointFloat seed{100, 100};
  MeasureFilter<P>(state, [&](auto& to, auto& from) {
    ovraGrayMorphologyReconstruct(to, from, nullptr, &seed, 1, 0, nullptr, nullptr);
  });
}
BENCHMARK(BM_Reconstruction<PixelU8>)->Apply(OnOneAndFourCores);
BENCHMARK(BM_Reconstruction<PixelFloat32>)->Apply(OnOneAndFourCores);

// The call is a plain function pointer, so the lambdas passed below must not capture anything.
void BM_OfDiscs(benchmark::State& state, int (*call)(GRImage_struct*, GRImage_struct*)) {
  const int side = int(state.range(0));
  const auto isDisc = [](int x, int y) { return DiscGrid{64}(PixelCentre({x, y})) < 0; };
  const TestImage source = WithBorder(GeneratedImage<PixelU8>(side, side, isDisc)), result;
  MeasurePixels(state, 2, [&] { call(result, source); });
}
BENCHMARK_CAPTURE(BM_OfDiscs, skeleton, [](auto* to, auto* from) {
  return ovraSkeleton(to, from, OVRA_SKELETON_CONNECTED);
}) -> Apply(SidesAndCores);
BENCHMARK_CAPTURE(BM_OfDiscs, separation, [](auto* to, auto* from) {
  return ovraSeparation(to, from, 3, nullptr);
}) -> Apply(SidesAndCores);
BENCHMARK_CAPTURE(BM_OfDiscs, hulls, [](auto* to, auto* from) {
  return ovraConvexHull(to, from, 1);
}) -> Apply(SidesAndCores);
BENCHMARK_CAPTURE(BM_OfDiscs, Canny, [](auto* to, auto* from) {
  return ovraCannyEdgeFilter(to, from, nullptr);
}) -> Apply(SidesAndCores);

}  // namespace
