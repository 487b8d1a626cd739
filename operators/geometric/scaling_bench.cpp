// Rates count the pixels of the larger image, whose side is the argument.
#include "operators/geometric/scaling.h"
#include "platform/services/regions/rectangles.h"
#include "testing/bench.h"

namespace {

// An argument of 1000 with a factor of 3 gives a source of side 333 and a result of side 999, a
// little short when the factor does not divide the argument.
template <class P, int kFactor>
void BM_Expand(benchmark::State& state) {
  const int side = state.range(0) / kFactor;
  // ExpandImpl wants a destination of the source's type, so the result is given one beforehand.
  const TestImage source = RandomImage<P>(side, side), result(P::kType);
  MeasurePixels(state, sizeof(ValueOf<P>), [&] {
    ThrowIfError(ExpandImpl(source, result, BoundsOf(source), kFactor, kFactor));
  });
}
BENCHMARK(BM_Expand<PixelU8, 2>)->Apply(SidesAndCores);
BENCHMARK(BM_Expand<PixelU8, 3>)->Apply(SidesAndCores);
BENCHMARK(BM_Expand<PixelU8, 5>)->Apply(SidesAndCores);
BENCHMARK(BM_Expand<PixelU16, 2>)->Apply(SidesAndCores);
BENCHMARK(BM_Expand<PixelFloat32, 2>)->Apply(SidesAndCores);

template <class P, int kStep>
void BM_Extract(benchmark::State& state) {
  // The source is the larger image here and gets the full side. The result needs no type, as
  // extraction hands it the source's.
  const TestImage source = RandomImage<P>(state.range(0), state.range(0)), result;
  MeasurePixels(state, sizeof(ValueOf<P>), [&] {
    ThrowIfError(ExtractImageWithOverlays(source, result, BoundsOf(source), kStep, kStep));
  });
}
BENCHMARK(BM_Extract<PixelU8, 1>)->Apply(SidesAndCores);
BENCHMARK(BM_Extract<PixelU8, 3>)->Apply(SidesAndCores);
BENCHMARK(BM_Extract<PixelU16, 2>)->Apply(SidesAndCores);
BENCHMARK(BM_Extract<PixelFloat32, 4>)->Apply(SidesAndCores);

}  // namespace
