/*
 * Builds inverses and least-squares solutions from the singular value decomposition. Each routine
 * decomposes its input with ThinSVD, picks how many of the leading singular values to keep, and
 * combines their vectors in a SingularSystem method. Those methods compute into a buffer of their
 * own and copy it out only when it is finite, so a failure leaves the destination unchanged.
 */
#include "geometry/solvers/svd.h"

#include <algorithm>
#include <cfloat>

#include "geometry/solvers/statistics.h"

namespace {

// Hands the decomposition of `a` to `use`, and turns its failures into library codes.
template <class Use>
Status WithDecomposition(ConstMatrixView a, Use use) {
  if (a.empty()) return kBadKernelSize;
  // `use` runs inside StatusOf too, so a result that it rejects becomes a status like a failed
  // decomposition.
  const Status status = StatusOf([&] { use(ThinSVD(a)); });
  return status == kNumericNotFinite || status == kNumericNoConvergence ? kNoSolution : status;
}

// Results beyond the range of doubles are a failure, and leave the destination as it was.
void CopyIfFinite(std::span<const double> results, std::span<double> destination) {
  ThrowUnless(!HasNonFiniteValue(results), kNumericNotFinite);
  std::ranges::copy(results, destination.begin());
}

}  // namespace

int SingularSystem::CountAbove(double limit) const {
  // The values are in decreasing order, so the count is also the length of the prefix to keep.
  return int(std::ranges::count_if(values, [&](double value) { return value > limit; }));
}

int SingularSystem::NumericalRank() const {
  // The columns of `left` and `right` number m and n. A zero matrix has the limit 0, which no
  // value exceeds, so its rank is 0.
  return CountAbove(std::max(left.columns(), right.columns()) * DBL_EPSILON * values[0]);
}

void SingularSystem::Solve(int rank, std::span<const double> b, std::span<double> x) const {
  DenseVector solution(right.columns());  // x may be b
  // Sums (u_k . b / s_k) v_k. Leaving out the other terms makes the solution the shortest one;
  // rank 0 gives zeros.
  for (int k = 0; k < rank; ++k)
    AddScaled(solution, DotProduct(left.row(k), b) / values[k], right.row(k));
  CopyIfFinite(solution, x);
}

void SingularSystem::Invert(int rank, MatrixView inverse) const {
  DenseMatrix sum(right.columns(), left.columns());
  for (int k = 0; k < rank; ++k) {
    const double reciprocal = 1 / values[k];
    for (int i = 0; i < sum.rows(); ++i)
      AddScaled(sum.row(i), right(k, i) * reciprocal, left.row(k));
  }
  CopyIfFinite(sum.elements(), inverse.elements());
}

void SingularSystem::InvertNormalMatrix(int rank, MatrixView inverse) const {
  // The inverse of At * A is V S^-2 Vt, so U is not needed: with rows v_k / s_k in `scaled`, its
  // transpose times itself gives just that.
  DenseMatrix scaled(ConstMatrixView(right.data(), rank, right.columns()));
  for (int k = 0; k < rank; ++k)
    for (double& value : scaled.row(k)) value /= values[k];
  DenseMatrix product(scaled.columns(), scaled.columns());
  MultiplyMatrices(product, Transposed(scaled), scaled);
  CopyIfFinite(product.elements(), inverse.elements());
}

Status PseudoInverse(ConstMatrixView a, double tolerance, MatrixView inverse) {
  return StatusOf([&] {
    const SingularSystem system = ThinSVD(a);
    // `tolerance` is absolute here, unlike in InvertMatrixSVD, where it is relative to the largest
    // value.
    system.Invert(tolerance < 0 ? system.NumericalRank() : system.CountAbove(tolerance), inverse);
  });
}

Status DecomposeSVD(ConstMatrixView a, MatrixView u, std::span<double> values, MatrixView v) {
  return WithDecomposition(a, [&](const SingularSystem& system) {
    TransposeMatrix(system.left, u);
    std::ranges::copy(system.values, values.begin());
    TransposeMatrix(system.right, v);
  });
}

Status InvertMatrixSVD(MatrixView matrix, double tolerance) {
  return WithDecomposition(matrix, [&](const SingularSystem& system) {
    const double least = system.values[0] * tolerance;
    // A value exactly at the limit is kept. The second condition matters for a zero matrix, whose
    // limit is 0: it keeps 1 / 0 out of the inverse.
    const auto kept = [&](double value) { return value >= least && value > 0; };
    system.Invert(int(std::ranges::count_if(system.values, kept)), matrix);
  });
}

Status InvertMatrix(MatrixView matrix) { return InvertMatrixSVD(matrix, DBL_EPSILON); }

Status SolveLinearLeastSquares(ConstMatrixView a, std::span<const double> b, std::span<double> x) {
  return WithDecomposition(
      a, [&](const SingularSystem& system) { system.Solve(system.NumericalRank(), b, x); });
}
