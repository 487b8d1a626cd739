/*
 * Measures the speed of histograms, level transforms and region statistics on square images, over
 * the sides and core counts that SidesAndCores sets. SceneOf builds the input, and each benchmark
 * passes MeasurePixels the bytes handled per pixel and a lambda with the call to be timed. Images,
 * tables and reports are made outside that lambda, so their construction is not part of the work
 * measured. A failing call throws and does not pass for a fast one.
 */
#include <vector>

#include "operators/levels/equalize.h"
#include "operators/levels/grey_corrections.h"
#include "operators/levels/lookup.h"
#include "operators/statistics/block_statistics.h"
#include "operators/statistics/linear_averages.h"
#include "operators/statistics/quantify.h"
#include "testing/bench.h"

namespace {

// Noise, and one level everywhere, are the two hard cases of counting.
enum Scene { kNoise, kFlat, kTwelveBits };

// Makes a square image of the side given by the benchmark's first argument.
template <class P>
TestImage SceneOf(const benchmark::State& state, Scene scene = kNoise) {
  const int side = int(state.range(0));
  const TestImage noise = RandomImage<P>(side, side);
  if (scene == kNoise) return noise;
  // The lambda copies `pixels` but reads the pixels of `noise`, which therefore has to stay alive
  // until the image is generated.
  return GeneratedImage<P>(side, side, [scene, pixels = PixelsOf<P>(noise)](int x, int y) {
    // The mask keeps the low twelve bits, so 16-bit noise falls to the levels 0 to 4095.
    return scene == kFlat ? 7 : int(pixels(x, y)) & 4095;
  });
}

template <class P, Scene kScene>
void BM_Histogram(benchmark::State& state) {
  const TestImage image = SceneOf<P>(state, kScene);
  HistogramReport report;
  MeasurePixels(state, sizeof(ValueOf<P>),
                [&] { ThrowIfError(ComputeHistogramImpl(image, nullptr, 256, {}, report)); });
}
BENCHMARK(BM_Histogram<PixelU8, kNoise>)->Apply(SidesAndCores);
BENCHMARK(BM_Histogram<PixelU8, kFlat>)->Apply(SidesAndCores);
BENCHMARK(BM_Histogram<PixelU16, kNoise>)->Apply(SidesAndCores);
BENCHMARK(BM_Histogram<PixelU16, kTwelveBits>)->Apply(SidesAndCores);
BENCHMARK(BM_Histogram<PixelFloat32, kNoise>)->Apply(SidesAndCores);

// Times an engine that maps a source to a destination. The destination starts without pixels and
// is kept from one round to the next.
template <class P, class Engine>
void MeasureTransform(benchmark::State& state, Engine engine, Scene scene = kNoise) {
  const TestImage source = SceneOf<P>(state, scene), destination(P::kType);
  // Twice the value size, as each pixel is read once and written once.
  MeasurePixels(state, 2 * sizeof(ValueOf<P>), [&] { ThrowIfError(engine(source, destination)); });
}

template <class P, Scene kScene>
void BM_Lookup(benchmark::State& state) {
  // One entry for each level of the type. All hold 1, so which entries are read depends on the
  // scene alone.
  const std::vector<int32_t> table(LookupTableSize(P::kType), 1);
  MeasureTransform<P>(
      state, [&](auto& from, auto& to) { return LookupImpl(from, {}, to, table); }, kScene);
}
BENCHMARK(BM_Lookup<PixelU8, kNoise>)->Apply(SidesAndCores);
BENCHMARK(BM_Lookup<PixelU16, kNoise>)->Apply(SidesAndCores);
BENCHMARK(BM_Lookup<PixelU16, kTwelveBits>)->Apply(SidesAndCores);

template <class P>
void BM_Inverse(benchmark::State& state) {
  MeasureTransform<P>(state, [](auto& from, auto& to) { return InverseImpl(from, {}, to); });
}
BENCHMARK(BM_Inverse<PixelU8>)->Apply(SidesAndCores);

template <class P>
void BM_Equalize(benchmark::State& state) {
  MeasureTransform<P>(state,
                      [](auto& from, auto& to) { return EqualizeImpl(from, {}, to, {}, {}); });
}
BENCHMARK(BM_Equalize<PixelU8>)->Apply(SidesAndCores);
BENCHMARK(BM_Equalize<PixelFloat32>)->Apply(SidesAndCores);

template <class P>
void BM_BlockStatistics(benchmark::State& state) {
  const TestImage image = SceneOf<P>(state);
  TypedArray1D<BlockStatisticReport_struct> reports;
  MeasurePixels(state, sizeof(ValueOf<P>), [&] {
    // Extremes are asked for as well; the numbers of block columns and rows are not needed.
    ThrowIfError(BlockStatisticsImpl(image, {16, 16}, true, reports, nullptr, nullptr));
  });
}
BENCHMARK(BM_BlockStatistics<PixelU8>)->Apply(SidesAndCores);
BENCHMARK(BM_BlockStatistics<PixelU16>)->Apply(SidesAndCores);
BENCHMARK(BM_BlockStatistics<PixelFloat32>)->Apply(SidesAndCores);

template <class P>
void BM_Quantify(benchmark::State& state) {
  const TestImage image = SceneOf<P>(state);
  // Tiles of 64 by 64 pixels, where those on the same diagonal share a label. At a side of 256 the
  // labels run from 0, the background tile in the corner, to 6. Runs of 64 are long enough for the
  // summing of whole runs in quantify.cpp.
  const TestImage labels = GeneratedImage<PixelU8>(image->width, image->height,
                                                   [](int x, int y) { return x / 64 + y / 64; });
  QuantifyReport global;
  TypedArray1D<QuantifyReport> regions;
  // The extra byte is the pixel's U8 label.
  MeasurePixels(state, sizeof(ValueOf<P>) + 1,
                [&] { ThrowIfError(QuantifyRegionsImpl(image, labels, global, regions)); });
}
BENCHMARK(BM_Quantify<PixelU8>)->Apply(SidesAndCores);

template <class P>
void BM_LinearAverages(benchmark::State& state) {
  const TestImage image = SceneOf<P>(state);
  TypedArray1D<float> columns, rows, rising, falling;
  MeasurePixels(state, sizeof(ValueOf<P>), [&] {
    // The oversized rectangle is clipped to the image, whatever its side.
    ThrowIfError(LinearAveragesImpl(image, {0, 0, INT32_MAX, INT32_MAX}, OVRA_ALL_AVERAGES, columns,
                                    rows, rising, falling));
  });
}
BENCHMARK(BM_LinearAverages<PixelU8>)->Apply(SidesAndCores);
BENCHMARK(BM_LinearAverages<PixelFloat32>)->Apply(SidesAndCores);

}  // namespace
