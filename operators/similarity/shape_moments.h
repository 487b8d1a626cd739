// The moments of a shape up to the third order, and Hu's invariants of them.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>

#include "ovra/types.h"

// Unchanged when a shape is moved, turned or scaled. Mirroring changes the sign of the last.
using HuInvariants = std::array<double, 7>;

// Each is the sum or the integral of its product of coordinates over a shape.
struct SpatialMoments {
  double area = 0, x = 0, y = 0, xx = 0, xy = 0, yy = 0, xxx = 0, xxy = 0, xyy = 0, yyy = 0;

  // Those of the shape when it is moved by `offset`.
  SpatialMoments Moved(PointDouble offset) const;
  // About the centre of mass.
  SpatialMoments Central() const;
  // Of central moments: those of the shape when it is scaled to an area of 1.
  SpatialMoments Normalised() const;
  // Of normalised moments.
  HuInvariants Invariants() const;
};

// Sums up pixels. Coordinates count from the shape's first pixel, so that its place in the image
// costs no precision and copies of a shape have the same invariants to the last bit.
class ShapeMoments {
 public:
  // The columns [begin, end) of row y; rows come from the top down.
  void AddRun(int begin, int end, int y) {
    if (sums_.area == 0) {
      originX_ = begin;
      bounds_ = {begin, y, end, y};
    }
    bounds_ = {std::min(bounds_.left, begin), bounds_.top, std::max(bounds_.right, end), y + 1};

    const double n = end - begin, centre = begin - originX_ + (n - 1) / 2, dy = y - bounds_.top;
    const double spread = n * (n * n - 1) / 12;  // the sum of (x - centre)^2
    const double x1 = n * centre, x2 = x1 * centre + spread, x3 = (x2 + 2 * spread) * centre;
    sums_.area += n, sums_.x += x1, sums_.xx += x2, sums_.xxx += x3;
    sums_.y += n * dy, sums_.xy += x1 * dy, sums_.xxy += x2 * dy;
    sums_.yy += n * dy * dy, sums_.xyy += x1 * dy * dy;
    sums_.yyy += n * dy * dy * dy;
  }

  int64_t area() const { return int64_t(sums_.area); }
  // These need at least one pixel.
  const RectBounds& bounds() const { return bounds_; }
  PointDouble Centroid() const {
    return {(sums_.x + originX_ * sums_.area) / sums_.area,
            (sums_.y + bounds_.top * sums_.area) / sums_.area};
  }
  const SpatialMoments& aboutFirstPixel() const { return sums_; }
  HuInvariants Invariants() const { return sums_.Central().Normalised().Invariants(); }

 private:
  SpatialMoments sums_;
  RectBounds bounds_{};
  int32_t originX_ = 0;
};
