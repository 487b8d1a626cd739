// Boundaries as lists of pixel corners; corner (x, y) is the upper left one of pixel (x, y).
#pragma once

#include <algorithm>

#include "frame/regions/run_graph.h"
#include "geometry/points.h"
#include "platform/services/runtime/large_lists.h"

// Keeps its storage from one boundary to the next.
class CornerTracer {
 public:
  // Every corner that the walk passes, the first one again at the end. The lower left corner of a
  // run with nothing below it comes twice. Valid until the next call.
  std::span<const Point_struct> Trace(PixelRuns runs, const RunGraph& graph, RunEnd start);

 private:
  LargeVector<Point_struct> corners_;
};

// The length of a closed contour through every fourth to eighth point, which smooths its stairs.
template <class Point>
double ComputeSampledPerimeter(std::span<const Point> points) {
  const size_t step = std::clamp<size_t>(points.size() / 32, 4, 8);
  const auto at = [&](size_t i) { return PointDouble{double(points[i].x), double(points[i].y)}; };
  double length = 0;
  size_t i = step;
  for (; i < points.size(); i += step) length += PointLength(at(i) - at(i - step));
  return length + PointLength(at(0) - at(i - step));
}
