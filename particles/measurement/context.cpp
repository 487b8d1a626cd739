/*
 * Keeps the state of the selected particle and the work shared by both kinds of context. Select
 * drops what was kept for the previous particle, and the accessors then fill the groups on demand.
 * Runs are linked into a graph at most once per particle, and only if a quantity needs it.
 */
#include "particles/measurement/context.h"

#include "particles/measurement/context_kinds.h"

void ParticleMeasurementContext::Select(int32_t particle) {
  runs_ = encoding_.particles()[particle];
  filled_ = encoding_.HadHolesFilled(particle);
  linked_ = false;
  calibrationValid_ = true;
  const auto reset = [](auto&... groups) { (groups.reset(), ...); };
  // The image's area is left out because it is the same for every particle.
  reset(extent_, moments_, hull_, feret_, perimeter_, holesArea_, holesPerimeter_,
        verticalSegments_, longestRun_, holes_);
  Forget();
}

ParticleMeasurementContext::Moments ParticleMeasurementContext::AllMoments(
    const SpatialMoments& aboutOrigin, PointDouble origin) {
  const SpatialMoments central = aboutOrigin.Central(), normalised = central.Normalised();
  return {aboutOrigin.Moved(origin), central, normalised, normalised.Invariants()};
}

const RunGraph& ParticleMeasurementContext::graph() {
  if (!linked_) graph_.Link(runs_, encoding_.eightConnected());
  linked_ = true;
  return graph_;
}

std::span<const RunEnd> ParticleMeasurementContext::holes() {
  if (holeCount() == 0) return {};
  // A hole count above 0 comes from graph(), so graph_ is already linked here.
  return Once(holes_, [&] { return graph_.FindHoles(); });
}

std::span<const Point_struct> ParticleMeasurementContext::OutlineOf(PixelRuns shape) {
  // A second graph leaves the selected particle's links intact. The tracer is shared, so this
  // overwrites the corners last returned by Corners.
  otherGraph_.Link(shape, /*eightConnected=*/true);
  return tracer_.Trace(shape, otherGraph_, RunGraph::kStartOfOutline);
}

// Of equally long runs, the first of the chain that begins first. A particle whose holes were
// filled counts as one chain.
PixelRun ParticleMeasurementContext::FindLongestRun() {
  const PixelRun first = std::ranges::max(runs_, {}, [](PixelRun run) { return run.length(); });
  if (filled_ || HasOneRunPerRow(runs_)) return first;
  const RunGraph& links = graph();
  chainTops_.resize(runs_.size());
  uint32_t best = 0, bestTop = UINT32_MAX;
  for (uint32_t run = 0; run < runs_.size(); ++run) {
    // Runs above come earlier in the list, so their chain's top is already known.
    const uint32_t top = links.ContinuesChain(run) ? chainTops_[links.RunAbove(run)] : run;
    chainTops_[run] = top;
    // Run 2, continuing the chain of run 0, beats an equally long run 1 that begins a chain of its
    // own. Within one chain the strict comparison keeps the upper run.
    if (runs_[run].length() == first.length() && top < bestTop) best = run, bestTop = top;
  }
  return runs_[best];
}

std::unique_ptr<ParticleMeasurementContext> NewMeasurementContext(
    const ParticleEncoding& encoding, const ImageCalibrationView& view) {
  return view.IsCalibrated() ? NewCalibratedContext(encoding, view) : NewPixelContext(encoding);
}
