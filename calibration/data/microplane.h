// A mapping without a formula: each learnt point has a small plane that maps what is nearest to it.
#pragma once

#include <array>
#include <vector>

#include "calibration/data/box.h"
#include "calibration/data/point_index.h"

namespace Calibration {

// (x, y) goes to (a x + b y + c, d x + e y + f).
using LocalPlane = std::array<double, 6>;

// Lists for each cell of a rectangle the points that can be the nearest there.
struct NearestPointGrid {
  PointDouble offset = {}, inverseCellSize = {};
  int32_t columns = 0, rows = 0;
  std::vector<std::vector<uint32_t>> cells;  // column after column; none is empty
};

// One direction of the mapping. It has at least one point, and a plane for each.
struct LocalPlaneSet {
  std::vector<PointDouble> points;
  std::vector<LocalPlane> planes;
  NearestPointGrid grid;
  PointIndex index;  // for positions beyond the grid

  // Once the points are there. `area` is where most positions will lie.
  void BuildSearch(const Box& area);
  // Any point for a position that is not finite.
  uint32_t FindNearestPoint(PointDouble position) const;
  PointDouble MapByNearestPlane(PointDouble position) const;
};

// How well a forward plane fits; x and y are those of its results.
struct LocalPlaneFit {
  PointDouble variance;
  std::array<double, 9> normalInverse;
  PointDouble goodness;  // about the share of the scatter that the plane explains
  double t;              // PredictionFactor
  uint32_t rows;         // that were fitted
};

struct MicroplaneMapping {
  LocalPlaneSet forward, inverse;   // from pixels to the plane, and back
  std::vector<LocalPlaneFit> fits;  // a file keeps them only for a model

  // Undoes the forward plane at the place that the inverse set gives.
  PointDouble InvertByNearestPlane(PointDouble onPlane) const;
};

}  // namespace Calibration
