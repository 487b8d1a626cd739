/*
 * Fits a projective mapping to pairs of points by linear least squares, with the solver handed in.
 * Only the direction from second to first points is solved for; the other is its inverse, and both
 * are returned only if their product is close to the identity. Failures are thrown on the way and
 * become a Status in EstimateProjectionFromPointPairs.
 */
#include "geometry/fits/projection.h"

#include <cmath>

#include "geometry/solvers/matrix.h"
#include "geometry/solvers/svd.h"

namespace {

ProjectiveMatrix SolveProjection(LinearSolver solve, std::span<const PointDouble> from,
                                 std::span<const PointDouble> to) {
  DenseMatrix system(2 * int(from.size()), 8);
  DenseVector targets(2 * from.size());
  for (int i = 0; i < int(from.size()); ++i) {
    const auto [u, v] = from[i];
    const auto [x, y] = to[i];
    // x = (m0 u + m1 v + m2) / (m6 u + m7 v + 1), times its denominator, is linear in the eight
    // unknowns: the pair (2, 3), (5, 7) gives the row 2, 3, 1, 0, 0, 0, -10, -15 with target 5.
    std::ranges::copy(std::array<double, 8>{u, v, 1, 0, 0, 0, -x * u, -x * v},
                      system.row(2 * i).begin());
    std::ranges::copy(std::array<double, 8>{0, 0, 0, u, v, 1, -y * u, -y * v},
                      system.row(2 * i + 1).begin());
    targets[2 * i] = x;
    targets[2 * i + 1] = y;
  }
  // The columns hold ones, coordinates and their products; at one scale they lose no digits.
  double scales[8];
  for (int j = 0; j < 8; ++j) {
    // Starting at 1 keeps a column of zeros from being divided by zero.
    scales[j] = 1;
    for (int i = 0; i < system.rows(); ++i) scales[j] = std::max(scales[j], std::abs(system(i, j)));
    for (int i = 0; i < system.rows(); ++i) system(i, j) /= scales[j];
  }
  ProjectiveMatrix matrix;
  solve(system, targets, std::span(matrix).first(8));
  // A column divided by 500 gives an unknown 500 times too large, so the same division restores
  // it.
  for (int j = 0; j < 8; ++j) matrix[j] /= scales[j];
  matrix[8] = 1;
  return matrix;
}

Status CheckInverse3x3(const ProjectiveMatrix& a, const ProjectiveMatrix& b) {
  const DenseMatrix product = MatrixProduct({a.data(), 3, 3}, {b.data(), 3, 3});
  for (int i = 0; i < 3; ++i) {
    for (int j = 0; j < 3; ++j) {
      // Negated so that NaN fails as well.
      if (!(std::abs(product(i, j) - (i == j)) <= 1e-8)) return kCalibrationTooFewPoints;
    }
  }
  return kSuccess;
}

}  // namespace

PerspectiveMapping EstimateProjectionWith(LinearSolver solve, std::span<const PointDouble> first,
                                          std::span<const PointDouble> second) {
  ThrowUnless(first.size() >= 4 && first.size() == second.size(), kCalibrationTooFewPoints);
  const ProjectiveMatrix backward = SolveProjection(solve, second, first);
  ProjectiveMatrix forward = backward;
  ThrowUnless(InvertMatrix3x3({forward.data(), 3, 3}) != 0, kNoSolution);
  ThrowIfError(CheckInverse3x3(forward, backward));
  return {forward, backward};
}

Status EstimateProjectionFromPointPairs(std::span<const PointDouble> first,
                                        std::span<const PointDouble> second,
                                        PerspectiveMapping& mapping) {
  const auto solve = [](ConstMatrixView a, std::span<const double> b, std::span<double> x) {
    ThrowIfError(SolveLinearLeastSquares(a, b, x));
  };
  return StatusOf([&] { mapping = EstimateProjectionWith(solve, first, second); });
}
