// The squared gradient magnitudes of an image, worked out only around where they are read.
#pragma once

#include "geometricmatching/curves/compass.h"
#include "geometricmatching/curves/edge_points.h"

namespace GeometricMatching {

// The first three are those of CurveFilterSize_enum.
enum class GradientFilter { kFine, kNormal, kContour, kBand };

class GradientField {
 public:
  static constexpr int kWindowSide = 16;
  static constexpr int kSmallestSide = kWindowSide + 4;  // with what the filter reads
  static constexpr int kWindowStep = kSmallestSide;
  static constexpr int kReach = 2;  // of Around

  // `border` further pixels exist on each side, and make both sides at least kSmallestSide long.
  GradientField(GreyPlane pixels, int border, GradientFilter filter);

  GradientFilter filter() const { return filter_; }

  // The filter must fit there: it reads 2 pixels to each side, kFine 1.
  int32_t At(Point_struct at) const;
  // Sets flags[i] to 1 where that of the i-th pixel from `first` on reaches the threshold.
  void FlagStrong(Point_struct first, int count, int32_t threshold, uint8_t* flags) const;

  // The magnitude of a pixel in a window that holds those up to kReach away too, at Offset();
  // the filter must fit on them all. Valid until the next call. A new window is laid ahead.
  const int32_t* Around(Point_struct at, Heading heading) {
    constexpr unsigned kInner = kWindowSide - 2 * kReach;
    if ((unsigned(at.x - corner_.x - kReach) >= kInner) |
        (unsigned(at.y - corner_.y - kReach) >= kInner)) [[unlikely]] {
      MoveWindow(at, heading);
    }
    return window_ + Offset({at.x - corner_.x, at.y - corner_.y});
  }
  static constexpr int Offset(Point_struct step) { return step.y * kWindowStep + step.x; }

 private:
  void MoveWindow(Point_struct at, Heading heading);

  GreyPlane pixels_;
  GradientFilter filter_;
  int margin_;  // pixels outside the image at which the filter still fits; may be negative
  Point_struct corner_{-2 * kWindowSide, -2 * kWindowSide};
  alignas(64) int32_t window_[kWindowSide * kWindowStep];
};

}  // namespace GeometricMatching
