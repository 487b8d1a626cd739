#pragma once

#include <span>

#include "ovra/types.h"
#include "platform/kernels/kernel.h"

namespace Calibration {

// Replaces each point by rule(point), as vector code. The rule captures by value.
template <class Rule>
KERNEL __attribute__((flatten)) void MapPoints(std::span<PointDouble> points, Rule rule) {
  for (PointDouble& point : points) {
    const PointDouble mapped = rule({point.x, point.y});
    point.x = mapped.x;
    point.y = mapped.y;
  }
}

// The same with rule(index).
template <class Rule>
KERNEL __attribute__((flatten)) void MakePoints(std::span<PointDouble> points, Rule rule) {
  for (int i = 0; i < int(points.size()); ++i) {
    const PointDouble made = rule(i);
    points[i].x = made.x;
    points[i].y = made.y;
  }
}

}  // namespace Calibration
