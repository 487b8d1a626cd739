/*
 * Times the search for twelve parts on one tray, by grey values and by gradients, shifted or at
 * any angle, on one core and on four; learning stays outside the timed loop.
 */
#include <benchmark/benchmark.h>

#include "testing/patterns.h"

namespace {

// Arguments: the algorithm, whether at any angle, and the number of cores.
void BM_MatchPattern(benchmark::State& state) {
  const bool turned = state.range(1);
  const ScopedCores cores(uint32_t(state.range(2)));
  std::vector<PartPose> parts;
  for (int i = 0; i < 12; ++i)
    parts.push_back({200.3 + 290 * (i % 4), 200.6 + 270 * (i / 4), turned ? 29.3 * i : 0});
  const TestImage pattern = PartTemplate(96, 96), tray = TrayOfParts(1280, 960, parts, 3);
  LearnPattern(pattern, {0, turned ? 360.f : 0});
  const PatternQuery query{
      .algorithm = uint32_t(state.range(0)), .count = 12, .ranges = {{0, turned ? 360.f : 0}}};
  for (auto _ : state) benchmark::DoNotOptimize(FindPattern(tray, pattern, query));
}
// Real time counts, as the calling thread's CPU time would leave out the other cores.
BENCHMARK(BM_MatchPattern)
    ->ArgsProduct({{2, 3}, {0, 1}, {1, 4}})
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
