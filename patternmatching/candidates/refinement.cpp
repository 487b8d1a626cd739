/*
 * Moves candidates by Newton steps towards the pose at which the normalized image samples differ
 * least from the template's sample set. RunPass hands the candidates to threads, each with its own
 * copy of a Refiner; Refine repeats StepAt, which solves for a step from the residuals, and Moved,
 * which applies it. A template with enough points gets a short first pass, and the context may ask
 * for a second one that can demand convergence. `limit` applies only with that second pass, so
 * without it more candidates can remain.
 */
#include "patternmatching/candidates/refinement.h"

#include <cmath>

#include "frame/parallel.h"
#include "geometry/solvers/matrix.h"
#include "patternmatching/candidates/pose_sampling.h"
#include "platform/kernels/numbers.h"
#include "platform/kernels/vector_sums.h"
#include "platform/services/regions/angles.h"

namespace PatternMatching {
namespace {

constexpr size_t kFewestPoints = 50;  // for the first pass
constexpr int kStepsBeforeConvergence = 16;

struct Pass {
  int steps;
  bool mustConverge = false;
  double pixels = 0, radians = 0;  // steps below both have converged
  bool keepsAnyAngle = false;
};

Pass SecondPass(const MatchContext4& context, bool mustConverge, double pixels, double radians) {
  // The caller's number of steps wins; 0 means 150 where convergence is required and 20 otherwise.
  // Convergence is first checked at the 17th step.
  const int steps = context.iterations != 0 ? context.iterations : mustConverge ? 150 : 20;
  return {steps, mustConverge, pixels, radians};
}

// For one thread.
class Refiner {
 public:
  // A null `rotation` means that only the position is refined. Context and sample set are held by
  // reference and must outlive the refiner. `samples_` takes its size from `set_` and so must be
  // declared after it.
  Refiner(const GRImage_struct* image, const LearntTemplate& learnt, const MatchContext4& context,
          const RotationLevels* rotation)
      : sampler_{image, {(learnt.width - 1) / 2.0, (learnt.height - 1) / 2.0}},
        context_(context),
        rotation_(rotation),
        set_(rotation ? rotation->sampleSet : learnt.shift->sampleSet),
        samples_(set_.points.size()) {}

  size_t pointCount() const { return samples_.size(); }

  // Returns whether the candidate stays.
  bool Refine(Candidate& candidate, const Pass& pass) {
    Pose pose{candidate.x, candidate.y, ToRadians(candidate.angle)};
    bool converged = !pass.mustConverge, allowed = IsAllowed(candidate.angle);
    for (int k = 0; k < pass.steps; ++k) {
      const std::optional<Pose> step = StepAt(pose);
      if (!step) break;
      const Pose next = Moved(pose, *step);
      if (!IsInImage(next)) break;
      const bool nextAllowed = IsAllowed(ToDegrees(next.radians));
      // Once the angle is allowed, a step to a forbidden one only moves the position. A candidate
      // that starts at a forbidden angle may turn freely until it reaches an allowed one.
      pose = {next.x, next.y, nextAllowed || !allowed ? next.radians : pose.radians};
      allowed |= nextAllowed;
      if (converged || k < kStepsBeforeConvergence) continue;
      converged = std::abs(step->x) < pass.pixels && std::abs(step->y) < pass.pixels &&
                  std::abs(step->radians) < pass.radians;
      if (converged) break;
    }
    candidate.x = float(pose.x), candidate.y = float(pose.y);
    candidate.angle = WithinOneTurn(ToDegrees(pose.radians));
    // Rotated candidates keep the score they came with; the others get the correlation at their
    // final pose.
    if (!rotation_) candidate.score = Limited(DotProductF32(SampleAt(pose), set_.values), 0.0, 1.0);
    return converged && (allowed || pass.keepsAnyAngle);
  }

 private:
  bool IsAllowed(double degrees) const {
    return !rotation_ || (context_.IsAngleInRanges(degrees) &&
                          rotation_->entryOfDegree[int(WithinOneTurn(degrees))] != 0);
  }

  bool IsInImage(Pose pose) const {
    return pose.x >= 0 && pose.x <= sampler_.image->width - 1 && pose.y >= 0 &&
           pose.y <= sampler_.image->height - 1;
  }

  // The span points to `samples_`, which the next call overwrites; StepAt turns it into residuals
  // in place.
  std::span<float> SampleAt(Pose pose) {
    sampler_.SampleAtPoints(pose, set_.points, samples_.data());
    NormalizeSamplesF32(samples_);
    return samples_;
  }

