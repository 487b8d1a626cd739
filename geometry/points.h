// Points as vectors. Arithmetic is in double precision.
#pragma once

#include <cmath>

#include "ovra/types.h"

constexpr PointDouble ToDouble(PointFloat p) { return {p.x, p.y}; }
// Pixels have their centres at whole numbers, so this serves for sizes and distances too.
constexpr PointDouble PixelCentre(Point_struct p) { return {double(p.x), double(p.y)}; }
constexpr PointFloat ToFloat(PointDouble p) { return {float(p.x), float(p.y)}; }

constexpr PointDouble operator+(PointDouble a, PointDouble b) { return {a.x + b.x, a.y + b.y}; }
constexpr PointDouble operator-(PointDouble a, PointDouble b) { return {a.x - b.x, a.y - b.y}; }
constexpr PointDouble operator*(double factor, PointDouble p) {
  return {factor * p.x, factor * p.y};
}
constexpr PointDouble operator/(PointDouble p, double divisor) {
  return {p.x / divisor, p.y / divisor};
}
constexpr bool operator==(PointFloat a, PointFloat b) { return a.x == b.x && a.y == b.y; }
constexpr bool operator==(PointDouble a, PointDouble b) { return a.x == b.x && a.y == b.y; }

constexpr double Dot(PointDouble a, PointDouble b) { return a.x * b.x + a.y * b.y; }
constexpr double Cross(PointDouble a, PointDouble b) { return a.x * b.y - a.y * b.x; }
constexpr double SquaredLength(PointDouble p) { return Dot(p, p); }
inline double PointLength(PointDouble p) { return std::sqrt(SquaredLength(p)); }

// From the x axis towards the y axis: clockwise on the screen.
constexpr PointDouble QuarterTurnClockwise(PointDouble p) { return {-p.y, p.x}; }

// Of floats or doubles; positive for corners that run clockwise on the screen, 0 below three.
double SignedPolygonArea(const auto& corners) {
  const auto at = [&](size_t i) { return PointDouble{corners[i].x, corners[i].y}; };
  double twice = 0;
  for (size_t i = 2; i < corners.size(); ++i) twice += Cross(at(i - 1) - at(0), at(i) - at(0));
  return twice / 2;
}

// Of floats or doubles; an object, which algorithms take as it is.
inline constexpr auto IsFinitePoint = [](auto point) {
  return std::isfinite(point.x) && std::isfinite(point.y);
};
