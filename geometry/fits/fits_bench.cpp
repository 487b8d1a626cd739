/*
 * Times the line, circle and ellipse fits on generated points, each at two sizes. BM_FitLine,
 * BM_FitCircle and BM_FitEllipse hand their points and a fit to MeasureFit, which adds outliers if
 * the second argument is 1 and passes the same flag to the fit. BM_FitLineWithoutConsensus has no
 * such argument and runs its own loop.
 */
#include <benchmark/benchmark.h>

#include "geometry/fits/circle_fit.h"
#include "geometry/fits/ellipse_fit.h"
#include "geometry/fits/line_fit.h"
#include "testing/points.h"

namespace {

// With outliers, a fifth of the points are.
void PointsAndOutliers(benchmark::internal::Benchmark* benchmark) {
  benchmark->ArgNames({"points", "outliers"})->ArgsProduct({{50, 2000}, {0, 1}});
  benchmark->Unit(benchmark::kMicrosecond);
}

// `points` is taken by value because the outliers are made in place, before the timed loop.
// Without the check a failing fit would pass for a fast one.
void MeasureFit(benchmark::State& state, std::vector<PointFloat> points, auto fit) {
  if (state.range(1)) MakeOutliers(points, {0, 0});
  for (auto _ : state) ThrowIfError(fit(points, int32_t(state.range(1))));
  state.SetItemsProcessed(state.iterations() * state.range(0));
}

void BM_FitLine(benchmark::State& state) {
  LineFit fit;
  MeasureFit(state, PointsOnSegment({-500, 300}, {500, 400}, state.range(0), 0.5),
             [&](const auto& points, int32_t robust) {
               return FitLineImpl(points, {900, 3, /*maxIterations=*/robust ? 0 : 1}, fit);
             });
}
BENCHMARK(BM_FitLine)->Apply(PointsAndOutliers);

// The worst case: no line ends the search early, and its cost grows with the cube of the count.
void BM_FitLineWithoutConsensus(benchmark::State& state) {
  // FindConsensus in line_consensus.cpp allows 200 * 199 / 20 = 1990 trials for 200 points and at
  // most 2250 for 2000, so between these sizes mainly the cost of a trial grows.
  const auto cloud = PointsOnSegment({0, 0}, {500, 0}, state.range(0), /*noise=*/200);
  LineFit fit;
  for (auto _ : state) ThrowIfError(FitLineImpl(cloud, kDefaultLineFitOptions, fit));
}
BENCHMARK(BM_FitLineWithoutConsensus)->Arg(200)->Arg(2000)->Unit(benchmark::kMicrosecond);

void BM_FitCircle(benchmark::State& state) {
  CircleFit fit;
  MeasureFit(state, PointsOnEllipse({0, 0}, {400, 0}, 1, state.range(0), 0.5),
             [&](const auto& points, int32_t robust) {
               return FitCircleCore(points, {robust, 500, 3, 500}, fit);
             });
}
BENCHMARK(BM_FitCircle)->Apply(PointsAndOutliers);

void BM_FitEllipse(benchmark::State& state) {
  EllipseFit fit;
  MeasureFit(state, PointsOnEllipse({0, 0}, {400, 100}, 0.6, state.range(0), 0.5),
             [&](const auto& points, int32_t robust) {
               // With 0 the dispatch fits all points at once and ignores the last 500, the limit
               // of iterations; with 1 it searches at random.
               return FitEllipseDispatch(points, {robust, 500, 3, 500}, fit);
             });
}
BENCHMARK(BM_FitEllipse)->Apply(PointsAndOutliers);

}  // namespace
