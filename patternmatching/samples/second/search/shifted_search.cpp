/*
 * Finds unturned copies of a learnt template in the search window, from a coarse grid down to
 * fractions of a pixel. A scan proposes top left corners, local searches with larger sample tables
 * move and thin them, Newton steps refine them and a last comparison settles the scores. One list
 * of candidates is changed in place from stage to stage. Corners turn into centres between the
 * whole positions and the Newton steps, so a stage can't be moved across that point.
 */
#include "patternmatching/candidates/thinning.h"
#include "patternmatching/samples/second/search/sampled_search.h"

namespace PatternMatching {
namespace {

// Until the Newton steps, scores are not divided by the template's norm.
Candidates ScanWindow(const SampledSearch& search, const ShiftTemplateData2& part, int step) {
  const SampleTable& table = part.gridSamples();
  const GridRow row{table.row.values, 1, 0};
  // All positions are compared with the same row, so leaving out its norm scales their scores
  // alike and keeps their order. A negative dot product counts as 0.
  const auto score = [](const GridFit& fit) {
    return 1 / std::sqrt(fit.squares) * std::max(fit.dot, 0);
  };
  return ScanGrid(
      {search.pixels(), table.points, {&row, 1}, step, search.LeastContrast(part.contrast), score},
      search.Grid(step), search.Capacity());
}

// Moves the first `count` to the best position of their grid cell, and drops the rest.
void RefineMatchesShift(Candidates& candidates, size_t count, const SampledSearch& search,
                        const SampleTable& table, int step) {
  candidates.resize(std::min(candidates.size(), count));
  SampleProbe probe(search.pixels());
  for (Candidate& candidate : candidates) {
    // Scores start at 0, so -1 lets the first admitted position win. A candidate that still has -1
    // afterwards had no admitted position and is erased.
    candidate.score = -1;
    for (const auto [x, y] : search.Around(candidate, step / 2)) {
      if (!search.Admits(x, y)) continue;
      probe.Gather(table.points, {x, y});
      const double score = probe.inverseNorm() * std::max(double(probe.Dot(table.row)), 0.0);
      if (score > candidate.score) candidate = {float(x), float(y), score};
    }
  }
  std::erase_if(candidates, [](const Candidate& candidate) { return candidate.score < 0; });
  SortByScore(candidates);
}

Candidates FindWholePositions(const SampledSearch& search, const ShiftTemplateData2& part) {
  int step = std::max(part.windowSize, 1);
  Candidates candidates = ScanWindow(search, part, step);
  // Twice the requested number may go on, so that a candidate that ranks low here can still rise
  // later.
  const size_t carried = std::max(2 * search.requested, search.FewestCarried());
  if (step > 1 && !part.allSamples.points.empty()) {
    // With 1000 candidates and `carried` at 20, a fifth, which is 200, stays; with 50 candidates
    // it is 20.
    RefineMatchesShift(candidates, std::max(candidates.size() / 5, carried), search,
                       part.allSamples, step);
    step = 1;
  }
  // After the stage above, the step is 1 and the reach 1 / 2 = 0: the candidates stay in place,
  // are scored with the final samples, and SIZE_MAX cuts none.
  RefineMatchesShift(candidates, step > 1 ? carried : SIZE_MAX, search, part.finalSamples, step);
  RemoveCloseMatches(candidates, kLeastSquaredDistance);
  return candidates;
}

void RefineShiftSubpixel(Candidates& candidates, const SampledSearch& search) {
  const NewtonRules rules = search.Refinement(/*scores=*/true);
  const bool hasEnough = rules.set.points.size() >= kFewestPointsOfShortPass;
  RunNewtonPass(candidates, rules, {hasEnough ? kShortShiftSteps : 0});
  SortByScore(candidates);
  if (search.setup.subpixel)
    RunNewtonPass(candidates, rules, search.SubpixelSteps(), search.requested);
}

// The mean of the Newton steps' score and that of the nearest whole position.
void ScoreFinalShiftCandidates(Candidates& candidates, const SampledSearch& search,
                               const SampleTable& table) {
  const PatternTemplate2& learnt = search.learnt;
  // Adding 0.5 before the cut rounds 12.6 to 13. The limits keep the whole template inside the
  // window: at a width of 100 and a template of 30, the last corner is 70.
  const auto nearest = [](double corner, int last) { return Limited(int(corner + 0.5), 0, last); };
  SampleProbe probe(search.pixels());
  for (Candidate& candidate : candidates) {
    probe.Gather(table.points,
                 {nearest(candidate.x - learnt.centre().x, search.window->width - learnt.width),
                  nearest(candidate.y - learnt.centre().y, search.window->height - learnt.height)});
    candidate.score = (probe.Score(table.row) + candidate.score) * 0.5;
  }
  SortByScore(candidates);
}

}  // namespace

Candidates MatchShiftInvariant2(const SampledSearch& search, double leastScore) {
  const ShiftTemplateData2& part = *search.learnt.shift;
  Candidates candidates = FindWholePositions(search, part);
  // From here on the positions are centres. The final scoring takes the centre off again to find
  // the corner.
  for (Candidate& candidate : candidates) {
    candidate.x += float(search.learnt.centre().x);
    candidate.y += float(search.learnt.centre().y);
  }
  RefineShiftSubpixel(candidates, search);
  ScoreFinalShiftCandidates(candidates, search, part.finalSamples);
  std::erase_if(candidates, [&](const Candidate& candidate) {
    return candidate.score < leastScore || !search.Admits(candidate.x, candidate.y);
  });
  return candidates;
}

}  // namespace PatternMatching
