/*
 * Grows an upright rectangle point by point, and counts all four edges as part of it.
 */
#pragma once

#include <algorithm>
#include <array>
#include <span>

#include "geometry/points.h"
#include "platform/kernels/numbers.h"

namespace Calibration {

// An upright rectangle with its edges; at first it holds nothing.
struct Box {
  // The limits start reversed, so the first point included sets both corners without a special
  // case.
  PointDouble low = {kTop<double>, kTop<double>}, high = {kBottom<double>, kBottom<double>};

  static Box Around(std::span<const PointDouble> points) {
    Box box;
    for (const PointDouble& point : points) box.Include(point);
    return box;
  }

  PointDouble size() const { return high - low; }
  std::array<PointDouble, 4> corners() const {
    return {low, {high.x, low.y}, {low.x, high.y}, high};
  }
  bool Contains(PointDouble p) const {
    return p.x >= low.x && p.x <= high.x && p.y >= low.y && p.y <= high.y;
  }
  void Include(PointDouble p) {
    // A NaN coordinate loses both comparisons and leaves the box as it was.
    low = {std::min(low.x, p.x), std::min(low.y, p.y)};
    high = {std::max(high.x, p.x), std::max(high.y, p.y)};
  }
};

}  // namespace Calibration
