#include <algorithm>
#include <cmath>
#include <limits>
#include <vector>

#include "geometry/fits/curve_fits.h"
#include "geometry/solvers/factorisations.h"
#include "geometry/solvers/statistics.h"

namespace CurveFit {
namespace {

double SquaredDistance(PointDouble a, PointDouble b) {
  return (a.x - b.x) * (a.x - b.x) + (a.y - b.y) * (a.y - b.y);
}

// From 0 to 1, in steps that go with the square root of the distance between neighbours.
std::vector<double> ComputeCurveParameters(std::span<const PointDouble> points) {
  std::vector<double> t(points.size());
  double total = 0;
  for (size_t i = 1; i < t.size(); ++i)
    total += t[i] = std::sqrt(std::sqrt(SquaredDistance(points[i], points[i - 1])));
  for (size_t i = 1; i + 1 < t.size(); ++i) t[i] = t[i - 1] + t[i] / total;
  t.back() = 1;
  return t;
}

// Clamped at both ends, with about as many parameters in each span. Needs count <= t.size().
std::vector<double> AveragedKnotVector(std::span<const double> t, int degree, int count) {
  std::vector<double> knots(size_t(count) + degree + 1);
  std::fill(knots.begin() + count, knots.end(), 1.0);
  for (int j = 1; j < count - degree; ++j) {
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
  const auto inner = knots.subspan(degree + 1, knots.size() - 2 * values.size());
  const int first = int(std::ranges::upper_bound(inner, t) - inner.begin()), span = first + degree;
  values[0] = 1;
  for (int j = 1; j <= degree; ++j) {
    double carried = 0;
    for (int r = 0; r < j; ++r) {
      const double left = t - knots[span + 1 - j + r], right = knots[span + 1 + r] - t;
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

// Rows of (x, y), relative to the first point so that a far origin costs no digits.
DenseMatrix SolveControlPoints(std::span<const PointDouble> points, const Collocation& collocation,
                               int count) {
  DenseMatrix normal(count, count), controls(count, 2);
  for (int i = 0; i < collocation.basis.rows(); ++i) {
    const std::span<const double> basis = collocation.basis.row(i);
    const double offset[] = {points[i].x - points[0].x, points[i].y - points[0].y};
    for (int j = 0, control = collocation.first[i]; j < std::ssize(basis); ++j, ++control) {
      AddScaled(normal.row(control).subspan(control, basis.size() - j), basis[j], basis.subspan(j));
      AddScaled(controls.row(control), basis[j], offset);
    }
  }
  CholeskySolve(normal, controls);
  return controls;
}

}  // namespace

void FitContourSpline(std::span<const PointDouble> contour, int degree, int controlPointCount,
                      TypedArray1D<PointDouble>& fittedPoints, double& meanSquaredError) {
  meanSquaredError = std::numeric_limits<double>::quiet_NaN();
  ThrowUnless(contour.size() <= std::numeric_limits<int>::max(), kCountTooLarge);
  ThrowUnless(degree >= 1, kNumericCountBelowOne);
  ThrowUnless(controlPointCount > degree, kNumericTooFewObservations);
  ThrowUnless(contour.size() >= 2, kTooFewPoints);
  const std::vector<double> t = ComputeCurveParameters(contour);
  ThrowUnless(!HasNonFiniteValue(t), kNumericNotFinite);
  ThrowUnless(controlPointCount <= std::ssize(contour), kNumericNotPositiveDefinite);

  const Collocation collocation(t, degree, controlPointCount);
  const DenseMatrix controls = SolveControlPoints(contour, collocation, controlPointCount);
  fittedPoints.Resize(contour.size());
  const std::span<PointDouble> fitted = fittedPoints;
  double sum = 0;
  for (int i = 0; i < std::ssize(contour); ++i) {
    double offset[2] = {};
    for (int j = 0; j <= degree; ++j)
      AddScaled(offset, collocation.basis(i, j), controls.row(collocation.first[i] + j));
    fitted[i] = {contour[0].x + offset[0], contour[0].y + offset[1]};
    sum += SquaredDistance(contour[i], fitted[i]);
  }
  meanSquaredError = sum / double(contour.size());
}

}  // namespace CurveFit
