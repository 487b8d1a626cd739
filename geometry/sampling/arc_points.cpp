/*
 * Builds an arc by finding the points of a rasterised circle nearest to the two angles and copying
 * the stretch between them, in either direction. The stretch is counted in indices, which wrap
 * where the outline's list ends.
 */
#include "geometry/sampling/arc_points.h"

#include <cmath>

#include "platform/services/images/pixel_types.h"
#include "platform/services/regions/raster.h"

template <class Point>
std::vector<Point> BuildArcPoints(Point_struct centre, int radius, double startAngle,
                                  double endAngle, bool forward, int extension) {
  // The 64-bit side keeps the sum from overflowing before it is limited to int.
  const auto edge = [&](int middle, int64_t side) { return Saturate<int>(middle + side * radius); };
  const auto outline = [&](auto rasterise) {
    return rasterise(edge(centre.x, -1), edge(centre.y, -1), edge(centre.x, 1), edge(centre.y, 1));
  };
  const std::vector<PointFloat> circle = outline(GetOvalCoordinatesFloat);
  if (circle.empty()) return {};

  const auto nearest = [&](double angle) {
    const auto x = float(centre.x + radius * std::cos(angle));
    const auto y = float(centre.y - radius * std::sin(angle));
    const auto distance = [&](PointFloat p) { return std::abs(p.x - x) + std::abs(p.y - y); };
    return std::ranges::min_element(circle, {}, distance) - circle.begin();
  };
  const int64_t size = std::ssize(circle), start = nearest(startAngle), end = nearest(endAngle);
  // Both ends count: from 90 to 10 among 100 points is (10 - 90 + 100) % 100 + 1 = 21.
  const int64_t length = start == end ? size : (end - start + size) % size + 1;

  const auto arcOf = [&](const std::vector<Point>& points) {
    std::vector<Point> arc;
    for (int64_t k = -int64_t{extension}; k < length + extension; ++k)
      arc.push_back(points[PositiveRemainder(forward ? start + k : end - k, size)]);
    return arc;
  };
  if constexpr (std::is_same_v<Point, PointFloat>) {
    return arcOf(circle);
  } else {
    // The indices come from the float outline, so both rasterisers must list as many points in the
    // same order.
    return arcOf(outline(GetOvalCoordinates));
  }
}

template std::vector<PointFloat> BuildArcPoints(Point_struct, int, double, double, bool, int);
template std::vector<Point_struct> BuildArcPoints(Point_struct, int, double, double, bool, int);
