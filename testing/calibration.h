#pragma once

#include "calibration/view/view.h"

// A calibration whose corrected image is the image moved by `shift`. It holds to the left of
// `validBelowX` in the corrected image.
struct ShiftedCalibration final : CalibrationSource {
  explicit ShiftedCalibration(PointDouble by) : shift(by) {}

  bool IsLinear() const override { return linear; }
  uint32_t GetAxisDirection() const override { return 1; }
  bool Transform(PointDouble& point, Towards direction, WorldUnits) const override {
    const bool toPixels = direction == Towards::kPixels;
    const double sign = toPixels ? -1 : 1, correctedX = toPixels ? point.x : point.x + shift.x;
    point = {point.x + sign * shift.x, point.y + sign * shift.y};
    return correctedX < validBelowX;
  }

  PointDouble shift;
  double validBelowX = 1e30;
  bool linear = false;
};
