/*
 * Fits a B-spline curve to a sequence of points by least squares and replaces the points by their
 * places on the curve. The points get parameters from their spacing, the parameters give the
 * knots, and both give a banded system that is solved through its normal equations. Inner failures
 * are thrown; SplineFitArrays turns them into a Status and clears its outputs, and
 * FitContourSpline throws that Status again.
 */
#include <algorithm>
#include <cmath>
#include <limits>
#include <vector>

#include "geometry/fits/curve_fits.h"
#include "geometry/solvers/factorisations.h"
#include "geometry/solvers/statistics.h"

namespace CurveFit {
namespace {

// From 0 to 1, in steps that go with the square root of the distance between neighbours.
std::vector<double> ComputeCurveParameters(ConstMatrixView points) {
  std::vector<double> t(points.rows());
  double total = 0;
  for (int i = 1; i < points.rows(); ++i)
    total += t[i] = std::sqrt(std::sqrt(SquaredDistance(points.row(i), points.row(i - 1))));
  // Up to here t[i] holds the step to point i; now the steps are summed. Distances 1 and 4 give
  // steps 1 and 2, hence t = 0, 1/3, 1. If three or more points all coincide, 0 / 0 leaves NaN for
  // the caller to find.
  for (size_t i = 1; i + 1 < t.size(); ++i) t[i] = t[i - 1] + t[i] / total;
  // Set rather than summed, so that rounding cannot carry it past the last knot.
  t.back() = 1;
  return t;
}

// Clamped at both ends, with about as many parameters in each span. Needs count <= t.size().
std::vector<double> AveragedKnotVector(std::span<const double> t, int degree, int count) {
  std::vector<double> knots(size_t(count) + degree + 1);
  // Makes the last degree + 1 knots 1; the first degree + 1 stay 0.
  std::fill(knots.begin() + count, knots.end(), 1.0);
  for (int j = 1; j < count - degree; ++j) {
    // Ten parameters, degree 3 and count 6 give position 3.33 for j = 1, and the knot is 2/3 t[2]
    // + 1/3 t[3]. As count <= t.size(), the position is at least 1 and t[i - 1] exists.
    const double position = j * double(t.size()) / (count - degree);
    const auto i = size_t(position);
    const double fraction = position - double(i);
    knots[degree + j] = (1 - fraction) * t[i - 1] + fraction * t[i];
  }
  return knots;
}

// The Cox-de Boor recurrence. Fills in the degree + 1 basis functions that are not zero at t, and
// returns the control point of the first.
int EvaluateBSplineBasis(double t, std::span<const double> knots, std::span<double> values) {
  const int degree = int(values.size()) - 1;
  // Searching only the inner knots puts t = 1 into the last span instead of beyond it, and the
  // clamped ends never count as a span.
  const auto inner = knots.subspan(degree + 1, knots.size() - 2 * values.size());
  const int first = int(std::ranges::upper_bound(inner, t) - inner.begin()), span = first + degree;
  values[0] = 1;
  for (int j = 1; j <= degree; ++j) {
    double carried = 0;
    for (int r = 0; r < j; ++r) {
      const double left = t - knots[span + 1 - j + r], right = knots[span + 1 + r] - t;
      // Each value is split between two neighbours, so the sum stays 1. For degree 1, knots 0, 0,
      // 0.5, 1, 1 and t = 0.125 the values are 0.75 and 0.25.
      const double share = values[r] / (right + left);
      values[r] = carried + right * share;
      carried = left * share;
    }
    values[j] = carried;
  }
  return first;
}

// The collocation matrix by its band: point i rests on the control points from first[i] on.
struct Collocation {
  Collocation(std::span<const double> t, int degree, int count)
      : basis(int(t.size()), degree + 1), first(t.size()) {
    const std::vector<double> knots = AveragedKnotVector(t, degree, count);
    for (int i = 0; i < basis.rows(); ++i)
      first[i] = EvaluateBSplineBasis(t[i], knots, basis.row(i));
  }

