#include "geometry/fits/ellipse_fit.h"

#include "geometry/fits/ellipse_direct.h"
#include "geometry/fits/rim_search.h"
#include "geometry/solvers/factorisations.h"
#include "geometry/solvers/svd.h"

namespace {

// Works in a UnitFrame.
struct EllipseSearch {
  using Shape = EllipseModel;
  static constexpr size_t kSampleSize = 5, kLeastInWindow = 5;
  // An ellipse along two of a rim's three lobes has three fifths, and leaves the third far behind.
  static constexpr double kLeastClose = 0.64;

  double radius;

  // By the conic with a = 1.
  static std::optional<EllipseModel> Through(std::span<const PointDouble> sample) {
    DenseMatrix system(kSampleSize, kSampleSize);
    double squares[kSampleSize], k[kSampleSize];
    for (int i = 0; i < system.rows(); ++i) {
      const auto [x, y] = sample[i];
      std::ranges::copy(std::array{x * y, y * y, x, y, 1.0}, system.row(i).begin());
      squares[i] = -x * x;
    }
    if (!SolveWellPosed(system, squares, k)) {
      const Status inverted = InvertMatrix(system);
      ThrowUnless(inverted != kOutOfMemory, inverted);
      if (inverted != kSuccess) return {};
      MatrixVectorProduct(system, squares, k);
    }
    return ConicToEllipseModel({1, k[0], k[1], k[2], k[3], k[4]});
  }
  // Much faster than an inverse, which samples with equal points need.
  static bool SolveWellPosed(DenseMatrix system, std::span<const double> b, std::span<double> x) {
    constexpr double kLeastPivot = 1e-9;
    int pivots[kSampleSize];
    bool oddExchanges;
    if (LUDecompose(system, pivots, oddExchanges) != kSuccess) return false;
    for (int i = 0; i < system.rows(); ++i)
      if (!(std::abs(system(i, i)) > kLeastPivot)) return false;
    std::ranges::copy(b, x.begin());
    LUSolveFactored(system, pivots, x);
    return true;
  }
  bool IsInlier(const EllipseModel& ellipse, PointDouble p) const {
    return ellipse.SquaredDistance(p) <= radius * radius;
  }
  static EllipseModel Fitted(std::span<const PointDouble> points) {
    return FitEllipseDirect(points);
  }
  // Falls from all points to half of them by trial 1502; results depend on it.
  static double EnoughAt(int32_t trial) {
    return std::max(0.5, 1 - 0.5 * std::sqrt(std::sqrt(std::max(trial - 5, 0) / 1496.25)));
  }
};

struct RefinedEllipse {
  EllipseModel ellipse;
  bool valid;
};

// Five points have nothing to confirm their ellipse, so it is never valid.
RefinedEllipse RefitFivePointConic(const PointSet& set, const EllipseModel& consensus) {
  const auto ellipse = EllipseSearch::Through(set.points);
  ThrowUnless(ellipse.has_value(), kNoSolution);
  const bool worse = ResidualsOf(*ellipse, set.points).sumOfSquares >
                     ResidualsOf(consensus, set.points).sumOfSquares;
  return {worse ? consensus : *ellipse, false};
}

// Fits and drops the worst point until the score is reached. A fit that scores below the one before
// it is not taken, and ends the attempt: the fits do not minimise quite the distances that count,
// and the ellipse of the search may already be the right one.
RefinedEllipse RefitByWorstPointRemoval(PointSet& set, EllipseModel best, size_t fitsLeft,
                                        double minimumScore, double radius) {
  constexpr size_t kLeastPoints = 7;
  constexpr double kRounding = 1e-9;  // between two fits of points exactly on an ellipse
  double bestScore = ResidualsOf(best, set.points).Score(set.size(), radius);
  do {
    const EllipseModel ellipse = FitEllipseDirect(set.points);
    const Residuals residuals = ResidualsOf(ellipse, set.points);
    const double score = residuals.Score(set.size(), radius);
    if (score < bestScore - kRounding) break;
    if (score >= minimumScore) return {ellipse, true};
    best = ellipse;
    bestScore = std::max(0.0, score);
    set.Swap(residuals.worst, set.size() - 1);
    set.Truncate(set.size() - 1);
  } while (set.size() >= kLeastPoints && --fitsLeft > 0);
  return {best, bestScore >= minimumScore};
}

void FitEllipseRobust(std::span<const PointFloat> points, const FitEllipseOptions& options,
                      EllipseFit& fit, TypedArray1D<int32_t>* usedPoints, bool onlyOutliers) {
  constexpr size_t kSampleSize = EllipseSearch::kSampleSize;
  ThrowUnless(points.size() >= kSampleSize, kTooFewPoints);
  ThrowUnless(AreFinitePoints(points), kNoSolution);
  const UnitFrame frame(points);
  PointSet all(points);
  for (PointDouble& p : all.points) p = frame.Into(p);
  PointSet set = all;
  const double radius = options.pixelRadius / frame.scale;
  const int32_t trials = TrialCount(options.maxIterations, points.size(), kSampleSize);
  const EllipseSearch search{radius};
  auto consensus = FindConsensus(set, trials, search, onlyOutliers);
  if (!consensus) return;
  if (const auto rim = FindRim(set, all, search)) consensus = rim;

  const size_t mostFits = std::clamp<size_t>((set.size() - kSampleSize) / 2, 1, trials);
  const double minimumScore = std::max(options.minimumScore / 1000, kLeastRobustScore);
  auto [refined, valid] =
      set.size() == kSampleSize
          ? RefitFivePointConic(set, *consensus)
          : RefitByWorstPointRemoval(set, *consensus, mostFits, minimumScore, radius);
  if (onlyOutliers) refined = TakeBackAllButOutliers(refined, set, all, EllipseSearch::Fitted);
  const EllipseModel ellipse = refined.Mapped(frame.origin, frame.scale);
  const FittedEllipse geometry = ellipse.Geometry();
  if (usedPoints) usedPoints->Assign(set.indices);
  fit = {geometry, FitError(ellipse, points), valid, uint32_t(set.size())};
}

EllipseFit FitEllipseToAllPoints(std::span<const PointFloat> points,
                                 const FitEllipseOptions& options) {
  const EllipseModel ellipse = FitEllipseDirect(points);
  const Residuals residuals = ResidualsOf(ellipse, points);
  const double score = std::max(0.0, residuals.Score(points.size(), options.pixelRadius));
  return {ellipse.Geometry(), std::sqrt(residuals.sumOfSquares),
          score >= options.minimumScore / 1000, uint32_t(points.size())};
}

}  // namespace

Status FitEllipseImpl(std::span<const PointFloat> points, FittedEllipse& ellipse) {
  return StatusOf([&] { ellipse = FitEllipseDirect(points).Geometry(); });
}

Status FitEllipseDispatch(std::span<const PointFloat> points, const FitEllipseOptions& options,
                          EllipseFit& fit, TypedArray1D<int32_t>* usedPoints, bool onlyOutliers) {
  fit.valid = false;
  fit.keptCount = 0;
  return StatusOf([&] {
    if (options.rejectOutliers)
      return FitEllipseRobust(points, options, fit, usedPoints, onlyOutliers);
    fit = FitEllipseToAllPoints(points, options);
  });
}
