// Exact curves with a point about every pixel.
#pragma once

#include "geometricmatching/curves/model_curve.h"
#include "geometry/turns.h"
#include "platform/services/regions/angles.h"

// Builds test curves by walking from vertex to vertex in equal steps of at most one pixel. A side
// adds its end but not its start, which is already there, so a side of length 2.5 adds three
// points and one of length zero adds none. A loop is traced back to its first vertex and then
// drops that repeated point. The list of vertices must not be empty.
inline GeometricMatching::ModelCurve Traced(const std::vector<PointDouble>& vertices) {
  GeometricMatching::ModelCurve curve{{vertices[0]}};
  for (size_t i = 1; i < vertices.size(); ++i) {
    const PointDouble side = vertices[i] - vertices[i - 1];
    const double steps = std::ceil(PointLength(side));
    for (double k = 1; k <= steps; ++k) curve.points.push_back(vertices[i - 1] + k / steps * side);
  }
  return curve;
}

inline GeometricMatching::ModelCurve TracedLoop(std::vector<PointDouble> vertices) {
  vertices.push_back(vertices[0]);
  GeometricMatching::ModelCurve curve = Traced(vertices);
  curve.points.pop_back(), curve.closed = true;
  return curve;
}

// About the origin; closed if it goes all the way round.
inline GeometricMatching::ModelCurve TracedEllipse(double a, double b, double from = 0,
                                                   double to = kTwoPi) {
  GeometricMatching::ModelCurve curve{{}, to - from == kTwoPi};
  const double steps = std::ceil(std::abs(to - from) * (a + b) / 2);
  // An open arc needs one point more than it has steps, to include both ends. On a closed one that
  // last point would repeat the first.
  for (double k = 0; k < steps + !curve.closed; ++k) {
    const double angle = from + k / steps * (to - from);
    curve.points.push_back({a * std::cos(angle), b * std::sin(angle)});
  }
  return curve;
}

// Clockwise about the origin.
inline GeometricMatching::ModelCurve TurnedClockwise(GeometricMatching::ModelCurve curve,
                                                     double radians) {
  for (PointDouble& p : curve.points) p = TurnedClockwise(p, radians);
  return curve;
}
