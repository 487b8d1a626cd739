#include <benchmark/benchmark.h>

#include "testing/brackets.h"

namespace {

// Among many small discs, on as many cores as the argument says.
void BM_EdgePointsInClutter(benchmark::State& state) {
  const ScopedCores cores(state.range(0));
  const TestImage learnt = BracketTemplate(), scene = PartImage(1280, 960, DiscGrid{40});
  ovraLearnGeometricPattern3(learnt, {}, 0, nullptr, nullptr, nullptr, nullptr);
  for (auto _ : state) EdgePointSearch()(scene, learnt);
}
BENCHMARK(BM_EdgePointsInClutter)->Arg(1)->Arg(4)->UseRealTime();

}  // namespace
