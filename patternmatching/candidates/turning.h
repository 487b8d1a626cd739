// Turning points as a match is turned: counter-clockwise on the screen.
#pragma once

#include "geometry/points.h"
#include "platform/services/regions/angles.h"

namespace PatternMatching {

// Tables truncate its results, and so depend on the order of its sums.
class Turn {
 public:
  Turn(double radians, PointDouble pivot)
      : cosine_(std::cos(radians)), sine_(std::sin(radians)), pivot_(pivot) {}

  PointDouble operator()(PointDouble point) const {
    const auto [dx, dy] = point - pivot_;
    return {cosine_ * dx + pivot_.x + sine_ * dy, pivot_.y - dx * sine_ + dy * cosine_};
  }
  PointDouble operator()(Point_struct point) const { return (*this)(PixelCentre(point)); }

 private:
  double cosine_, sine_;
  PointDouble pivot_;
};

inline PointDouble Turned(PointDouble point, double degrees, PointDouble pivot = {}) {
  return Turn(degrees * kDecimalRadiansPerDegree, pivot)(point);
}

}  // namespace PatternMatching
