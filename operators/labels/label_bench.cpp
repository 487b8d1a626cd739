/*
 * Times 8-connected labelling of discs and of noise at 50 percent.
 */
#include "operators/labels/label.h"
#include "testing/bench.h"
#include "testing/particles.h"

namespace {

void MeasureLabelling(benchmark::State& state, const TestImage& source) {
  // Made once, outside the measured call, so after the first round it already has the size of the
  // source.
  const TestImage labels(OVRA_IMAGE_U16);
  int32_t count;
  MeasurePixels(state, 3, [&] { ThrowIfError(LabelImpl(source, labels, true, count)); });
}

void BM_LabelDiscs(benchmark::State& state) {
  MeasureLabelling(state, Discs(state.range(0), state.range(0)));
}
BENCHMARK(BM_LabelDiscs)->Apply(SidesAndCores);

void BM_LabelNoise(benchmark::State& state) {
  MeasureLabelling(state, Speckles(state.range(0), state.range(0), 50));
}
BENCHMARK(BM_LabelNoise)->Apply(SidesAndCores);

}  // namespace
