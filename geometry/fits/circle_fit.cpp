/*
 * Fits circles to points, either to all of them by least squares or among outliers. The robust way
 * narrows one PointSet in steps: circles through random triples compete for inliers, a rim beside
 * a chip may replace the winner's points, and the worst points are then dropped until the score
 * suffices. The steps throw their status, and the two public functions turn it into a return
 * value. Results pass through Describe, which checks the centre before it writes anything.
 */
#include "geometry/fits/circle_fit.h"

#include <cfloat>
#include <numbers>

#include "geometry/fits/circle_model.h"
#include "geometry/fits/ellipse_direct.h"
#include "geometry/fits/rim_search.h"

namespace {

using std::numbers::pi;

void Describe(const CircleModel& circle, CircleFitBasicReport& report) {
  ThrowUnless(IsFinitePoint(ToFloat(circle.centre)), kPointsCollinear);
  report.centre = ToFloat(circle.centre);
  report.radius = circle.radius;
  report.area = circle.radius * pi * circle.radius;
  report.perimeter = 2 * circle.radius * pi;
}

struct CircleSearch {
  using Shape = CircleModel;
  static constexpr size_t kSampleSize = 3, kLeastInWindow = 0;
  static constexpr double kLeastClose = 0.5;

  double radius;
  double spread;  // of all points

