/*
 * Fits linear models by handing one checked problem to an SVD, a QR or a normal-equations solver.
 * The helpers signal failure by throwing a status, and the two public functions turn that into a
 * return value. Least absolute residuals are reached by repeating the weighted least-squares fit,
 * each time with weights derived from the previous residuals. Solve is the common gate: it checks
 * the shapes before a solver runs and the coefficients afterwards.
 */
#include "geometry/solvers/least_squares.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "geometry/solvers/factorisations.h"
#include "geometry/solvers/numeric_status.h"
#include "geometry/solvers/statistics.h"
#include "geometry/solvers/svd.h"

namespace {

using Algorithm = LeastSquaresAlgorithm;

// The absolute value also keeps the square root in WeightedSystem real.
double WeightOf(const LinearModel& model, int row) {
  return model.weights.empty() ? 1 : std::abs(model.weights[row]);
}

// The plain least-squares problem that has the model's solution.
struct WeightedSystem {
  explicit WeightedSystem(const LinearModel& model)
      : design(model.design), observations(model.observations) {
    if (model.weights.empty()) return;
    for (int i = 0; i < design.rows(); ++i) {
      // The root is enough because the residual is squared later: a weight of 4 doubles the row
      // and its observation, which makes the squared residual four times as large.
      const double factor = std::sqrt(WeightOf(model, i));
      for (double& value : design.row(i)) value *= factor;
      observations[i] *= factor;
    }
  }

  DenseMatrix design;
  DenseVector observations;
};

void SolveBySVD(const LinearModel& model, bool truncate, const LinearFitOutputs& outputs) {
  const WeightedSystem weighted(model);
  const SingularSystem system = ThinSVD(weighted.design);
  // Even without truncation, singular values of exactly 0 are left out, so a column of zeros gets
  // the coefficient 0 instead of a division by zero.
  const int rank = truncate ? system.NumericalRank() : system.CountAbove(0);
  system.Solve(rank, weighted.observations, outputs.coefficients);
  if (!outputs.covariance.empty()) system.InvertNormalMatrix(rank, outputs.covariance);
}

void SolveByQR(const LinearModel& model, const LinearFitOutputs& outputs) {
  WeightedSystem weighted(model);
  const QRFactors factors = QRDecompose(weighted.design);
  // Solve has made sure that m >= n, so this R is n x n and the first n values of Qt b are its
  // right side.
  const DenseMatrix r = factors.R(/*economy=*/true);
  factors.MultiplyByQt(weighted.observations);
  std::copy_n(weighted.observations.begin(), r.rows(), outputs.coefficients.begin());
  BackSubstituteUpper(r, outputs.coefficients);
  if (outputs.covariance.empty()) return;
  // Q cancels out of the normal matrix, so Rt R equals that of the weighted design and the design
  // need not be multiplied again.
  ThrowIfError(PseudoInverse(MatrixProduct(Transposed(r), r), -1, outputs.covariance));
}

void SolveNormalEquations(const LinearModel& model, bool cholesky,
                          const LinearFitOutputs& outputs) {
  const int n = model.design.columns();
  // The right side is built in the caller's coefficients, which the solver then replaces by the
  // solution. They may hold old values, hence the fill below.
  const std::span<double> side = outputs.coefficients;
  DenseMatrix normal(n, n);
  std::ranges::fill(side, 0.0);
  for (int k = 0; k < model.design.rows(); ++k) {
    const std::span<const double> row = model.design.row(k);
    // The weight enters whole, not as its root, because each product below already contains the
    // row twice, or the row and its observation.
    const double weight = WeightOf(model, k);
    // Row i gains weight * row[i] * row, so after all observations both triangles are filled, as
    // elimination needs.
    for (int i = 0; i < n; ++i) AddScaled(normal.row(i), weight * row[i], row);
    AddScaled(side, weight * model.observations[k], row);
  }
  if (!outputs.covariance.empty()) ThrowIfError(PseudoInverse(normal, -1, outputs.covariance));
  if (cholesky) return CholeskySolve(normal, AsColumn(side));
  ThrowIfError(NumericStatusOf([&] { LUSolve(normal, side); }));
}

// Writes the coefficients and the covariance.
void Solve(const LinearModel& model, Algorithm algorithm, LinearFitOutputs outputs) {
  // The order of the checks decides which status a doubly wrong call gets: shape first, then
  // lengths, the selector last. It also makes the row count positive before it is converted to
  // size_t.
  ThrowUnless(model.design.columns() >= 1, kNumericCountBelowOne);
  ThrowUnless(model.design.rows() >= model.design.columns(), kNumericTooFewObservations);
  const size_t rows = model.design.rows();
  ThrowUnless(
      model.observations.size() == rows && (model.weights.empty() || model.weights.size() == rows),
      kNumericLengthsDiffer);
  // The caller's span may be longer than n but not shorter. The outputs were passed by value, so
  // the cut stays local.
  outputs.coefficients = outputs.coefficients.first(model.design.columns());
  switch (algorithm) {
    case Algorithm::kSVD:
    case Algorithm::kTruncatedSVD:
      SolveBySVD(model, algorithm == Algorithm::kTruncatedSVD, outputs);
      break;
    case Algorithm::kQR1:
    case Algorithm::kQR:
    case Algorithm::kQR3:
      SolveByQR(model, outputs);
      break;
    case Algorithm::kNormalLU:
    case Algorithm::kNormalCholesky:
      SolveNormalEquations(model, algorithm == Algorithm::kNormalCholesky, outputs);
      break;
    default:
      throw kNumericBadSelector;
  }
  // The coefficients are already in the caller's storage at this point, so a failed fit can leave
  // values there that are not finite.
  ThrowUnless(!HasNonFiniteValue(outputs.coefficients), kNumericNotFinite);
}

// One solution of the reweighting search.
struct Candidate {
  // The weights are kept so that the covariance of the chosen solution can be computed after the
  // search.
  DenseVector weights, coefficients, fitted;
  double cost = 0;  // by the model's own weights
};

Candidate SolveWithWeights(const LinearModel& model, Algorithm algorithm, DenseVector weights) {
  // A negative column count becomes 0 here, as it would turn into a huge size; Solve then rejects
  // the model.
  Candidate result{std::move(weights), DenseVector(std::max(model.design.columns(), 0)),
                   DenseVector(model.observations.size())};
  Solve({model.design, model.observations, result.weights}, algorithm, {result.coefficients});
  MatrixVectorProduct(model.design, result.coefficients, result.fitted);
  // The model's weights are used, not those of this step, so that the costs of different steps can
  // be compared.
  result.cost = MeanAbsoluteResidual(model.observations, result.fitted, model.weights);
  return result;
}

// With these weights the squared residuals add up to the absolute ones. The floor keeps a point
// that is met exactly from taking all the weight.
DenseVector InverseResidualWeights(const LinearModel& model, const DenseVector& fitted) {
  DenseVector values(fitted.size());
  for (size_t i = 0; i < values.size(); ++i)
    values[i] = std::abs(model.observations[i] - fitted[i]);
  // Residuals 3, 2 and 5 give a floor of 0.03 and, for a model without weights, the new weights
  // 1/3, 1/2 and 1/5. When the median is 0 the floor would be too, and a point met exactly would
  // divide by 0.
  double floor = 0.01 * MedianValue(values);
  if (floor == 0) floor = 1e-7;
  for (size_t i = 0; i < values.size(); ++i)
    values[i] = WeightOf(model, int(i)) / std::max(values[i], floor);
  return values;
}

// The cheapest of the first solution and the last two; on a tie, the earliest.
Candidate Reweight(const LinearModel& model, Algorithm algorithm, const ReweightingLimits& limits) {
  const double tolerance = limits.tolerance <= 0 ? 0.0001 : limits.tolerance;
  const Candidate first = SolveWithWeights(model, algorithm, DenseVector(model.weights));
  Candidate previous, last = first;
  int iterations = 0;
  // The body runs before the limits are tested, so even maxIterations = 0 gives one reweighted
  // solution. Two costs of 0 end the loop, since 0 > 0 is false, and so does a cost that is NaN. A
  // negative threshold is never met.
  do {
    previous = std::move(last);
    last = SolveWithWeights(model, algorithm, InverseResidualWeights(model, previous.fitted));
  } while (++iterations < limits.maxIterations &&
           std::abs(previous.cost - last.cost) > tolerance * previous.cost &&
           !(limits.threshold >= std::min(previous.cost, last.cost)));
  const Candidate& better = previous.cost <= last.cost ? previous : last;
  return first.cost <= better.cost ? first : better;
}

}  // namespace

