#include "geometry/convex_hull.h"

#include <algorithm>
#include <utility>

std::vector<PointDouble> ConvexHull(std::vector<PointDouble> points) {
  if (points.size() < 2) return points;
  std::ranges::sort(points, {}, [](PointDouble p) { return std::pair(p.x, p.y); });
  std::vector<PointDouble> hull;
  for (int half = 0; half < 2; ++half) {
    const size_t start = hull.size();
    for (const PointDouble p : points) ExtendHullChain<Turning::kClockwise>(hull, start, p);
    hull.pop_back();  // the other half starts there
    std::ranges::reverse(points);
  }
  return hull;
}
