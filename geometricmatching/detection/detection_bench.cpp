/*
 * Times the shape detectors on drawn scenes, and the rectangle detector also on a picture of
 * rings. Images are made before the timed loops, so only detection is measured.
 */
#include "testing/bench.h"
#include "testing/shape_scenes.h"

namespace {

// range(0) is the side of the scene, in units of 5 x 4 parts, and range(1) the cores (0 is all).
void BM_Detect(benchmark::State& state, DrawnShape::Kind kind, void (*detect)(const TestImage&)) {
  const ScopedCores cores(uint32_t(state.range(1)));
  // Side 1 gives 5 x 4 = 20 parts and side 4 gives 20 x 16 = 320.
  const auto scene = ShapeScene::Random(kind, 5 * state.range(0), 4 * state.range(0));
  for (auto _ : state) detect(scene.image);
}

void Circles(const TestImage& image) { Detected(ovraDetectCircles, image, {10, 80}); }
void Ellipses(const TestImage& image) { Detected(ovraDetectEllipses, image, {30, 80, 15, 70}); }
void Lines(const TestImage& image) { Detected(ovraDetectLines, image, {30, 200}); }
void Boxes(const TestImage& image) { Detected(ovraDetectRectangles, image, {60, 170, 30, 140}); }

void Sizes(benchmark::internal::Benchmark* b) {
  // The first two runs differ in the number of parts, 16 times as many, and the last two only in
  // the cores.
  b->ArgNames({"side", "cores"})->Args({1, 1})->Args({4, 1})->Args({4, 0});
  // Wall time is needed here, as the processor time of the main thread would leave out work done
  // on other cores.
  b->UseRealTime()->Unit(benchmark::kMillisecond);
}
BENCHMARK_CAPTURE(BM_Detect, circles, DrawnShape::kDisc, Circles)->Apply(Sizes);
BENCHMARK_CAPTURE(BM_Detect, ellipses, DrawnShape::kEllipse, Ellipses)->Apply(Sizes);
BENCHMARK_CAPTURE(BM_Detect, lines, DrawnShape::kBox, Lines)->Apply(Sizes);
BENCHMARK_CAPTURE(BM_Detect, rectangles, DrawnShape::kBox, Boxes)->Apply(Sizes);

// Marks of a lathe, whose chords run in all directions.
void BM_RectanglesAmongRings(benchmark::State& state) {
  const int side = state.range(0);
  const TestImage rings = GeneratedImage<PixelU8>(side, side, [=](int x, int y) {
    // Grey values run from 28 to 228 and so fit a byte. A ring repeats every 4 pi, or about 12.6,
    // pixels.
    return 128 + 100 * std::sin(std::hypot(x - side / 2, y - side / 2) / 2);
  });
  const RectangleSizeRange_struct limits = {80, 200, 40, 100};
  const ShapeSearchOptions_struct options = {OVRA_GEOMETRIC_ROTATION, nullptr, 0, 100, 100, 800};
  for (auto _ : state)
    Owned(ovraDetectRectangles(rings, &limits, nullptr, &options, nullptr, nullptr));
}
BENCHMARK(BM_RectanglesAmongRings)->Arg(512)->Arg(1024)->Unit(benchmark::kMillisecond);

}  // namespace
