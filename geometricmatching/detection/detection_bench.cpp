#include "testing/bench.h"
#include "testing/shape_scenes.h"

namespace {

// The argument is the side of the scene, in units of 5 x 4 parts.
void BM_Detect(benchmark::State& state, DrawnShape::Kind kind, void (*detect)(const TestImage&)) {
  const auto scene = ShapeScene::Random(kind, 5 * state.range(0), 4 * state.range(0));
  for (auto _ : state) detect(scene.image);
}

void Circles(const TestImage& image) { Detected(ovraDetectCircles, image, {10, 80}); }
void Ellipses(const TestImage& image) { Detected(ovraDetectEllipses, image, {30, 80, 15, 70}); }
void Lines(const TestImage& image) { Detected(ovraDetectLines, image, {30, 200}); }
void Boxes(const TestImage& image) { Detected(ovraDetectRectangles, image, {60, 170, 30, 140}); }

void Sizes(benchmark::internal::Benchmark* b) {
  b->Arg(1)->Arg(2)->Arg(4)->Unit(benchmark::kMillisecond);
}
BENCHMARK_CAPTURE(BM_Detect, circles, DrawnShape::kDisc, Circles)->Apply(Sizes);
BENCHMARK_CAPTURE(BM_Detect, ellipses, DrawnShape::kEllipse, Ellipses)->Apply(Sizes);
BENCHMARK_CAPTURE(BM_Detect, lines, DrawnShape::kBox, Lines)->Apply(Sizes);
BENCHMARK_CAPTURE(BM_Detect, rectangles, DrawnShape::kBox, Boxes)->Apply(Sizes);

}  // namespace
