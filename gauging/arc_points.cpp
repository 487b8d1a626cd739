/*
 * Cuts an arc out of the closed outline of a circle: both angles, in radians, pick their nearest
 * outline points, and the stretch between them is copied with wrapping indices.
 */
#include "gauging/arc_points.h"

#include <cmath>

#include "platform/services/pixel_types.h"
#include "platform/services/raster.h"

std::vector<PointFloat> BuildArcPoints(Point_struct centre, int radius, double startAngle,
                                       double endAngle, bool forward, int extension) {
  const auto edge = [&](int middle, int64_t side) { return Saturate<int>(middle + side * radius); };
  const std::vector<PointFloat> circle = GetOvalCoordinatesFloat(
      edge(centre.x, -1), edge(centre.y, -1), edge(centre.x, 1), edge(centre.y, 1));
  // Without points there is no nearest one, and the remainders below would divide by zero.
  if (circle.empty()) return {};

  const auto nearest = [&](double angle) {
    const auto x = float(centre.x + radius * std::cos(angle));
    const auto y = float(centre.y - radius * std::sin(angle));
    const auto distance = [&](PointFloat p) { return std::abs(p.x - x) + std::abs(p.y - y); };
    return std::ranges::min_element(circle, {}, distance) - circle.begin();
  };
  const int64_t size = std::ssize(circle), start = nearest(startAngle), end = nearest(endAngle);
  // With 100 points, start 90 and end 10 give 21; equal ends mean the full circle.
  const int64_t length = start == end ? size : (end - start + size) % size + 1;

  std::vector<PointFloat> arc;
  for (int64_t k = -int64_t{extension}; k < length + extension; ++k)
    arc.push_back(circle[((forward ? start + k : end - k) % size + size) % size]);
  return arc;
}
