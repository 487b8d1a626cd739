/*
 * Completes the turned search: it takes whole poses from the angle tables or the ring, moves them
 * to the template's centre, refines them and scores them against the template image. The move has
 * to come first, since the region check, the Newton steps and the scoring all work with centres.
 * The least score is compared with the final score alone.
 */
#include "geometry/turns.h"
#include "patternmatching/samples/second/search/turned_candidates.h"
#include "platform/kernels/vector_sums.h"

namespace PatternMatching {
namespace {

void MoveToCentres(Candidates& candidates, PointDouble pivot, PointDouble centre) {
  for (Candidate& candidate : candidates) {
    // Where the template's centre lands when it turns about the pivot, added to the corner. If
    // both points are the same, the turn changes nothing.
    const PointDouble moved =
        CounterClockwiseTurn(candidate.angle * kDecimalRadiansPerDegree).About(pivot, centre);
    candidate.x = float(candidate.x + moved.x), candidate.y = float(candidate.y + moved.y);
  }
}

// With some of the features, at most half as many.
SamplePoints VerificationPoints(SamplePoints points, const SamplePoints& features) {
  // With 96 points and 360 features, the step is 720 / 96 rounded up, 8, and 45 features are
  // added, within half of 96.
  const size_t step = DivideRoundingUp(2 * features.size(), points.size());
  for (size_t i = 0; i < features.size() / step; ++i) points.push_back(features[i * step]);
  return points;
}

void ScoreFinalCandidates(Candidates& candidates, const SampledSearch& search,
                          const SamplePoints& points) {
  const PointDouble centre = search.learnt.centre();
  const auto sample = [&](const GRImage_struct* image, Pose pose) {
    std::vector<float> samples(points.size());
    PoseSampler{image, centre}.SampleAtPoints(pose, points, samples.data());
    NormalizeSamplesF32(samples);
    return samples;
  };
  // The template is sampled by the same code, at its own centre and unturned, so both sides of the
  // dot product are interpolated and normalized alike.
  const std::vector<float> expected = sample(search.templateImage, {centre.x, centre.y});
  for (Candidate& candidate : candidates) {
    const Pose pose{candidate.x, candidate.y, candidate.angle * kDecimalRadiansPerDegree};
    candidate.score = Limited(DotProductF32(sample(search.window, pose), expected), 0.0, 1.0);
  }
  SortByScore(candidates);
}

}  // namespace

Candidates MatchRotationInvariant2(const SampledSearch& search, double leastScore) {
  const RotationTemplateData2& part = *search.learnt.rotation;
  const bool byRing = search.setup.searchLevel == 3, subpixel = search.setup.subpixel;
  Candidates candidates = byRing ? FindByRing(search) : FindByAngleTables(search);
  const PointDouble centre = search.learnt.centre();
  MoveToCentres(candidates, byRing ? PixelCentre(part.level3->ring.centre) : centre, centre);
  std::erase_if(candidates, [&](const Candidate& c) { return !search.Admits(c.x, c.y); });

  // No scores are asked of these passes, because ScoreFinalCandidates replaces them.
  const NewtonRules rules = search.Refinement(/*scores=*/false);
  if (part.features.points.size() >= kFewestPointsOfShortPass)
    RunNewtonPass(candidates, rules, {.steps = kShortTurnSteps, .keepsAnyAngle = subpixel});
  if (subpixel) RunNewtonPass(candidates, rules, search.SubpixelSteps());

  const SampleTable& main = (byRing ? part.level3->fine : part.fine).unturned;
  ScoreFinalCandidates(candidates, search, VerificationPoints(main.points, part.features.points));
  std::erase_if(candidates, [=](const Candidate& c) { return c.score < leastScore; });
  return candidates;
}

}  // namespace PatternMatching
