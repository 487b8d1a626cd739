// How many points of a part meet an edge of the image in each of its turns about a known middle.
#pragma once

#include "geometricmatching/scoring/match.h"
#include "geometricmatching/scoring/position_index.h"
#include "platform/function_ref.h"

namespace GeometricMatching {

// The edge points by which a part is turned about a middle.
struct PointsAboutMiddle {
  PointDouble middle{};            // from the template's reference point
  std::vector<PolarPoint> points;  // from the middle

  // About the middle of the smallest circle round them, or of a ring on which many lie if they look
  // more alike in the turns about that. `edge` counts from the reference point.
  static PointsAboutMiddle Of(std::span<const PolarPoint> edge);
};

// Turns the match to that angle, in radians, so that the template's `middle` lies at `seen`.
void TurnTo(double clockwise, PointDouble middle, PointDouble seen, GeometricMatch& match);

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
