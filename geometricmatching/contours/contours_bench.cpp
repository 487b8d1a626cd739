/*
 * Times curve extraction, the joining of curves and the measuring of distances on generated input.
 * Each benchmark builds its input before the timed loop, so only the library's work counts,
 * including the release of results that a pass drops.
 */
#include "geometricmatching/contours/analysis/correspondence.h"
#include "testing/bench.h"
#include "testing/contours.h"

namespace {

void BM_ExtractCurves(benchmark::State& state) {
  const int side = state.range(0);
  const TestImage image = PartImage(side, side, DiscGrid{128});
  // The second and third benchmark arguments, band and subpixel, land in the first and last
  // option.
  const CurveOptions options{int32_t(state.range(1)), 75, 1, 25, 15, 15, 10, 0,
                             int32_t(state.range(2))};
  for (auto _ : state) Owned(ovraExtractCurves(image, nullptr, &options, nullptr));
}
BENCHMARK(BM_ExtractCurves)
    ->ArgNames({"side", "band", "subpixel"})
    ->ArgsProduct({{256, 2048}, {0, 1}, {0, 1}})
    ->Unit(benchmark::kMicrosecond);

// Stripes so fine that all of the image is one band of strong gradient.
void BM_ExtractCurvesOfTexture(benchmark::State& state) {
  const int side = state.range(0);
  // Columns 0 to 3 are 50, columns 4 to 7 are 200 and so on, which puts an edge at every fourth
  // column.
  const TestImage image =
      GeneratedImage<PixelU8>(side, side, [](int x, int) { return x / 4 % 2 ? 200 : 50; });
  const CurveOptions options{OVRA_CURVES_BAND, 75, 1, 25, 15, 15, 10, 0, 0};
  for (auto _ : state) Owned(ovraExtractCurves(image, nullptr, &options, nullptr));
}
BENCHMARK(BM_ExtractCurvesOfTexture)->Arg(512)->Arg(1024)->Unit(benchmark::kMillisecond);

// Edges of 24 pixels in rows, with gaps that join them into long curves.
void BM_JoinDashes(benchmark::State& state) {
  const int side = state.range(0);
  // The contrast fades along each edge: at x = 0 the rows above it are 200 and those below 50,
  // while at x = 20 both are 125 and the edge vanishes.
  const TestImage image = GeneratedImage<PixelU8>(side, side, [](int x, int y) {
    return 125 + (y % 32 < 16 ? 1 : -1) * std::min(4 * std::abs(x % 40 - 20), 75);
  });
  const AutoROI all = BoxRegion(0, 0, side, side);
  for (auto _ : state) {
    Extract(image, all, OVRA_CONTOUR_TOP_TO_BOTTOM, OVRA_CONTOUR_LONGEST,
            {{OVRA_CONNECTION_DISTANCE, 0, 15}});
  }
}
BENCHMARK(BM_JoinDashes)->Arg(1024)->Arg(2048)->Unit(benchmark::kMillisecond);

void BM_ContourDistances(benchmark::State& state) {
  std::vector<PointDouble> master, part;
  // Gives a circumference of about as many pixels as there are points, so neighbours lie about 1
  // apart. For 1000 points the radius is about 159.
  const double radius = state.range(0) / 6.283;
  for (int i = 0; i < state.range(0); ++i) {
    const PointDouble ray{std::cos(i / radius), std::sin(i / radius)};
    master.push_back(radius * ray);
    // The part lies 1.5 outside the master and starts a quarter turn away, so points of equal
    // index are not neighbours.
    part.push_back((radius + 1.5) * QuarterTurnClockwise(ray));
  }
  for (auto _ : state)
    benchmark::DoNotOptimize(GeometricMatching::MeasureContourDistances(master, part, 0));
}
BENCHMARK(BM_ContourDistances)->Arg(1000)->Arg(16000)->Unit(benchmark::kMicrosecond);

}  // namespace
