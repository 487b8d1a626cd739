// Points on known shapes.
#pragma once

#include <numbers>
#include <random>
#include <vector>

#include "geometry/points.h"

// curve(t) for `count` even steps of t in [0, 1), each coordinate off by up to `noise`.
std::vector<PointFloat> PointsAlong(int count, double noise, auto curve) {
  std::mt19937 random(count);
  const auto offset = [&] { return noise * (random() / 2147483648.0 - 1); };
  std::vector<PointFloat> points;
  for (int i = 0; i < count; ++i)
    points.push_back(ToFloat(curve(double(i) / count) + PointDouble{offset(), offset()}));
  return points;
}

inline std::vector<PointFloat> PointsOnSegment(PointDouble start, PointDouble end, int count,
                                               double noise = 0) {
  return PointsAlong(count, noise, [&](double t) { return start + t * (end - start); });
}

// `major` leads from the centre to one end of the major axis; `turns` below 1 give an arc.
inline std::vector<PointFloat> PointsOnEllipse(PointDouble centre, PointDouble major, double ratio,
                                               int count, double noise = 0, double turns = 1) {
  return PointsAlong(count, noise, [&](double t) {
    const double angle = 2 * std::numbers::pi * turns * t;
    return centre + std::cos(angle) * major + ratio * std::sin(angle) * QuarterTurnClockwise(major);
  });
}

// Moves every fifth point away from `from`, by 20 to 50 pixels, and returns the other indices.
inline std::vector<int32_t> MakeOutliers(std::vector<PointFloat>& points, PointDouble from) {
  std::vector<int32_t> others;
  for (int32_t i = 0; i < std::ssize(points); ++i) {
    const PointDouble p = ToDouble(points[i]);
    if (i % 5 == 2)
      points[i] = ToFloat(p + (20 + i * 7 % 31) / PointLength(p - from) * (p - from));
    else
      others.push_back(i);
  }
  return others;
}
