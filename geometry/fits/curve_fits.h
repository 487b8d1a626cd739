// Least-squares polynomials and splines through the points of a contour.
#pragma once

#include <span>

#include "frame/objects/typed_array.h"
#include "geometry/solvers/least_squares.h"
#include "ovra/types.h"

// Both fits give a fitted point for each point of the contour, in its order, and the mean squared
// distance between the two, which is NaN after a failure. The statuses are as a rule numeric codes.
namespace CurveFit {

inline constexpr int kMaxPolynomialOrder = 25;

// Fits y as a polynomial of x; the order + 1 coefficients start with the constant. Beyond the
// greatest order they are 0, and the status is the warning kNumericOrderLimited. A failure empties
// both arrays.
Status PolynomialFitArrays(std::span<const double> x, std::span<const double> y, int order,
                           LeastSquaresAlgorithm algorithm, TypedArray1D<double>& fitted,
                           TypedArray1D<double>& coefficients, double& meanSquaredError);

// Fits an open B-spline with centripetal parameters; degree >= 1, and more control points than
// that. `points` has a row for each point, of any dimension, and is replaced by the fitted points.
// A failure empties both matrices.
Status SplineFitArrays(DenseMatrix& points, int degree, int controlPointCount,
                       DenseMatrix& controlPoints, double& meanSquaredError);

// The same for a contour. These throw their status, also the warning; the fitted points then stay
// as they were.
void FitContourPolynomial(std::span<const PointDouble> contour, int order,
                          LeastSquaresAlgorithm algorithm, TypedArray1D<PointDouble>& fittedPoints,
                          TypedArray1D<double>& coefficients, double& meanSquaredError);
void FitContourSpline(std::span<const PointDouble> contour, int degree, int controlPointCount,
                      TypedArray1D<PointDouble>& fittedPoints, double& meanSquaredError);

}  // namespace CurveFit
