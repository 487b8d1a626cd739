/*
 * Fits y as a polynomial in x by least squares, for separate arrays or the points of a contour.
 * The abscissas are mapped to -1 .. 1, the powers of the mapped values form the design matrix, and
 * the solved coefficients are expanded back into powers of x. PolynomialFitArrays checks the input
 * and turns failures into a status with emptied results; FitContourPolynomial builds on it and
 * throws instead.
 */
#include <algorithm>
#include <limits>

#include "geometry/fits/curve_fits.h"
#include "geometry/solvers/numeric_status.h"
#include "geometry/solvers/statistics.h"

namespace CurveFit {
namespace {

// Maps the abscissas to -1 .. 1. The powers of raw pixel coordinates are so nearly parallel that
// a fit in them loses all its digits by about the sixth order.
struct UnitInterval {
  // Needs at least one value, which the caller's checks ensure: the size exceeds an order that is
  // not negative.
  explicit UnitInterval(std::span<const double> x) {
    const auto [left, right] = std::ranges::minmax(x);
    // Halving before adding keeps huge values of the same sign from overflowing. Equal abscissas
    // get radius 1, which avoids a division by zero and maps them all to 0.
    centre = left / 2 + right / 2;
    radius = right > left ? right / 2 - left / 2 : 1;
  }
  double operator()(double x) const { return (x - centre) / radius; }

  // The same polynomial in powers of x, by Horner's rule on the coefficients.
  DenseVector Expand(const DenseVector& unit) const {
    DenseVector result(unit.size());
    // Each round multiplies the result by (x - centre) / radius and adds the next coefficient.
    // Going down in i reads result[i - 1] before it changes. With centre 200 and radius 100, {1,
    // 2} becomes {-3, 0.02}: at x = 300 both give 3.
    for (size_t j = unit.size(); j-- > 0;) {
      for (size_t i = unit.size() - 1; i > 0; --i)
        result[i] = (result[i - 1] - centre * result[i]) / radius;
      result[0] = unit[j] - centre * result[0] / radius;
    }
    return result;
  }

  double centre, radius;
};

// Stops at `limit`, which must be at least 1 because the first value is stored before the count is
// compared.
int CountDistinct(std::span<const double> values, int limit) {
  DenseVector seen(limit);
  int count = 0;
  for (double value : values) {
    if (std::count(seen.begin(), seen.begin() + count, value) == 0) seen[count++] = value;
    if (count == limit) break;
  }
  return count;
}

struct PolynomialFit {
  DenseVector coefficients, fitted;  // coefficients left out at the end are 0
  double meanSquaredError = 0;
};

PolynomialFit GeneralPolynomialFit(std::span<const double> x, std::span<const double> y, int order,
                                   LeastSquaresAlgorithm algorithm) {
  ThrowUnless(!HasNonFiniteValue(x), kNumericNotFinite);
  const int count = int(x.size());
  int terms = std::min(order, kMaxPolynomialOrder) + 1;
  // More terms than abscissas cannot fit better, and this algorithm would fill them with noise.
  if (algorithm == LeastSquaresAlgorithm::kSVD) terms = CountDistinct(x, terms);

  const UnitInterval toUnit(x);
  DenseMatrix design(count, terms);
  for (int i = 0; i < count; ++i) {
    const double t = toUnit(x[i]);
    design(i, 0) = 1;
    for (int j = 1; j < terms; ++j) design(i, j) = design(i, j - 1) * t;
  }
  DenseVector unitCoefficients(terms);
  PolynomialFit fit{DenseVector(), DenseVector(count)};
  ThrowIfError(WeightedLeastSquaresFit({design, y}, algorithm,
                                       {unitCoefficients, fit.fitted, &fit.meanSquaredError}));
  // The fitted values and the error come from the mapped fit, so rounding in the expansion does
  // not touch them.
  fit.coefficients = toUnit.Expand(unitCoefficients);
  // Dividing by a tiny radius once per order can overflow: 1e-100 to the fourth power already
  // does.
  ThrowUnless(!HasNonFiniteValue(fit.coefficients), kNumericNotFinite);
  return fit;
}

}  // namespace

Status PolynomialFitArrays(std::span<const double> x, std::span<const double> y, int order,
                           LeastSquaresAlgorithm algorithm, TypedArray1D<double>& fitted,
                           TypedArray1D<double>& coefficients, double& meanSquaredError) {
  const Status status = NumericStatusOf([&] {
    ThrowUnless(x.size() == y.size(), kNumericLengthsDiffer);
    // Has to precede the next check, which an order of -1 would pass even without points.
    ThrowUnless(order >= 0, kNumericNegativeOrder);
    ThrowUnless(std::ssize(x) > order, kNumericTooFewObservations);
    ThrowUnless(x.size() <= std::numeric_limits<int>::max(), kCountTooLarge);
    const PolynomialFit fit = GeneralPolynomialFit(x, y, order, algorithm);
    fitted.Assign(fit.fitted);
    coefficients.Resize(size_t(order) + 1);
    // Fills up with zeros where fewer terms were fitted, because the order was limited or kSVD met
    // repeated abscissas: x = {5, 5, 7} with order 2 gives two terms and one zero.
    std::fill(std::ranges::copy(fit.coefficients, coefficients.begin()).out, coefficients.end(),
              0.0);
    meanSquaredError = fit.meanSquaredError;
    return order <= kMaxPolynomialOrder ? kSuccess : kNumericOrderLimited;
  });
  // Statuses above kSuccess keep their results; failures leave nothing from an earlier call
  // behind.
  if (status < kSuccess) {
    fitted.Reset();
    coefficients.Reset();
    meanSquaredError = std::numeric_limits<double>::quiet_NaN();
  }
  return status;
}

// Deviations count along y only, and fittedPoints[i] keeps the x of contour[i]. A failure throws
// before `fittedPoints` is touched, but with `coefficients` already emptied and the error set to
// NaN.
void FitContourPolynomial(std::span<const PointDouble> contour, int order,
                          LeastSquaresAlgorithm algorithm, TypedArray1D<PointDouble>& fittedPoints,
                          TypedArray1D<double>& coefficients, double& meanSquaredError) {
  DenseVector x(contour.size()), y(contour.size());
  std::ranges::transform(contour, x.begin(), &PointDouble::x);
  std::ranges::transform(contour, y.begin(), &PointDouble::y);
  TypedArray1D<double> fitted;
  ThrowIfError(PolynomialFitArrays(x, y, order, algorithm, fitted, coefficients, meanSquaredError));
  fittedPoints.Resize(contour.size());
  for (size_t i = 0; i < contour.size(); ++i) fittedPoints[i] = {x[i], fitted[i]};
}

}  // namespace CurveFit