Status WeightedLeastSquaresFit(const LinearModel& model, LeastSquaresAlgorithm algorithm,
                               const LinearFitOutputs& outputs) {
  return StatusOf([&] {
    Solve(model, algorithm, outputs);
    if (outputs.fitted.empty() || !outputs.residual) return;
    MatrixVectorProduct(model.design, outputs.coefficients, outputs.fitted);
    *outputs.residual = WeightedMeanSquaredError(model.observations, outputs.fitted, model.weights);
    // Finite coefficients can still give a residual that overflows. The coefficients have been
    // delivered by then.
    ThrowUnless(std::isfinite(*outputs.residual), kNumericNotFinite);
  });
}

Status LeastAbsoluteResidualFit(const LinearModel& model, LeastSquaresAlgorithm algorithm,
                                const ReweightingLimits& limits, const LinearFitOutputs& outputs) {
  return StatusOf([&] {
    // The search works on its own storage, so the caller's outputs stay untouched if it fails.
    const Candidate best = Reweight(model, algorithm, limits);
    ThrowUnless(std::isfinite(best.cost), kNumericNotFinite);
    // The search computes no covariances; solving once more with the winning weights supplies the
    // one that belongs to the result.
    if (!outputs.covariance.empty())
      Solve({model.design, model.observations, best.weights}, algorithm, outputs);
    std::ranges::copy(best.coefficients, outputs.coefficients.begin());
    if (!outputs.fitted.empty()) std::ranges::copy(best.fitted, outputs.fitted.begin());
    if (outputs.residual) *outputs.residual = best.cost;
  });
}
