#include <algorithm>
#include <cmath>
#include <limits>

#include "geometry/fits/curve_fits.h"
#include "geometry/solvers/statistics.h"

namespace CurveFit {
namespace {

// Maps the contour's x to -1 .. 1. The powers of raw pixel coordinates are so nearly parallel that
// a fit in them loses all its digits by about the sixth order.
struct UnitInterval {
  explicit UnitInterval(std::span<const PointDouble> contour) {
    const auto [left, right] = std::ranges::minmax(contour, {}, &PointDouble::x);
    centre = left.x / 2 + right.x / 2;
    radius = right.x > left.x ? right.x / 2 - left.x / 2 : 1;
  }
  double operator()(double x) const { return (x - centre) / radius; }

  // The same polynomial in powers of x, by Horner's rule on the coefficients.
  DenseVector Expand(const DenseVector& unit) const {
    DenseVector result(unit.size());
    for (size_t j = unit.size(); j-- > 0;) {
      for (size_t i = unit.size() - 1; i > 0; --i)
        result[i] = (result[i - 1] - centre * result[i]) / radius;
      result[0] = unit[j] - centre * result[0] / radius;
    }
    return result;
  }

  double centre, radius;
};

int CountDistinctX(std::span<const PointDouble> contour, int limit) {
  DenseVector seen(limit);
  int count = 0;
  for (const PointDouble& point : contour) {
    if (std::count(seen.begin(), seen.begin() + count, point.x) == 0) seen[count++] = point.x;
    if (count == limit) break;
  }
  return count;
}

struct PolynomialFit {
  DenseVector coefficients, fitted;
  double meanSquaredError = 0;
};

PolynomialFit GeneralPolynomialFit(std::span<const PointDouble> contour, int order,
                                   LeastSquaresAlgorithm algorithm) {
  ThrowUnless(order >= 0, kNumericNegativeOrder);
  ThrowUnless(std::ssize(contour) > order, kNumericTooFewObservations);
  ThrowUnless(contour.size() <= std::numeric_limits<int>::max(), kCountTooLarge);
  const int count = int(contour.size());
  int terms = std::min(order, kMaxPolynomialOrder) + 1;
  // More terms than abscissas cannot fit better, and this algorithm would fill them with noise.
  if (algorithm == LeastSquaresAlgorithm::kSVD) terms = CountDistinctX(contour, terms);

  const UnitInterval toUnit(contour);
  DenseMatrix design(count, terms);
  DenseVector y(count), unitCoefficients(terms);
  for (int i = 0; i < count; ++i) {
    ThrowUnless(std::isfinite(contour[i].x), kNumericNotFinite);
    const double t = toUnit(contour[i].x);
    design(i, 0) = 1;
    for (int j = 1; j < terms; ++j) design(i, j) = design(i, j - 1) * t;
    y[i] = contour[i].y;
  }
  PolynomialFit fit{DenseVector(), DenseVector(count)};
  ThrowIfError(WeightedLeastSquaresFit({design, y}, algorithm,
                                       {unitCoefficients, fit.fitted, &fit.meanSquaredError}));
  fit.coefficients = toUnit.Expand(unitCoefficients);
  ThrowUnless(!HasNonFiniteValue(fit.coefficients), kNumericNotFinite);
  return fit;
}

}  // namespace

void FitContourPolynomial(std::span<const PointDouble> contour, int order,
                          LeastSquaresAlgorithm algorithm, TypedArray1D<PointDouble>& fittedPoints,
                          TypedArray1D<double>& coefficients, double& meanSquaredError) {
  coefficients.Reset();
  meanSquaredError = std::numeric_limits<double>::quiet_NaN();
  PolynomialFit fit;
  ThrowIfError(NumericStatusOf([&] { fit = GeneralPolynomialFit(contour, order, algorithm); }));

  coefficients.Resize(size_t(order) + 1);
  std::ranges::copy(fit.coefficients, coefficients.begin());
  meanSquaredError = fit.meanSquaredError;
  ThrowUnless(order <= kMaxPolynomialOrder, kNumericOrderLimited);
  fittedPoints.Resize(contour.size());
  std::ranges::transform(contour, fit.fitted, fittedPoints.begin(),
                         [](PointDouble point, double y) {
                           return PointDouble{point.x, y};
                         });
}

}  // namespace CurveFit
