/*
 * Times the sliding texture features of one random megapixel image under default options, in wall
 * time, on one core and on four.
 */
#include "ovra/texture.h"
#include "testing/bench.h"
#include "testing/owned.h"

namespace {

void BM_TextureFeatures(benchmark::State& state) {
  const ScopedCores cores(state.range(0));
  const TestImage image = RandomImage<PixelU8>(1024, 1024);
  for (auto _ : state)
    Owned(ovraExtractTextureFeatures(image, nullptr, nullptr, nullptr, nullptr, 0, nullptr, 1));
}
BENCHMARK(BM_TextureFeatures)
    ->ArgName("cores")
    ->Arg(1)
    ->Arg(4)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
