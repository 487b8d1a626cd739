/*
 * Times the matching of six parts on a tray, for each search level and for one or four cores.
 * Learning happens before the timed loop, which covers a search and the disposal of its result.
 */
#include <benchmark/benchmark.h>

#include "testing/patterns.h"

namespace {

// Arguments: the search level, or 0 for the shifted search, and the number of cores.
void BM_MatchPattern2(benchmark::State& state) {
  const auto level = int32_t(state.range(0));
  const ScopedCores cores(uint32_t(state.range(1)));
  std::vector<PartPose> parts;
  // Three columns and two rows: part 5 lies at (1030.3, 670.6), turned by 296.5 degrees, or by 0
  // for the shifted search.
  for (int i = 0; i < 6; ++i)
    parts.push_back({250.3 + 390 * (i % 3), 300.6 + 370 * (i / 3), level > 0 ? 59.3 * i : 0});
  const TestImage pattern = PartTemplate(97, 97), tray = TrayOfParts(1280, 960, parts, 3);
  const LearnPatternRotationOptions rotation{3, 0, 0, 0, 6, 0, 0, 1, 0, 0};
  const LearnPatternAdvancedOptions learning{nullptr, &rotation};
  ovraLearnPattern2(pattern, 0, &learning);
  const MatchPatternOptions_struct options{
      level > 0 ? OVRA_MATCH_TURNED : OVRA_MATCH_SHIFTED, 10, 1, nullptr, 0, 6, 0, 800};
  const MatchPatternAdvancedOptions_struct advanced{0, 0, 0, 0, 0, level, 0};
  for (auto _ : state)
    ovraDispose(ovraMatchPattern2(tray, pattern, &options, &advanced, nullptr, nullptr));
}
BENCHMARK(BM_MatchPattern2)
    ->ArgsProduct({{0, 1, 2, 3}, {1, 4}})
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