  DenseMatrix basis;
  std::vector<int> first;
};

// `controls` first collects the right side, the transposed collocation matrix times the points,
// and the solver replaces it by the solution.
DenseMatrix SolveControlPoints(ConstMatrixView points, const Collocation& collocation, int count) {
  DenseMatrix normal(count, count), controls(count, points.columns());
  for (int i = 0; i < points.rows(); ++i) {
    const std::span<const double> basis = collocation.basis.row(i);
    for (int j = 0, control = collocation.first[i]; j < std::ssize(basis); ++j, ++control) {
      // Fills only the diagonal and what lies right of it, as the matrix is symmetric.
      AddScaled(normal.row(control).subspan(control, basis.size() - j), basis[j], basis.subspan(j));
      AddScaled(controls.row(control), basis[j], points.row(i));
    }
  }
  CholeskySolve(normal, controls);
  return controls;
}

// Replaces the points by those of the curve, and returns their mean squared distance.
double MoveOntoCurve(MatrixView points, const Collocation& collocation, ConstMatrixView controls) {
  DenseVector fitted(points.columns());
  double sum = 0;
  for (int i = 0; i < points.rows(); ++i) {
    std::ranges::fill(fitted, 0.0);
    for (int j = 0; j < collocation.basis.columns(); ++j)
      AddScaled(fitted, collocation.basis(i, j), controls.row(collocation.first[i] + j));
    // Measured before the point is overwritten.
    sum += SquaredDistance(points.row(i), fitted);
    std::ranges::copy(fitted, points.row(i).begin());
  }
  return sum / points.rows();
}

void Translate(MatrixView points, double factor, std::span<const double> offset) {
  for (int i = 0; i < points.rows(); ++i) AddScaled(points.row(i), factor, offset);
}

// Returns the control points.
DenseMatrix BSplineLeastSquaresFit(MatrixView points, int degree, int count,
                                   double& meanSquaredError) {
  ThrowUnless(degree >= 1, kNumericCountBelowOne);
  ThrowUnless(count > degree, kNumericTooFewObservations);
  ThrowUnless(points.rows() >= 2, kTooFewPoints);
  const std::vector<double> t = ComputeCurveParameters(points);
  // Catches coinciding points as well as coordinates that are not finite.
  ThrowUnless(!HasNonFiniteValue(t), kNumericNotFinite);
  // More control points than points would make the normal matrix singular, and AveragedKnotVector
  // would read before the first parameter.
  ThrowUnless(count <= points.rows(), kNumericNotPositiveDefinite);
  const Collocation collocation(t, degree, count);

  // Must be a copy, since the translation turns row 0 into zeros. The basis functions sum to 1, so
  // moving the points moves the control points equally.
  const DenseVector origin(points.row(0));  // so that a far origin costs no digits
  Translate(points, -1, origin);
  DenseMatrix controls = SolveControlPoints(points, collocation, count);
  meanSquaredError = MoveOntoCurve(points, collocation, controls);
  ThrowUnless(std::isfinite(meanSquaredError), kNumericNotFinite);
  Translate(points, 1, origin);
  Translate(controls, 1, origin);
  return controls;
}

}  // namespace

Status SplineFitArrays(DenseMatrix& points, int degree, int controlPointCount,
                       DenseMatrix& controlPoints, double& meanSquaredError) {
  const Status status = StatusOf([&] {
    controlPoints = BSplineLeastSquaresFit(points, degree, controlPointCount, meanSquaredError);
  });
  if (status != kSuccess) {
    // The points may already be translated or overwritten when a step fails, so they are emptied
    // too.
    points = controlPoints = DenseMatrix();
    meanSquaredError = std::numeric_limits<double>::quiet_NaN();
  }
  return status;
}

void FitContourSpline(std::span<const PointDouble> contour, int degree, int controlPointCount,
                      TypedArray1D<PointDouble>& fittedPoints, double& meanSquaredError) {
  // The matrix counts its rows in int.
  ThrowUnless(contour.size() <= std::numeric_limits<int>::max(), kCountTooLarge);
  DenseMatrix points(int(contour.size()), 2), controlPoints;
  for (int i = 0; i < points.rows(); ++i) {
    points(i, 0) = contour[i].x;
    points(i, 1) = contour[i].y;
  }
  ThrowIfError(SplineFitArrays(points, degree, controlPointCount, controlPoints, meanSquaredError));
  // Reached only after success, so a failure leaves fittedPoints as it was.
  fittedPoints.Resize(contour.size());
  for (int i = 0; i < points.rows(); ++i) fittedPoints[i] = {points(i, 0), points(i, 1)};
}

}  // namespace CurveFit
