/*
 * Fits linear models by least squares, either to all rows or by random trials that leave out rows
 * which disagree. Each trial fits a random sample, measures every row against that guess, refits
 * to the rows that agree and keeps the refit if its error is the least so far. The share of
 * agreeing rows found so far sets how many trials are still worth making.
 */
#include "calibration/numeric/ransac.h"

#include <cmath>

#include "calibration/numeric/regression.h"
#include "geometry/solvers/wichmann_hill.h"
#include "platform/kernels/numbers.h"

namespace Calibration {
namespace {

using Rows = std::vector<int>;

constexpr int kMostTrials = 25;

// Draws without repeats by drawing again when a row is already used. It ends only if wanted is at
// most rowCount, which the caller sees to.
Rows DrawRows(int rowCount, int wanted, WichmannHillState& random) {
  std::vector<bool> used(rowCount);
  Rows rows;
  while (int(rows.size()) < wanted) {
    const int row = int(rowCount * WichmannHillRandom(random));
    if (!used[row]) rows.push_back(row);
    used[row] = true;
  }
  return rows;
}

DenseVector FitRows(const LinearModel& model, LeastSquaresAlgorithm algorithm, const Rows& rows) {
  DenseMatrix design(int(rows.size()), model.design.columns());
  DenseVector observations(rows.size()), solution(design.columns());
  for (int i = 0; i < design.rows(); ++i) {
    std::ranges::copy(model.design.row(rows[i]), design.row(i).begin());
    observations[i] = model.observations[rows[i]];
  }
  GeneralLeastSquaresFit({design, observations}, algorithm, /*rounds=*/1, /*tolerance=*/0.001,
                         solution);
  return solution;
}

// Covers all rows of the model, not just the fitted ones, so the index of a residual is the row
// number that Inliers returns.
std::vector<double> AbsoluteResiduals(const LinearModel& model, const DenseVector& solution) {
  std::vector<double> residuals(model.observations.size());
  for (int i = 0; i < model.design.rows(); ++i)
    residuals[i] = std::abs(model.observations[i] - DotProduct(model.design.row(i), solution));
  return residuals;
}

Rows Inliers(const std::vector<double>& residuals, double threshold) {
  const Spread spread(residuals);
  Rows rows;
  for (int i = 0; i < int(residuals.size()); ++i) {
    // Without a threshold, a score of 1.5 admits rows up to 1.5 / 0.6745 = 2.22 deviations from
    // the mean residual.
    if (threshold > 0 ? residuals[i] < threshold : spread.Score(residuals[i]) <= 1.5)
      rows.push_back(i);
  }
  return rows;
}

// With a threshold all rows count, each outlier as if it lay on the threshold.
double MeanSquare(const std::vector<double>& residuals, const Rows& inliers, double threshold) {
  double sum = 0;
  if (threshold > 0) {
    // With a threshold of 2, residuals of 1 and 5 give (1 + 4) / 2 = 2.5.
    for (const double residual : residuals) sum += std::pow(std::min(threshold, residual), 2);
    return sum / double(residuals.size());
  }
  for (const int row : inliers) sum += residuals[row] * residuals[row];
  return sum / double(inliers.size());
}

// Enough trials to have met, with 99 % certainty, eight rows that are all inliers, or kMostTrials.
int TrialsNeeded(double inlierShare) {
  // The chance that one draw of eight rows holds an outlier. For a share of 0.9 it is 0.57, and
  // log(0.01) / log(0.57) gives 8 trials; for a share of 0 it is 1, whose logarithm is 0, so the
  // cap applies.
  const double failure = 1 - std::pow(inlierShare, 8);
  if (failure <= 0) return 0;
  const double trials = std::log(1 - 0.99) / std::log(failure);
  return failure < 1 && trials < kMostTrials ? int(trials + 0.5) : kMostTrials;
}

}  // namespace

void GeneralLeastSquaresFit(const LinearModel& model, LeastSquaresAlgorithm algorithm, int rounds,
                            double tolerance, std::span<double> solution) {
  const Status status =
      LeastAbsoluteResidualFit(model, algorithm, {rounds, tolerance, tolerance}, {solution});
  // Any failure but a lack of memory is reported as kNoSolution.
  ThrowUnless(status == kSuccess, status == kOutOfMemory ? kOutOfMemory : kNoSolution);
}

void RansacLeastSquaresFit(const LinearModel& model, LeastSquaresAlgorithm algorithm,
                           const RansacOptions& options, std::span<double> solution) {
  const int rowCount = model.design.rows();
  // Rounded down: 30 % of 50 rows are 15. The minimum keeps a percentage above 100 from asking
  // DrawRows for more rows than there are.
  const int sampleSize = std::min(rowCount, int(rowCount * options.samplePercent / 100));
  const size_t needed = size_t(rowCount * options.minInlierPercent / 100);
  WichmannHillState random = SeedWichmannHill(kFitSeed);
  double leastError = kTop<double>;
  size_t mostInliers = 0;
  // The limit is worked out anew before each trial. It starts at kMostTrials and drops to 0 once
  // every row was an inlier.
  for (int trial = 0; trial < TrialsNeeded(double(mostInliers) / rowCount); ++trial) {
    const DenseVector guess = FitRows(model, algorithm, DrawRows(rowCount, sampleSize, random));
    const Rows inliers = Inliers(AbsoluteResiduals(model, guess), options.inlierThreshold);
    // Raised before the check below, so a trial that does not count can still shorten the search.
    mostInliers = std::max(mostInliers, inliers.size());
    if (inliers.size() < needed) continue;
    const DenseVector refit = FitRows(model, algorithm, inliers);
    const double error =
        MeanSquare(AbsoluteResiduals(model, refit), inliers, options.inlierThreshold);
    // Written as a negation so that a NaN error is passed over too.
    if (!(error < leastError)) continue;
    leastError = error;
    std::ranges::copy(refit, solution.begin());
  }
  // Still at its first value, so no trial has written to the solution.
  if (leastError == kTop<double>)
    GeneralLeastSquaresFit(model, algorithm, /*rounds=*/1, /*tolerance=*/0.0001, solution);
}

}  // namespace Calibration
