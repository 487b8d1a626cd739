/*
 * Helpers that the stages of a search share: limits taken from the setup, the positions to try,
 * the rules for refining, and the scoring of samples. Grid gives the coarse positions and Around
 * those near a candidate, both clipped to where the template fits. A SampleProbe first gathers and
 * centres grey values at one position, then scores them against rows of the template.
 */
#include "patternmatching/samples/second/search/sampled_search.h"

#include "patternmatching/samples/search_window.h"
#include "platform/kernels/vector_sums.h"
#include "platform/services/images/pixel_types.h"

namespace PatternMatching {

GreyPlane SampledSearch::pixels() const { return PixelsOf<PixelU8>(window); }

size_t SampledSearch::Capacity() const {
  if (setup.candidateCount != 0) return std::max<size_t>(setup.candidateCount, requested);
  // For 10 requested matches this gives 200, or 300 with rotation; for 160 it gives 320 in both
  // cases.
  return std::max<size_t>(2 * requested, turns() ? 300 : 200);
}

int SampledSearch::LeastContrast(int learntContrast) const {
  if (setup.minimumContrast != 0) return setup.minimumContrast;
  return AutomaticContrast(pixels(), learnt.valueRange, learntContrast);
}

bool SampledSearch::Admits(double x, double y) const {
  return !region || region->Contains(std::trunc(x), std::trunc(y));
}

GridLine SampledSearch::InRegion(GridLine line, int margin) const {
  if (!region) return line;
  const auto [first, last] = region->GetRowSpan(line.y, line.first, line.last, margin);
  return {line.y, first, last};
}

std::vector<GridLine> SampledSearch::Grid(int step) const {
  return GridLines({window->width - learnt.width, window->height - learnt.height}, {step, step},
                   [&](GridLine line) { return InRegion(line, step); });
}

SamplePoints SampledSearch::Around(const Candidate& candidate, int reach, int step) const {
  const auto near = [=](float at, int last) {
    // Clipped to the window: at 1 with a reach of 3 the span is 0 to 4, not -2 to 4.
    return GridSteps(std::max(int(at) - reach, 0), std::min(int(at) + reach, last), step);
  };
  const std::vector<int> columns = near(candidate.x, window->width - learnt.width);
  SamplePoints positions;
  for (const int y : near(candidate.y, window->height - learnt.height)) {
    for (const int x : columns) positions.push_back({x, y});
  }
  return positions;
}

NewtonRules SampledSearch::Refinement(bool scores) const {
  const PointDouble centre = learnt.centre();
  // The limits themselves are excluded, so they are moved inwards by one double.
  const auto justBelow = [](double limit) { return std::nextafter(limit, kBottom<double>); };
  const auto justAbove = [](double limit) { return std::nextafter(limit, kTop<double>); };
  // The template may leave the window by less than a pixel, as the sampler bears.
  NewtonRules rules{
      .sampler = {window, centre},
      .set = turns() ? learnt.rotation->features : learnt.shift->features,
      .first = {justAbove(centre.x - 1), justAbove(centre.y - 1)},
      .last = {justBelow(window->width - centre.x), justBelow(window->height - centre.y)},
      .turns = turns(),
      .scores = scores,
      .endsAtForbiddenAngle = true};
  // Captures this, so the search must outlive the rules.
  if (turns()) rules.allows = [this](double degrees) { return setup.Allows(degrees); };
  return rules;
}

NewtonPass SampledSearch::SubpixelSteps() const {
  return SubpixelPass(setup.subpixelSteps, setup.subpixelTolerance, turns());
}

void SampleProbe::Gather(const SamplePoints& points, Point_struct position) {
  greys_.resize(points.size());
  const GreyPlane under = pixels_.part(position.x, position.y, 0, 0);
  std::ranges::transform(points, greys_.begin(), [=](Point_struct p) { return under(p.x, p.y); });
  Centre();
}

bool SampleProbe::GatherNearEdge(const SamplePoints& points, Point_struct position) {
  greys_.resize(points.size());
  // On failure the centred values and norm are still those of the previous gather, so Dot and
  // Score must not be called.
  if (!GatherOffsetPixelsU8(pixels_, points, position, greys_.data())) return false;
  Centre();
  return true;
}

void SampleProbe::Centre() {
  centred_.resize(greys_.size());
  // Centring here lets one buffer serve many template rows, with no repeated work per row.
  inverseNorm_ = CenterSamplesU16(greys_, centred_);
}

int64_t SampleProbe::Dot(const SampleRow& row) const {
  return DotProductI16To64(centred_, row.values);
}

double SampleProbe::Score(const SampleRow& row) const {
  // A normalised correlation: the product of both inverse norms and the dot product. Negative
  // correlation counts as 0, and rounding cannot lift a score above 1.
  return Limited(inverseNorm_ * row.inverseNorm * double(Dot(row)), 0.0, 1.0);
}

}  // namespace PatternMatching
