/*
 * Times edge finding at two scales: one search along a segment of some ten pixels, and whole
 * library calls over a large rotated rectangle. The image and region are built before the timed
 * loop, so their cost stays out of the result. The benchmark argument picks the interpolation in
 * the first case and the number of cores in the second.
 */
#include "gauging/straightedge/straight_edges.h"
#include "testing/bench.h"
#include "testing/edge_scenes.h"

namespace {

// As the code readers search: ten pixels, aslant, with one object.
void BM_TinyEdgeSearch(benchmark::State& state) {
  const TestImage image = EdgeScene(40, 40, HalfPlaneDepth({20, 20}, 0));
  EdgeSearch search({.kernelSize = 5, .interpolation = uint32_t(state.range(0))});
  for (auto _ : state) search.FindEdges(image, SearchSegment::Between({15.3, 18.1}, {24.8, 21.2}));
}
BENCHMARK(BM_TinyEdgeSearch)->ArgName("interpolation")->Arg(0)->Arg(1);

// Over 1000 x 1000 pixels.
template <auto kCall>
void BM_OverRegion(benchmark::State& state) {
  const TestImage image = EdgeScene(1300, 1300, HalfPlaneDepth({650, 650}, 12));
  const AutoROI roi = RegionOf({{OVRA_CONTOUR_ROTATED_RECT, {150, 150, 1150, 1150, 10000}}});
  const ScopedCores cores(state.range(0));
  for (auto _ : state) kCall(image, roi);
}
void Rake(const GRImage_struct* image, const ROI_struct* roi) {
  Owned(ovraRake2(image, roi, OVRA_LEFT_TO_RIGHT, OVRA_PROCESS_ALL, 3, nullptr));
}
void Projection(const GRImage_struct* image, const ROI_struct* roi) {
  Owned(ovraStraightEdge(image, roi, OVRA_LEFT_TO_RIGHT, nullptr, nullptr));
}
void OnOneAndFourCores(benchmark::internal::Benchmark* benchmark) {
  // Wall-clock time is reported because CPU time of the calling thread would leave out work done
  // on other cores.
  benchmark->ArgName("cores")->Arg(1)->Arg(4)->UseRealTime()->Unit(benchmark::kMicrosecond);
}
BENCHMARK(BM_OverRegion<Rake>)->Apply(OnOneAndFourCores);
BENCHMARK(BM_OverRegion<Projection>)->Apply(OnOneAndFourCores);

}  // namespace
