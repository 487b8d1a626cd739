// Least-squares polynomials and splines through the points of a contour.
#pragma once

#include <span>

#include "frame/typed_array.h"
#include "geometry/solvers/least_squares.h"
#include "ovra/types.h"

// Both fits give a fitted point for each point of the contour, in its order, and the mean squared
// distance between the two. They throw their status, as a rule one of the numeric codes; the
// fitted points then stay as they were and the error is NaN.
namespace CurveFit {

inline constexpr int kMaxPolynomialOrder = 25;

// Fits y as a polynomial of x; the order + 1 coefficients start with the constant, and a failure
// empties them. Beyond the greatest order they are 0: coefficients and error are then valid, but
// the warning kNumericOrderLimited is thrown.
void FitContourPolynomial(std::span<const PointDouble> contour, int order,
                          LeastSquaresAlgorithm algorithm, TypedArray1D<PointDouble>& fittedPoints,
                          TypedArray1D<double>& coefficients, double& meanSquaredError);

// Fits an open B-spline with centripetal parameters; degree >= 1, and more control points than
// that.
void FitContourSpline(std::span<const PointDouble> contour, int degree, int controlPointCount,
                      TypedArray1D<PointDouble>& fittedPoints, double& meanSquaredError);

}  // namespace CurveFit
