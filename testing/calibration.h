// Calibrations with known truth, for engines that take an ImageCalibrationView.
#pragma once

#include "calibration/view/view.h"
#include "geometry/points.h"
#include "platform/services/regions/roi_shapes.h"

// Where a pixel lies on a drawing, whose y axis runs up and whose x axis runs across the image at
// that angle, in degrees counter-clockwise.
inline PointDouble OnTurnedDrawing(PointDouble pixel, double angle) {
  const PointDouble axis = ScreenDirection(angle);
  return {Dot(axis, pixel), -Cross(axis, pixel)};
}

// Unless a test changes `facts_`, a perspective calibration whose real-world units are the pixels
// of the corrected image.
struct StandInCalibration : CalibrationSource {
  StandInCalibration() { facts_.kind = CalibrationKind::kPerspective; }

  // In place; returns whether the calibration holds there.
  virtual bool Transform(PointDouble& point, Towards direction) const = 0;

  bool Convert(std::span<PointDouble> points, Towards direction, int32_t* valid) const final {
    bool all = true;
    for (PointDouble& point : points) {
      const bool holds = Transform(point, direction);
      if (valid) *valid++ = holds;
      all &= holds;
    }
    return all;
  }
  bool IsInRegion(PointDouble pixel) const override {
    return Transform(pixel, Towards::kRealWorld);
  }
  PointDouble FirstLearntPixel() const override { return {0, 0}; }

  void SetLinear(bool linear) {
    facts_.kind = linear ? CalibrationKind::kSimple : CalibrationKind::kPerspective;
  }
  using CalibrationSource::facts_;
};

// A calibration whose corrected image is the image moved by `shift`. It holds to the left of
// `validBelowX` in the corrected image.
struct ShiftedCalibration final : StandInCalibration {
  explicit ShiftedCalibration(PointDouble by) : shift(by) {}

  bool Transform(PointDouble& point, Towards direction) const override {
    const bool toPixels = direction == Towards::kPixels;
    const double sign = toPixels ? -1 : 1, correctedX = toPixels ? point.x : point.x + shift.x;
    point = {point.x + sign * shift.x, point.y + sign * shift.y};
    return correctedX < validBelowX;
  }

  PointDouble shift;
  double validBelowX = 1e30;
};
