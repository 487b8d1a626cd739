// How many points of a part meet an edge of the image in each of its turns about a known middle.
#pragma once

#include "geometricmatching/scoring/match.h"
#include "geometricmatching/scoring/position_index.h"
#include "platform/function_ref.h"

namespace GeometricMatching {

// Of the smallest circle round the points.
PointDouble MiddleOfCircleRound(std::span<const PointDouble> points);

class TurnCounts {
 public:
  struct Turn {
    double clockwise = 0;  // radians
    uint32_t count = 0;
  };

  // The points count from the middle, which lies at `seen`.
  TurnCounts(const EdgePointIndex& edges, PointDouble seen, std::span<const PolarPoint> points,
             double scale);

  // The middle of the first stretch of admitted turns that count most.
  Turn Best(FunctionRef<bool(double clockwise)> admits) const;

 private:
  std::vector<uint32_t> counts_;
};

}  // namespace GeometricMatching
