/*
 * Refines candidates to subpixel poses by Newton steps on the agreement between the template's
 * values and the image sampled at the pose. RunNewtonPass hands batches to threads, each with its
 * own Refiner, which samples, solves for a step, moves and samples again. The samples must belong
 * to the current pose whenever Agreement or Step reads them. A candidate is dropped if it had to
 * converge and did not, or if it ends at a forbidden angle that the pass does not accept.
 */
#include "patternmatching/candidates/newton_steps.h"

#include <cmath>

#include "frame/iterations.h"
#include "frame/parallel.h"
#include "geometry/solvers/matrix.h"
#include "platform/kernels/numbers.h"
#include "platform/kernels/vector_sums.h"
#include "platform/services/regions/angles.h"

namespace PatternMatching {
namespace {

constexpr int kStepsBeforeConvergence = 16;

// Fine grain, which is blurred between pixels, loses up to 0.055 on its way to where it truly lies.
constexpr double kClearLoss = 0.07;

// For one thread.
class Refiner {
 public:
  // Keeps references to the rules and their sample set, which must outlive it. The buffers are
  // reused from one candidate to the next.
  explicit Refiner(const NewtonRules& rules)
      : rules_(rules), set_(rules.set), samples_(set_.points.size()), residuals_(samples_.size()) {}

  // Returns whether the candidate stays.
  bool Refine(Candidate& candidate, const NewtonPass& pass) {
    const Pose start{candidate.x, candidate.y, rules_.turns ? ToRadians(candidate.angle) : 0};
    const bool startsAllowed = IsAllowed(candidate.angle);
    SampleAt(start);
    const double agreement = Agreement();
    Pose pose = start;
    // A pass that need not converge starts as converged, and so takes all its steps unless
    // something below ends the loop.
    bool converged = !pass.mustConverge, allowed = startsAllowed;
    for (int k = 0; k < pass.steps; ++k) {
      const std::optional<Pose> step = Step();
      if (!step) break;
      const Pose next = Moved(pose, *step);
      // This and the other early exits come before the pose changes, so pose and samples still
      // match after the loop.
      if (!IsInArea(next)) break;
      const bool nextAllowed = IsAllowed(ToDegrees(next.radians));
      if (allowed && !nextAllowed && rules_.endsAtForbiddenAngle) break;
      // From an allowed angle, a step to a forbidden one moves the position but keeps the angle. A
      // candidate that starts at a forbidden angle may turn freely until it reaches an allowed
      // one.
      pose = {next.x, next.y, nextAllowed || !allowed ? next.radians : pose.radians};
      allowed |= nextAllowed;
      SampleAt(pose);
      // The first step that can end the walk is the 17th, however small the earlier ones are.
      if (converged || k < kStepsBeforeConvergence) continue;
      converged = std::abs(step->x) < pass.pixels && std::abs(step->y) < pass.pixels &&
                  std::abs(step->radians) < pass.radians;
      if (converged) break;
    }
    // A fall from 0.80 to 0.72 loses 0.08 and puts the candidate back at its start; a fall to 0.75
    // is accepted.
    double reached = Agreement();
    // Points at the rim of a faint part see a much stronger ground, and can lead away from it.
    if (reached < agreement - kClearLoss) {
      pose = start;
      allowed = startsAllowed;
      // The samples still belong to the abandoned pose, so the earlier result is used again rather
      // than computed.
      reached = agreement;
    }
    candidate.x = float(pose.x);
    candidate.y = float(pose.y);
    // An angle that stays the same keeps clear of rounding: it may be the bound of a range.
    if (pose.radians != start.radians) candidate.angle = ToDegrees(pose.radians);
    if (rules_.turns) candidate.angle = WithinOneTurn(candidate.angle);
    if (rules_.scores) candidate.score = Limited(reached, 0.0, 1.0);
    return converged && (allowed || pass.keepsAnyAngle);
  }

 private:
  bool IsAllowed(double degrees) const {
    return !rules_.allows || rules_.allows(WithinOneTurn(degrees));
  }

  // The limits are inside the area. A position that is NaN fails the comparisons and so ends the
  // walk.
  bool IsInArea(Pose pose) const {
    return pose.x >= rules_.first.x && pose.x <= rules_.last.x && pose.y >= rules_.first.y &&
           pose.y <= rules_.last.y;
  }

  void SampleAt(Pose pose) {
    rules_.sampler.SampleAtPoints(pose, set_.points, samples_.data());
    NormalizeSamplesF32(samples_);
  }

  double Agreement() const { return DotProductF32(samples_, set_.values); }

