// The straight line that a profile follows.
#pragma once

#include <span>

struct TrendLine {
  double slope, intercept;

  double operator()(double x) const { return slope * x + intercept; }
};

// By least squares, with one y for each x. Throws kTooFewPoints below two points, and
// kDivisionByZero when all x are one whole number; other equal x can pass, with any line.
TrendLine FitLineToEdgePoints(std::span<const double> x, std::span<const double> y);
// The same for x = 0, 1, 2, ...
TrendLine FitLineToProfile(std::span<const double> y);
