// The moments of a set of pixels up to the third order, and Hu's invariants of them.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>

#include "ovra/types.h"

// Unchanged when a shape is moved, turned or scaled. Mirroring changes the sign of the last, which
// is the opposite of its usual one.
using HuInvariants = std::array<double, 7>;

// Coordinates count from the shape's first pixel, so that its place in the image costs no precision
// and copies of a shape have the same invariants to the last bit.
class ShapeMoments {
 public:
  // The columns [begin, end) of row y; rows come from the top down.
  void AddRun(int begin, int end, int y) {
    if (m00_ == 0) originX_ = begin, bounds_ = {begin, y, end, y};
    bounds_ = {std::min(bounds_.left, begin), bounds_.top, std::max(bounds_.right, end), y + 1};

    const double n = end - begin, centre = begin - originX_ + (n - 1) / 2, dy = y - bounds_.top;
    const double spread = n * (n * n - 1) / 12;  // the sum of (x - centre)^2
    const double x1 = n * centre, x2 = x1 * centre + spread, x3 = (x2 + 2 * spread) * centre;
    m00_ += n, m10_ += x1, m20_ += x2, m30_ += x3;
    m01_ += n * dy, m11_ += x1 * dy, m21_ += x2 * dy;
    m02_ += n * dy * dy, m12_ += x1 * dy * dy;
    m03_ += n * dy * dy * dy;
  }

  int64_t area() const { return int64_t(m00_); }
  // These need at least one pixel.
  const RectBounds& bounds() const { return bounds_; }
  PointDouble Centroid() const {
    return {(m10_ + originX_ * m00_) / m00_, (m01_ + bounds_.top * m00_) / m00_};
  }
  HuInvariants Invariants() const;

 private:
  double m00_ = 0, m10_ = 0, m20_ = 0, m30_ = 0, m01_ = 0;
  double m11_ = 0, m21_ = 0, m02_ = 0, m12_ = 0, m03_ = 0;
  RectBounds bounds_{};
  int32_t originX_ = 0;
};