  // From the pose of the samples, along the template's own axes; nothing where the equations are
  // singular.
  std::optional<Pose> Step() {
    // The difference between image and template, which weights the slopes in all the sums below.
    std::ranges::transform(samples_, set_.values, residuals_.begin(), std::minus{});
    // Divided by 8, a step goes about a sixth of the way.
    const auto along = [&](std::span<const float> slope) {
      return DotProductF32(residuals_, slope) / 8;
    };
    // The second derivatives correct the template's fixed sums of slope products by the present
    // residuals, so the matrix has to be built anew at each step.
    const double xx = set_.gxgx - along(set_.dxx), xy = set_.gxgy - along(set_.dxy);
    const double yy = set_.gygy - along(set_.dyy), bx = along(set_.gx), by = along(set_.gy);
    if (!rules_.turns) {
      const double determinant = xx * yy - xy * xy;
      if (determinant == 0) return {};
      // The inverse of a symmetric 2 by 2 matrix written out, with no angle in the step.
      return Pose{float((yy * bx - xy * by) / determinant),
                  float((xx * by - xy * bx) / determinant)};
    }
    const double xa = set_.rgx - along(set_.rx), ya = set_.rgy - along(set_.ry);
    const double aa = set_.rdotr - along(set_.rr), ba = along(set_.r);
    double inverse[3][3] = {{xx, xy, xa}, {xy, yy, ya}, {xa, ya, aa}};
    // Inverts in place: from here on the array holds the inverse, and its rows times the
    // right-hand side give the step.
    if (InvertMatrix3x3({inverse[0], 3, 3}) == 0) return {};
    const auto solve = [&](const double* row) { return row[0] * bx + row[1] * by + row[2] * ba; };
    // The third unknown is divided by 2 to the power of bitCount to give radians.
    const Pose step{solve(inverse[0]), solve(inverse[1]),
                    std::ldexp(solve(inverse[2]), -set_.bitCount)};
    return std::isfinite(ToDegrees(step.radians)) ? std::optional(step) : std::nullopt;
  }

  // The step lies along the template's axes, so it is turned into the image before it is
  // subtracted; the angle is added. At 90 degrees a step of (1, 0) moves the pose by (0, 1).
  Pose Moved(Pose pose, Pose step) const {
    if (!rules_.turns) return {float(pose.x - step.x), float(pose.y - step.y)};
    const double sine = std::sin(pose.radians), cosine = std::cos(pose.radians);
    return {pose.x - (cosine * step.x + sine * step.y), pose.y - (cosine * step.y - sine * step.x),
            pose.radians + step.radians};
  }

  const NewtonRules& rules_;
  const TemplateSampleSet& set_;
  std::vector<float> samples_, residuals_;
};

}  // namespace

// A tolerance of 1 asks for steps below 0.1 pixel and, if the template turns, below 0.1 degree.
// Without turning, the angle's limit is so high that it does not count. A tolerance of 0 asks for
// no convergence, and then 0 steps means 20 instead of 150.
NewtonPass SubpixelPass(int steps, double tolerance, bool turns) {
  const double units = tolerance / 10;
  const double pixels = turns ? std::abs(units) : float(Limited(units, 0.0, 1.0));
  const bool mustConverge = pixels != 0;
  if (steps == 0) steps = mustConverge ? 150 : 20;
  return {std::min(steps, kMostIterations), mustConverge, pixels,
          turns ? ToRadians(units) : kTop<double>};
}

// Stops once `limit` candidates have stayed. The survivors keep their order, even if their new
// scores would sort differently.
void RunNewtonPass(Candidates& candidates, const NewtonRules& rules, const NewtonPass& pass,
                   size_t limit) {
  constexpr size_t kBytesPerPointAndStep = 64;
  const size_t bytesEach = kBytesPerPointAndStep * rules.set.points.size() * pass.steps;
  Candidates kept;
  for (std::span rest(candidates); !rest.empty() && kept.size() < limit;) {
    // Takes only as many as are still wanted: with a limit of 10 and 7 that stay from the first
    // ten, the next batch has 3.
    const std::span batch = rest.first(std::min(rest.size(), limit - kept.size()));
    std::vector<uint8_t> stays(batch.size());
    const auto refine = [&](int begin, int end) {
      Refiner refiner(rules);
      // Refines the elements of `candidates` themselves. Each index has its own candidate and its
      // own byte, so threads do not share any.
      for (int i = begin; i < end; ++i) stays[i] = refiner.Refine(batch[i], pass);
    };
    ParallelRows(int(batch.size()), bytesEach, refine, WorkClass::kMatching);
    for (size_t i = 0; i < batch.size(); ++i) {
      if (stays[i]) kept.push_back(batch[i]);
    }
    rest = rest.subspan(batch.size());
  }
  // Replaces the whole list, so candidates beyond the limit vanish along with those that were
  // dropped.
  candidates = std::move(kept);
}

}  // namespace PatternMatching
