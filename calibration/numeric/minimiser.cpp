#include "calibration/numeric/minimiser.h"

#include <numeric>

#include "calibration/numeric/regression.h"
#include "geometry/solvers/factorisations.h"
#include "platform/kernels/numbers.h"

namespace Calibration {
namespace {

using Vector = std::vector<double>;

// Solves A X = B in place of B. Scaled to a diagonal of ones, A keeps its digits even when the
// parameters span twenty decades.
bool SolveScaled(DenseMatrix a, MatrixView b) {
  DenseVector scales(a.rows());
  const auto scaleRowsOfB = [&] {
    for (int i = 0; i < a.rows(); ++i) {
      for (double& value : b.row(i)) value *= scales[i];
    }
  };
  for (int i = 0; i < a.rows(); ++i) scales[i] = a(i, i) > 0 ? 1 / std::sqrt(a(i, i)) : 0;
  for (int i = 0; i < a.rows(); ++i) {
    for (int j = 0; j < a.rows(); ++j) a(i, j) = i == j ? 1 : a(i, j) * scales[i] * scales[j];
  }
  scaleRowsOfB();
  const Status status = a.rows() ? StatusOf([&] { CholeskySolve(a, b); }) : kSuccess;
  ThrowUnless(status != kOutOfMemory, status);
  scaleRowsOfB();
  return status == kSuccess;
}

// The problem around the last accepted parameters.
class Linearisation {
 public:
  Linearisation(const BlockProblem& problem, BlockResiduals evaluate)
      : problem_(problem),
        evaluate_(evaluate),
        shared_(problem.sharedCount),
        own_(problem.ownCount),
        residuals_(std::reduce(problem.rowCounts.begin(), problem.rowCounts.end(), size_t{0})),
        jacobian_(residuals_.size() * (shared_ + own_)) {}

  // Chooses the outliers there too, and returns the cost.
  double MoveTo(const Vector& parameters) {
    Evaluate(parameters, /*derivatives=*/true);
    outliers_ = FindOutliers(residuals_, problem_.outlierPercent);
    normals_.clear();
    size_t first = 0;
    for (const int rows : problem_.rowCounts) {
      normals_.push_back(NormalEquations(first, first + rows));
      first += rows;
    }
    return Cost();
  }

  double CostAt(const Vector& parameters) {
    Evaluate(parameters, /*derivatives=*/false);
    return Cost();
  }

  // What to subtract from the parameters, by eliminating those of each block in turn. False when
  // the equations are singular at this damping.
  bool ComputeDampedStep(double damping, Vector& step) const {
    const int side = shared_ + own_;
    DenseMatrix reduced(shared_, shared_);
    DenseVector sharedStep(shared_);
    std::vector<DenseMatrix> eliminated;  // own step = last column - the others * shared step
    for (DenseMatrix normal : normals_) {
      for (int i = 0; i < side; ++i) normal(i, i) += normal(i, i) * damping;
      DenseMatrix own(own_, own_);
      DenseMatrix& solved = eliminated.emplace_back(own_, shared_ + 1);
      for (int i = 0; i < own_; ++i) {
        const auto row = normal.row(shared_ + i);
        std::ranges::copy(row.subspan(shared_, own_), own.row(i).begin());
        std::ranges::copy(row.first(shared_), solved.row(i).begin());
        solved(i, shared_) = row[side];
      }
      if (!SolveScaled(own, solved)) return false;
      for (int i = 0; i < shared_; ++i) {
        AddScaled(reduced.row(i), 1, normal.row(i));
        sharedStep[i] += normal(i, side);
        for (int k = 0; k < own_; ++k) {
          AddScaled(reduced.row(i), -normal(i, shared_ + k), solved.row(k));
          sharedStep[i] -= normal(i, shared_ + k) * solved(k, shared_);
        }
      }
    }
    if (!SolveScaled(reduced, AsColumn(sharedStep))) return false;
    step.assign(sharedStep.begin(), sharedStep.end());
    for (const DenseMatrix& solved : eliminated) {
      for (int i = 0; i < own_; ++i)
        step.push_back(solved(i, shared_) - DotProduct(sharedStep, solved.row(i)));
    }
    return true;
  }

