// Finds the points of a list that are nearest to a position.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "ovra/types.h"

namespace Calibration {

struct Neighbour {
  double squaredDistance;
  uint32_t index;

  // Of equally distant points the earlier one is the nearer.
  friend auto operator<=>(const Neighbour&, const Neighbour&) = default;
};

// A k-d tree. Points and positions are finite.
class PointIndex {
 public:
  explicit PointIndex(std::span<const PointDouble> points = {});

  // Nearest first; fewer than `count` when there are no more.
  std::vector<Neighbour> Nearest(PointDouble position, size_t count) const;
  // The same around one of the points, without that one. Where several coincide, the first of them
  // is left out.
  std::vector<Neighbour> Around(PointDouble point, size_t count) const;
  // There must be a point.
  Neighbour Nearest(PointDouble position) const;

 private:
  struct Node {
    PointDouble point;
    uint32_t index;
    bool splitsX;
  };
  static void Build(std::span<Node> nodes);
  static void Search(std::span<const Node> nodes, PointDouble position, std::span<Neighbour> best);

  std::vector<Node> nodes_;  // the middle of each range splits it
};

}  // namespace Calibration
