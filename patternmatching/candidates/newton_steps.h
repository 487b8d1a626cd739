// Newton steps that move candidates to the pose at which the image fits a sample set best.
#pragma once

#include <functional>

#include "patternmatching/candidates/candidate.h"
#include "patternmatching/candidates/pose_sampling.h"
#include "patternmatching/levels/sample_set.h"

namespace PatternMatching {

// Positions are those of the template's centre, the sampler's pivot.
struct NewtonRules {
  PoseSampler sampler;
  const TemplateSampleSet& set;
  PointDouble first, last;  // a step beyond these ends the steps
  bool turns = false;       // otherwise the angle counts as 0, and is kept
  bool scores = true;       // the candidates get the set's score at their last pose
  // Of degrees from 0 to 360; empty allows all. An angle that is allowed stays so: a step that
  // would change that only moves the position, or ends the steps.
  std::function<bool(double)> allows = {};
  bool endsAtForbiddenAngle = false;
};

struct NewtonPass {
  int steps;
  bool mustConverge = false;
  double pixels = 0, radians = 0;  // steps below both have converged, from the 17th on
  bool keepsAnyAngle = false;
};

// Smaller sets get no short pass.
inline constexpr size_t kFewestPointsOfShortPass = 50;
inline constexpr int kShortShiftSteps = 3, kShortTurnSteps = 5;

// The long pass, by the caller's number of steps and tolerance in tenths of a pixel and a degree.
// Both may be 0.
NewtonPass SubpixelPass(int steps, double tolerance, bool turns);

// Refines from the first on until `limit` have stayed, and drops the rest. The order is kept. Where
// the steps lead to clearly worse agreement, the pose stays as it was.
void RunNewtonPass(Candidates& candidates, const NewtonRules& rules, const NewtonPass& pass,
                   size_t limit = SIZE_MAX);

}  // namespace PatternMatching
