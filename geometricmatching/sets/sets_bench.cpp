#include <benchmark/benchmark.h>

#include "testing/bench.h"
#include "testing/part_scenes.h"

namespace {

// The argument doubles the sides of the image: 8 parts, or 32.
void BM_TemplateSet(benchmark::State& state) {
  const int size = int(state.range(0));
  const auto set = PlateAndAngleSet(4 * size * size);
  const TestImage scene = PartScene(
      1280 * size, 960 * size, PartGrid({PartKind::kPlate, PartKind::kAngle}, 4 * size, 2 * size));
  for (auto _ : state) SetMatches(scene, set.get());
}
BENCHMARK(BM_TemplateSet)->Arg(1)->Arg(2);

// Plates among other parts, at most sixteen of them all.
void BM_FindByFeatures(benchmark::State& state) {
  const ScopedCores cores(uint32_t(state.range(1)));
  const int side = int(state.range(0)), columns = std::clamp(side / 300, 1, 4);
  const TestImage plate = LearntPart(PartKind::kPlate);
  const TestImage scene =
      PartScene(side, side, PartGrid({PartKind::kPlate, PartKind::kAngle}, columns, columns));
  FeatureSearch search;
  search.options.matchCount = 8;
  for (auto _ : state) search(scene, plate);
}
BENCHMARK(BM_FindByFeatures)->Apply(SidesAndCores);

}  // namespace