  // Along the template's own axes; nothing where the equations are singular.
  std::optional<Pose> StepAt(Pose pose) {
    const std::span<float> residuals = SampleAt(pose);
    for (size_t i = 0; i < residuals.size(); ++i) residuals[i] -= set_.values[i];
    const auto along = [&](std::span<const float> slope) {
      return DotProductF32(residuals, slope) / 8;
    };
    const double xx = set_.gxgx - along(set_.dxx), xy = set_.gxgy - along(set_.dxy);
    const double yy = set_.gygy - along(set_.dyy), bx = along(set_.gx), by = along(set_.gy);
    if (!rotation_) {
      const double determinant = xx * yy - xy * xy;
      if (determinant == 0) return {};
      // Cramer's rule for the symmetric system: xx = yy = 2, xy = 1, bx = 3, by = 0 has the
      // determinant 3 and the step (2, -1).
      return Pose{float((yy * bx - xy * by) / determinant),
                  float((xx * by - xy * bx) / determinant)};
    }
    const double xa = set_.rgx - along(set_.rx), ya = set_.rgy - along(set_.ry);
    const double aa = set_.rdotr - along(set_.rr), ba = along(set_.r);
    double inverse[3][3] = {{xx, xy, xa}, {xy, yy, ya}, {xa, ya, aa}};
    if (InvertMatrix3x3({inverse[0], 3, 3}) == 0) return {};
    const auto solve = [&](const double* row) { return row[0] * bx + row[1] * by + row[2] * ba; };
    const Pose step{solve(inverse[0]), solve(inverse[1]),
                    std::ldexp(solve(inverse[2]), -set_.bitCount)};
    // An angle that is not finite must not reach IsAllowed, which converts it to a table index. A
    // position that is not finite fails IsInImage, which ends the steps.
    return std::isfinite(ToDegrees(step.radians)) ? std::optional(step) : std::nullopt;
  }

  Pose Moved(Pose pose, Pose step) const {
    if (!rotation_) return {float(pose.x - step.x), float(pose.y - step.y)};
    const double sine = std::sin(pose.radians), cosine = std::cos(pose.radians);
    // The step is in the template's axes, so it is turned into the image's before it is
    // subtracted; at 90 degrees a step of (1, 0) raises y by 1.
    return {pose.x - (cosine * step.x + sine * step.y), pose.y - (cosine * step.y - sine * step.x),
            pose.radians + step.radians};
  }

  PoseSampler sampler_;
  const MatchContext4& context_;
  const RotationLevels* rotation_;
  const TemplateSampleSet& set_;
  std::vector<float> samples_;
};

// Refines from the best on until `limit` have stayed, and drops the rest.
void RunPass(Candidates& candidates, const Refiner& model, const Pass& pass,
             size_t limit = SIZE_MAX) {
  constexpr size_t kBytesPerPointAndStep = 64;
  const size_t bytesEach = kBytesPerPointAndStep * model.pointCount() * pass.steps;
  Candidates kept;
  for (std::span rest(candidates); !rest.empty() && kept.size() < limit;) {
    // Takes only as many as are still missing, so that no more than `limit` stay: with 10 wanted
    // and 4 of the first 10 dropped, the next batch has at most 4.
    const std::span batch = rest.first(std::min(rest.size(), limit - kept.size()));
    // Bytes instead of vector<bool>, whose packed bits threads could not write independently.
    std::vector<uint8_t> stays(batch.size());
    const auto refine = [&](int begin, int end) {
      Refiner refiner = model;
      for (int i = begin; i < end; ++i) stays[i] = refiner.Refine(batch[i], pass);
    };
    ParallelRows(int(batch.size()), bytesEach, refine, WorkClass::kMatching);
    for (size_t i = 0; i < batch.size(); ++i) {
      if (stays[i]) kept.push_back(batch[i]);
    }
    rest = rest.subspan(batch.size());
  }
  candidates = std::move(kept);
  SortByScore(candidates);
}

}  // namespace

void RefineCandidatePositions(Candidates& candidates, const GRImage_struct* image,
                              const LearntTemplate& learnt, const MatchContext4& context,
                              size_t limit) {
  const Refiner refiner(image, learnt, context, nullptr);
  if (refiner.pointCount() >= kFewestPoints) RunPass(candidates, refiner, {.steps = 3});
  if (!context.secondPass || refiner.pointCount() == 0) return;
  // The tolerance counts tenths of a pixel, so 5 gives 0.5; above 0 it also makes convergence a
  // condition for staying.
  const float pixels = float(Limited(context.tolerance / 10, 0.0, 1.0));
  RunPass(candidates, refiner, SecondPass(context, pixels > 0, pixels, kTop<double>), limit);
}

void RefineRotatedCandidates(Candidates& candidates, const GRImage_struct* image,
                             const LearntTemplate& learnt, const MatchContext4& context,
                             size_t limit) {
  const Refiner refiner(image, learnt, context, &*learnt.rotation);
  // Before a second pass forbidden angles may stay, as its steps can still turn them into an
  // allowed range.
  if (refiner.pointCount() >= kFewestPoints)
    RunPass(candidates, refiner, {.steps = 5, .keepsAnyAngle = context.secondPass != 0});
  if (!context.secondPass || refiner.pointCount() == 0) return;
  const double tolerance = context.tolerance / 10;
  // Cuts to `limit` before the pass, so candidates that it drops are not replaced by later ones,
  // unlike in RefineCandidatePositions.
  candidates.resize(std::min(candidates.size(), limit));
  RunPass(candidates, refiner,
          SecondPass(context, tolerance != 0, std::abs(tolerance), ToRadians(tolerance)));
}

}  // namespace PatternMatching
