/*
 * Times both SSIM engines and the shape search on square images whose side is the benchmark's
 * first argument. Inputs and outputs are built before the lambda that is measured, so that it
 * holds just the call to the engine and its error check.
 */
#include "operators/similarity/shape_match.h"
#include "operators/similarity/ssim.h"
#include "testing/bench.h"
#include "testing/particles.h"

namespace {

template <auto kEngine, int kWindowSize>
void BM_SSIM(benchmark::State& state) {
  const int side = state.range(0);
  const TestImage a = RandomImage<PixelU8>(side, side), b = RandomImage<PixelU8>(side, side, 2),
                  map;
  double score;
  SSIMComponents components;
  // ThrowIfError keeps a refused call, which returns early, from passing for a fast one.
  MeasurePixels(state, 6,
                [&] { ThrowIfError(kEngine(a, b, map, kWindowSize, score, components)); });
}
BENCHMARK(BM_SSIM<NormalSSIMImpl, 11>)->Apply(SidesAndCores);
BENCHMARK(BM_SSIM<FastSSIMImpl, 8>)->Apply(SidesAndCores);
BENCHMARK(BM_SSIM<FastSSIMImpl, 129>)->Apply(SidesAndCores);

void BM_MatchShape(benchmark::State& state) {
  const TestImage source = Discs(state.range(0), state.range(0)), disc = Discs(48, 48), result;
  TypedArray1D<ShapeMatchReport2> reports;
  MeasurePixels(state, 2, [&] {
    ThrowIfError(MatchShapeImpl(source, disc, result, {true, 0.1, true}, reports));
  });
}
BENCHMARK(BM_MatchShape)->Apply(SidesAndCores);

}  // namespace
