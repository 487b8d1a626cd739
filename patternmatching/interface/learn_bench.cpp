/*
 * Times how long it takes to learn a random square pattern over the full circle, from grey values
 * and from gradients.
 */
#include "ovra/pattern_learning.h"
#include "testing/bench.h"

namespace {

template <uint32_t kKind>
void BM_LearnFullCircle(benchmark::State& state) {
  const TestImage pattern = RandomImage<PixelU8>(state.range(0), state.range(0));
  const RotationAngleRange circle{0, 360};
  LearnPattern4Results results;
  MeasurePixels(state, 1, [&] {
    ovraLearnPattern6(pattern, nullptr, nullptr, kKind, &circle, nullptr, 0, &results);
  });
}

void TemplateAndCores(benchmark::internal::Benchmark* benchmark) {
  benchmark->ArgNames({"side", "cores"})->Args({96, 1})->Args({96, 0});
  // Wall time is what counts, since the processor time of the calling thread leaves out work done
  // on other cores.
  benchmark->UseRealTime()->Unit(benchmark::kMillisecond);
}
BENCHMARK(BM_LearnFullCircle<OVRA_LEARN_GREY_VALUES>)->Apply(TemplateAndCores);
BENCHMARK(BM_LearnFullCircle<OVRA_LEARN_GRADIENTS>)->Apply(TemplateAndCores);

}  // namespace
