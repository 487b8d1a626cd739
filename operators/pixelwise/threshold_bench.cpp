// BM_Memcpy of platform/services/images/images_bench.cpp is the speed of memory to compare with.
#include "operators/pixelwise/threshold.h"
#include "testing/bench.h"

namespace {

template <class P>
void BM_Threshold(benchmark::State& state) {
  const TestImage source = RandomImage<P>(state.range(0), state.range(0)), result(P::kType);
  MeasurePixels(state, 2 * sizeof(ValueOf<P>), [&] {
    ThrowIfError(ThresholdImpl(source, result, {50, 200, 1, true}));
  });
}
BENCHMARK(BM_Threshold<PixelU8>)->Apply(SidesAndCores);
BENCHMARK(BM_Threshold<PixelU16>)->Apply(SidesAndCores);
BENCHMARK(BM_Threshold<PixelFloat32>)->Apply(SidesAndCores);

}  // namespace
