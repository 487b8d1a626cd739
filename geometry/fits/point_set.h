// What the line, circle and ellipse fits share: their working copy of the points, and the score.
#pragma once

#include <algorithm>
#include <cstdint>
#include <numeric>
#include <span>
#include <vector>

#include "geometry/points.h"
#include "geometry/scatter.h"
#include "geometry/solvers/wichmann_hill.h"
#include "platform/services/runtime/status.h"

// Points in double precision, each with its index in the caller's list.
struct PointSet {
  std::vector<PointDouble> points;
  std::vector<int32_t> indices;

  explicit PointSet(std::span<const PointFloat> all) : points(all.size()), indices(all.size()) {
    std::ranges::transform(all, points.begin(), ToDouble);
    std::iota(indices.begin(), indices.end(), 0);
  }

  size_t size() const { return points.size(); }

  // Returns the generator, to go on drawing from.
  RandomPositions Shuffle() {
    RandomPositions random(kFitSeed, size());
    for (size_t i = 0; i < size(); ++i) Swap(i, random.Next());
    return random;
  }
  void Swap(size_t i, size_t j) {
    std::swap(points[i], points[j]);
    std::swap(indices[i], indices[j]);
  }
  void StartAt(size_t first) {
    std::ranges::rotate(points, points.begin() + first);
    std::ranges::rotate(indices, indices.begin() + first);
  }
  void Erase(size_t i) {
    points.erase(points.begin() + i);
    indices.erase(indices.begin() + i);
  }
  void Truncate(size_t count) {
    points.resize(count);
    indices.resize(count);
  }
  // In their order.
  void KeepIf(auto keep) {
    size_t kept = 0;
    for (size_t i = 0; i < size(); ++i) {
      const bool isKept = keep(points[i]);
      points[kept] = points[i];
      indices[kept] = indices[i];
      kept += isKept;
    }
    Truncate(kept);
  }
};

inline bool AreFinitePoints(std::span<const PointFloat> points) {
  return std::ranges::all_of(points, IsFinitePoint);
}

// Moves the centroid of points to the origin and scales them to the square from -1 to 1.
struct UnitFrame {
  PointDouble origin;
  double scale = 0;

  template <class Points>
  explicit UnitFrame(const Points& points) : origin(CentroidOf(points)) {
    for (const auto& p : points)
      scale = std::max({scale, std::abs(p.x - origin.x), std::abs(p.y - origin.y)});
    if (scale == 0) scale = 1;
  }
  PointDouble Into(PointDouble p) const { return (p - origin) / scale; }
};

struct Residuals {
  double sumOfSquares = 0;
  size_t worst = 0;  // the first of equals

  // 1 for a perfect fit, 0 when the points lie `radius` away on average, and less beyond that.
  double Score(size_t count, double radius) const {
    return 1 - sumOfSquares / (double(count) * radius * radius);
  }
};

// `shape` has SquaredDistance(PointDouble).
Residuals ResidualsOf(const auto& shape, const auto& points) {
  Residuals residuals;
  double largest = -1;
  for (size_t i = 0; i < points.size(); ++i) {
    const double squared = shape.SquaredDistance({points[i].x, points[i].y});
    residuals.sumOfSquares += squared;
    if (squared > largest) {
      largest = squared;
      residuals.worst = i;
    }
  }
  return residuals;
}

std::vector<double> SquaredDistances(const auto& shape, std::span<const PointDouble> points) {
  std::vector<double> squares(points.size());
  std::ranges::transform(points, squares.begin(),
                         [&](PointDouble p) { return shape.SquaredDistance(p); });
  return squares;
}

// Beyond this a point stands out among those that a shape is fitted to. Takes and returns squares
// of distances from the shape.
inline double OutlierLimit(std::vector<double> squares) {
  constexpr double kOutlier = 4;  // times as far away as three quarters of the points
  const auto most = squares.begin() + squares.size() * 3 / 4;
  std::ranges::nth_element(squares, most);
  // Points lie closer to a shape that was fitted to them than others do, the fewer the closer.
  const double count = double(squares.size()), fewness = count / std::max(count - 4, 1.0);
  return kOutlier * kOutlier * fewness * *most;
}

// Parts are a pixel or two out of shape. A fit that drops the worst points for a better score then
// loses one end or side after the other. This takes back into `set` all points that do not stand
// out, and returns the shape that fit(points) gives for the set. Without one, the last stays.
auto TakeBackAllButOutliers(auto shape, PointSet& set, const PointSet& all, auto fit) {
  while (set.size() < all.size()) {
    const double limit = OutlierLimit(SquaredDistances(shape, set.points));
    PointSet near = all;
    near.KeepIf([&](PointDouble p) { return shape.SquaredDistance(p) < limit; });
    if (near.size() <= set.size()) break;
    if (StatusOf([&] { shape = fit(near.points); }) != kSuccess) break;
    set = std::move(near);
  }
  return shape;
}

// The error that callers are given.
double FitError(const auto& shape, std::span<const PointFloat> points) {
  return std::sqrt(ResidualsOf(shape, points).sumOfSquares);
}

// How a fit tells an outline from a shape midway between two parts of it, such as a rim and its
// chips: that may have them all within the radius, but lies close to few of them.
struct Closeness {
  static constexpr double kRadius = 1 / 3.0;  // within which a point is close, of the inliers' own
  size_t close, inliers, all;                 // the numbers of points

  // Whether a closer shape may have most of the points.
  bool IsDoubtful() const { return 2 * inliers > all && double(close) < 0.95 * double(inliers); }
  // Hardly any other points may be within the radius: along an outline that is bent there are many.
  bool IsCertain() const { return 2 * close > all && double(close) >= 0.9 * double(inliers); }
};
