// The reflections and rotations on which the decompositions rest.
#pragma once

#include <cmath>
#include <span>

#include "geometry/solvers/matrix.h"

// y -> y + v (v . y) / divisor. It refers to v, which must outlive it.
struct Householder {
  std::span<const double> v;
  double divisor = 0;  // 0: the identity
  double leading = 0;

  void Apply(std::span<double> y) const {
    if (divisor != 0) AddScaled(y, DotProduct(v, y) / divisor, v);
  }
};

// The reflection that maps x to (leading, 0, ..., 0), the sign of `leading` being opposite to that
// of x[0] so that nothing cancels. x is replaced by v.
inline Householder MakeHouseholder(std::span<double> x) {
  double scale = 0;  // keeps the squares from overflowing or vanishing
  for (double value : x) scale += std::abs(value);
  if (scale == 0) return {x};
  for (double& value : x) value /= scale;
  const double squares = DotProduct(x, x);
  const double leading = x[0] >= 0 ? -std::sqrt(squares) : std::sqrt(squares);
  const double divisor = x[0] * leading - squares;
  x[0] -= leading;
  return {x, divisor, scale * leading};
}

// A plane rotation of pairs of numbers or of vectors.
struct GivensRotation {
  double c, s;

  void Apply(double& x, double& y) const {
    const double first = x * c + y * s;
    y = y * c - x * s;
    x = first;
  }
  void Apply(std::span<double> x, std::span<double> y) const {
    const GivensRotation local = *this;  // cannot alias the vectors
    for (size_t i = 0; i < x.size(); ++i) local.Apply(x[i], y[i]);
  }
};