 private:
  void Evaluate(std::span<const double> parameters, bool derivatives) {
    const int side = shared_ + own_;
    size_t first = 0;
    for (size_t block = 0; block < problem_.rowCounts.size(); ++block) {
      const int rows = problem_.rowCounts[block];
      evaluate_(block, parameters.first(shared_), parameters.subspan(shared_ + block * own_, own_),
                std::span(residuals_).subspan(first, rows),
                derivatives ? MatrixView(&jacobian_[first * side], rows, side) : MatrixView());
      first += rows;
    }
  }

  double Cost() const {
    double cost = 0;
    for (size_t i = 0; i < residuals_.size(); ++i)
      cost += outliers_[i] ? 0 : residuals_[i] * residuals_[i];
    return cost;
  }

  // Jt J, with Jt r as one more column.
  DenseMatrix NormalEquations(size_t first, size_t end) const {
    const int side = shared_ + own_;
    DenseMatrix normal(side, side + 1);
    for (size_t k = first; k < end; ++k) {
      if (outliers_[k]) continue;
      const auto row = std::span(jacobian_).subspan(k * side, side);
      for (int i = 0; i < side; ++i) {
        AddScaled(normal.row(i).first(i + 1), row[i], row);
        normal(i, side) += row[i] * residuals_[k];
      }
    }
    for (int i = 0; i < side; ++i) {
      for (int j = 0; j < i; ++j) normal(j, i) = normal(i, j);
    }
    return normal;
  }

  const BlockProblem& problem_;
  BlockResiduals evaluate_;
  int shared_, own_;
  Vector residuals_, jacobian_;
  std::vector<bool> outliers_;
  std::vector<DenseMatrix> normals_;
};

double LargestMagnitude(const Vector& values) {
  double largest = 0;
  for (const double value : values) largest = std::max(largest, std::abs(value));
  return largest;
}

// Watches the steps: the search ends when they have become small, or keep failing to shrink.
class Progress {
 public:
  Progress(const Vector& start, double tolerance)
      : tolerance_(tolerance), relative_(4 * (LargestMagnitude(start) + 1)), bound_(relative_) {}

  bool EndsWith(const Vector& step, const Vector& trial) {
    constexpr double kNoise = 0x1p-48;
    constexpr int kMostBadSteps = 12;
    bound_ = std::max(relative_ + kNoise, bound_ / 2);
    const double previous = std::exchange(relative_, 0);
    for (size_t i = 0; i < step.size(); ++i)
      relative_ = std::max(relative_, std::abs(step[i]) / std::max(1.0, std::abs(trial[i])));
    badSteps_ = relative_ <= bound_ ? std::max(0, badSteps_ - 1) : badSteps_ + 1;
    const double length = std::sqrt(DotProduct(step, step));
    const double contraction = relative_ <= 0.999 * previous ? relative_ / previous : 0.999;
    // Last: shrinking at this rate, the steps to come add up to less than the tolerance.
    return badSteps_ > kMostBadSteps || length == 0 ||
           (length / (std::sqrt(LargestMagnitude(trial)) + 1) < tolerance_ &&
            relative_ < (1 - contraction) * tolerance_);
  }

 private:
  double tolerance_;
  double relative_;  // the last step's largest change, as a share of the parameter or of 1
  double bound_;     // a step with a larger change is a bad one
  int badSteps_ = 0;
};

}  // namespace

void LevenbergMarquardtMinimize(const BlockProblem& problem, BlockResiduals residuals,
                                const MinimiserLimits& limits, Vector& parameters) {
  Linearisation around(problem, residuals);
  double cost = around.MoveTo(parameters), damping = 1e-3;
  Progress progress(parameters, limits.tolerance * (limits.tightens ? std::min(1.0, cost) : 1));
  Vector step, trial;
  for (int iteration = 1; iteration < limits.iterations; ++iteration) {
    double trialCost = kTop<double>;
    if (around.ComputeDampedStep(damping, step)) {
      trial = parameters;
      AddScaled(trial, -1, step);
      if (progress.EndsWith(step, trial)) return;
      trialCost = around.CostAt(trial);
    }
    if (trialCost < cost) {
      parameters = trial;
      cost = around.MoveTo(parameters);
      damping /= 10;
    } else {
      damping *= 10;
    }
  }
}

}  // namespace Calibration
