#pragma once

#include <cstddef>
#include <type_traits>
#include <vector>

#include "ovra/types.h"

// How a chain of a hull's corners bends on the screen.
enum class Turning { kClockwise = 1, kCounterClockwise = -1 };

// Appends the next of points that come sorted along an axis to the chain that starts at
// hull[start], and drops the corners that it hides: those where the cross product of the two sides
// is not above `leastTurn`. Integer points are exact.
template <Turning kTurning, class Point>
void ExtendHullChain(std::vector<Point>& hull, size_t start, Point point,
                     decltype(point.x) leastTurn = 0) {
  using Product = std::common_type_t<decltype(point.x), int64_t>;
  while (hull.size() >= start + 2) {
    const Point a = hull.end()[-2], b = hull.back();
    const Product cross =
        Product(b.x - a.x) * (point.y - b.y) - Product(b.y - a.y) * (point.x - b.x);
    if (cross * int(kTurning) > leastTurn) break;
    hull.pop_back();
  }
  hull.push_back(point);
}

// The corners of the hull of finite points, from the top one of the leftmost. Points within a side
// are left out.
template <Turning kTurning = Turning::kClockwise>
std::vector<PointDouble> ConvexHull(std::vector<PointDouble> points, double leastTurn = 0);
