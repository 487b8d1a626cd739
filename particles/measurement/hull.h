// Convex hulls of particles, and the largest diameter.
#pragma once

#include <vector>

#include "frame/regions/pixel_run.h"
#include "ovra/types.h"

// `start` has the smaller y, or else the larger x.
struct FeretDiameter {
  double length;
  PointDouble start, end;
};

// Between the two farthest of at least one point; of several such pairs, the first.
FeretDiameter FindMaxFeretPair(std::span<const PointDouble> hull);

// Keeps its storage from one particle to the next. Each result is valid until the next call.
class HullFinder {
 public:
  // The pixels whose centres lie in the hull of the particle's, as one run for each row.
  PixelRuns HullParticle(PixelRuns particle);
  // The hull of the pixels' corners, where (x, y) is the upper left one of pixel (x, y): from the
  // top left, counter-clockwise on the screen.
  std::span<const PointDouble> CornerHull(PixelRuns particle);

 private:
  void SpanRows(PixelRuns particle);

  std::vector<PixelRun> rows_;
  std::vector<Point_struct> left_, right_;
  std::vector<PointDouble> corners_;
};
