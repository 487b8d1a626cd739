/*
 * Times MaxDifferenceImpl on pairs of random square images for four pixel types, over the sides
 * and core counts that SidesAndCores sets.
 */
#include "operators/pixelwise/max_difference.h"
#include "testing/bench.h"

namespace {

template <class P>
void BM_MaxDifference(benchmark::State& state) {
  const int side = state.range(0);
  const TestImage a = RandomImage<P>(side, side, 1), b = RandomImage<P>(side, side, 2), shown;
  ImageDifference difference;
  // Bytes per pixel: one pixel read from either image, and one byte written to the visualization.
  MeasurePixels(state, 2 * sizeof(ValueOf<P>) + 1,
                [&] { ThrowIfError(MaxDifferenceImpl(a, b, shown, &difference)); });
}
BENCHMARK(BM_MaxDifference<PixelU8>)->Apply(SidesAndCores);
BENCHMARK(BM_MaxDifference<PixelFloat32>)->Apply(SidesAndCores);
BENCHMARK(BM_MaxDifference<PixelComplex>)->Apply(SidesAndCores);
BENCHMARK(BM_MaxDifference<PixelRGB32>)->Apply(SidesAndCores);

}  // namespace
