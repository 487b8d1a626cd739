#include <benchmark/benchmark.h>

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

}  // namespace
