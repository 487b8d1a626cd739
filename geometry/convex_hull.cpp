/*
 * Builds the hull of a point set as two chains over the sorted points, one going out and one
 * coming back, each extended by ExtendHullChain with the chosen bend.
 */
#include "geometry/convex_hull.h"

#include <algorithm>
#include <utility>

template <Turning kTurning>
std::vector<PointDouble> ConvexHull(std::vector<PointDouble> points, double leastTurn) {
  // A lone point would be popped by both halves and be lost.
  if (points.size() < 2) return points;
  std::ranges::sort(points, {}, [](PointDouble p) { return std::pair(p.x, p.y); });
  std::vector<PointDouble> hull;
  for (int half = 0; half < 2; ++half) {
    // Corners before this one belong to the finished half and are not dropped again.
    const size_t start = hull.size();
    for (const PointDouble p : points) ExtendHullChain<kTurning>(hull, start, p, leastTurn);
    hull.pop_back();  // the other half starts there
    std::ranges::reverse(points);
  }
  return hull;
}

template std::vector<PointDouble> ConvexHull<Turning::kClockwise>(std::vector<PointDouble>, double);
template std::vector<PointDouble> ConvexHull<Turning::kCounterClockwise>(std::vector<PointDouble>,
                                                                         double);
