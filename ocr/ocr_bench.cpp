#include "testing/bench.h"
#include "testing/print_scenes.h"

namespace {

// Each thread has a set of its own.
void BM_ReadLine(benchmark::State& state) {
  const TextReader reader = TrainedOnDots();
  const PrintPicture picture = DrawPrint({.text = "2347ACEKT2347ACE", .height = 30, .noise = 6});
  for (auto _ : state) benchmark::DoNotOptimize(reader.Read(picture.image, nullptr));
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(BM_ReadLine)->Threads(1)->Threads(4)->UseRealTime()->Unit(benchmark::kMicrosecond);

// A bar, a rule across the top half that is too low for a character, and blank paper.
void BM_ReadLargeRegion(benchmark::State& state) {
  const int side = int(state.range(0));
  const TestImage image = GeneratedImage<PixelU8>(side, side, [&](int x, int y) {
    return (x < 10 && y < 30) || (x > 20 && x < side / 2 && y == 50) ? 40 : 210;
  });
  TextReader reader = TrainedOnDots();
  reader.spacing.minHeight = 5;
  MeasurePixels(state, 1, [&] { reader.Read(image, nullptr); });
}
BENCHMARK(BM_ReadLargeRegion)
    ->Args({256, 1})
    ->Args({1024, 1})
    ->Args({4096, 1})
    ->Unit(benchmark::kMicrosecond);

}  // namespace