  std::optional<CircleModel> Through(const std::array<PointDouble, 3>& sample) const {
    const PointDouble u = sample[1] - sample[0], v = sample[2] - sample[0];
    const double cross = Cross(u, v);
    // The cross product is an area, so the bound grows with the square of the spread and the test
    // does not depend on the scale. Repeated points in a sample give 0 and no circle.
    if (std::abs(cross) < DBL_EPSILON * spread * spread) return {};
    // For (0, 0), (2, 0) and (0, 2) the shift from the first point is (1, 1), and its length, the
    // root of 2, is the radius.
    const PointDouble shift =
        QuarterTurnClockwise(SquaredLength(v) * u - SquaredLength(u) * v) / (2 * cross);
    return CircleModel{sample[0] + shift, PointLength(shift)};
  }
  bool IsInlier(const CircleModel& circle, PointDouble p) const {
    return circle.Distance(p) < radius;
  }
  static CircleModel Fitted(std::span<const PointDouble> points) {
    return LeastSquaresCircle(points);
  }
  // Falls from all points to half of them by trial 250; results depend on it.
  static double EnoughAt(int32_t trial) { return std::max((500 - trial) / 500.0, 0.5); }
};

// Each unknown of the fitted shape takes up one point.
double Variance(const auto& fitted, std::span<const PointDouble> points, int unknowns) {
  // Ten points leave a divisor of 5 for an ellipse and 7 for a circle, which takes back the
  // advantage of the two further unknowns.
  return ResidualsOf(fitted, points).sumOfSquares / double(std::ssize(points) - unknowns);
}

// Of few points on an oval rim, some look like a chip. But an ellipse lies closer to all of them
// than a circle to the others.
bool IsOval(std::span<const PointDouble> all, std::span<const PointDouble> others) {
  // Stays false when either fit throws, and the chip is then left out.
  bool isOval = false;
  (void)StatusOf([&] {  // there may be no ellipse
    isOval =
        Variance(FitEllipseDirect(all), all, 5) < Variance(LeastSquaresCircle(others), others, 3);
  });
  return isOval;
}

// Takes a chip out of `set`, the inliers of the consensus.
void LeaveOutChip(PointSet& set, const PointSet& points, const CircleModel& consensus,
                  const CircleSearch& search) {
  PointSet others = set;
  const auto rim = FindRim(others, points, search);
  if (!rim) return;
  PointSet all = points;
  all.KeepIf(
      [&](PointDouble p) { return search.IsInlier(consensus, p) || search.IsInlier(*rim, p); });
  if (!IsOval(all.points, others.points)) set = std::move(others);
}

struct RefinedCircle {
  CircleModel circle;
  bool valid;
};

// Drops the worst point and fits again until the score is reached, for less than half of the points
// that a circle can spare.
RefinedCircle FitCircleIterative(PointSet& set, double minimumScore, double pixelRadius) {
  // With 11 points this allows 4 fits and so 3 dropped points, and 8 remain. Up to 6 points there
  // is a single fit.
  for (ptrdiff_t fitsLeft = (std::ssize(set) - 3) / 2;;) {
    const CircleModel circle = LeastSquaresCircle(set.points);
    const Residuals residuals = ResidualsOf(circle, set.points);
    const bool valid = residuals.Score(set.size(), pixelRadius) >= minimumScore;
    if (valid || --fitsLeft < 1) return {circle, valid};
    // Another fit follows each erasure, so the circle returned rests on exactly the points in
    // `set`.
    set.Erase(residuals.worst);
  }
}

void FitCircleRobust(std::span<const PointFloat> points, const CircleFitOptions& options,
                     CircleFit& fit, TypedArray1D<int32_t>* usedPoints, bool onlyOutliers) {
  ThrowUnless(points.size() >= 3, kTooFewPoints);
  ThrowUnless(AreFinitePoints(points), kPointsCollinear);
  const UnitFrame frame(points);
  const PointSet all(points);
  // `all` stays whole, since the later steps look again at points that the consensus gave up.
  PointSet set = all;
  const CircleSearch search{options.pixelRadius, frame.scale};
  // Ten points have 120 different triples, so a budget of 500 is cut to 120.
  const int32_t trials = TrialCount(options.maxIterations, points.size(), search.kSampleSize);
  const auto consensus = FindConsensus(set, trials, search, onlyOutliers);
  Describe(consensus.value_or(CircleModel{frame.origin, 0}), fit);  // stands if the refit fails
  if (!consensus) return;
  LeaveOutChip(set, all, *consensus, search);

  // The minimum is given per thousand: 500 becomes 0.5, and anything below 10 counts as 10.
  auto [circle, valid] = FitCircleIterative(
      set, std::max(options.minimumScore / 1000, kLeastRobustScore), options.pixelRadius);
  if (onlyOutliers) circle = TakeBackAllButOutliers(circle, set, all, CircleSearch::Fitted);
  Describe(circle, fit);
  if (usedPoints) usedPoints->Assign(set.indices);
  // The error covers all points, also the outliers that `keptCount` leaves out.
  fit.error = FitError(circle, points);
  fit.valid = valid;
  fit.keptCount = uint32_t(set.size());
}

void FitCircleToAllPoints(std::span<const PointFloat> points, const CircleFitOptions& options,
                          CircleFit& fit) {
  const CircleModel circle = LeastSquaresCircle(points);
  const Residuals residuals = ResidualsOf(circle, points);
  const double score = std::max(0.0, residuals.Score(points.size(), options.pixelRadius));
  Describe(circle, fit);
  // The root of the sum, not of the mean: four points that are each 1 away give 2.
  fit.error = std::sqrt(residuals.sumOfSquares);
  fit.valid = score >= options.minimumScore / 1000;
  fit.keptCount = uint32_t(points.size());
}

}  // namespace

Status FitCircleAlgebraic(std::span<const PointFloat> points, CircleFitBasicReport& circle) {
  return StatusOf([&] {
    const CircleModel fitted = LeastSquaresCircle(points);
    Describe(fitted, circle);
    circle.error = FitError(fitted, points);
  });
}

Status FitCircleCore(std::span<const PointFloat> points, const CircleFitOptions& options,
                     CircleFit& fit, TypedArray1D<int32_t>* usedPoints, bool onlyOutliers) {
  // Set before anything can throw, so a failed fit is not reported as valid.
  fit.valid = false;
  fit.keptCount = 0;
  return StatusOf([&] {
    if (options.rejectOutliers)
      return FitCircleRobust(points, options, fit, usedPoints, onlyOutliers);
    FitCircleToAllPoints(points, options, fit);
  });
}
