/*
 * Moves candidates to subpixel poses with one or two passes of Newton steps on the full-size
 * image. The short pass runs only if the sample set has enough points, the long one only if the
 * context asks for it and there are points at all. Shifted candidates are scored anew and sorted
 * after each pass, whereas turned ones keep their scores and order, which changes where the limit
 * applies.
 */
#include "patternmatching/pyramidal/search/refinement.h"

#include "patternmatching/candidates/newton_steps.h"

namespace PatternMatching {

static NewtonRules RulesFor(const GRImage_struct* image, const LearntTemplate& learnt,
                            const TemplateSampleSet& set) {
  // The centre may lie between pixels: a width of 5 gives 2, a width of 4 gives 1.5.
  return {.sampler = {image, {(learnt.width - 1) / 2.0, (learnt.height - 1) / 2.0}},
          .set = set,
          .first = {0, 0},
          .last = {image->width - 1.0, image->height - 1.0}};
}

void RefineCandidatePositions(Candidates& candidates, const GRImage_struct* image,
                              const LearntTemplate& learnt, const MatchContext4& context,
                              size_t limit) {
  const NewtonRules rules = RulesFor(image, learnt, learnt.shift->sampleSet);
  const size_t pointCount = rules.set.points.size();
  if (pointCount >= kFewestPointsOfShortPass) RunNewtonPass(candidates, rules, {kShortShiftSteps});
  // Sorts even if the short pass was skipped, so that the limited pass starts with the best.
  SortByScore(candidates);
  if (!context.secondPass || pointCount == 0) return;
  RunNewtonPass(candidates, rules, SubpixelPass(context.iterations, context.tolerance, rules.turns),
                limit);
  SortByScore(candidates);
}

void RefineRotatedCandidates(Candidates& candidates, const GRImage_struct* image,
                             const LearntTemplate& learnt, const MatchContext4& context,
                             size_t limit) {
  // The rotation is read without a check; MatchRotated has thrown before this if it is empty.
  NewtonRules rules = RulesFor(image, learnt, learnt.rotation->sampleSet);
  rules.turns = true;
  rules.scores = false;
  // Holds references to the arguments, so the rules must not outlive this call. Entry 0 marks a
  // degree that was not learnt.
  rules.allows = [&](double degrees) {
    return context.IsAngleInRanges(degrees) && learnt.rotation->entryOfDegree[int(degrees)] != 0;
  };
  const size_t pointCount = rules.set.points.size();
  if (pointCount >= kFewestPointsOfShortPass)
    RunNewtonPass(candidates, rules,
                  {.steps = kShortTurnSteps, .keepsAnyAngle = context.secondPass != 0});
  if (!context.secondPass || pointCount == 0) return;
  // No new scores will come, so the list is cut by its present order before the long pass, which
  // then spends no steps on the rest.
  candidates.resize(std::min(candidates.size(), limit));
  RunNewtonPass(candidates, rules,
                SubpixelPass(context.iterations, context.tolerance, rules.turns));
}

}  // namespace PatternMatching
