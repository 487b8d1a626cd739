// The calibration that an image carries. Callers hold the image's lock; failures are thrown.
#pragma once

#include "calibration/data/data.h"

namespace Calibration {

struct ImageCalibration {
  std::shared_ptr<const CalibrationData> data;
  // Where the image's pixel (0, 0) lies in the image that was calibrated.
  std::optional<Point_struct> offset;

  explicit operator bool() const { return data != nullptr; }
  const CalibrationData& operator*() const { return *data; }
  const CalibrationData* operator->() const { return data.get(); }

  Point_struct corner() const { return offset.value_or(Point_struct{0, 0}); }
  PointDouble shift() const { return PixelCentre(corner()); }
  bool IsShifted() const { return corner().x != 0 || corner().y != 0; }
};

// Of the first generation, of the second, and of whichever the image has; empty without one.
// A model that is still collecting views counts.
ImageCalibration GetCalibrationData(const GRImage_struct* image);
ImageCalibration GetModelCalibrationData(const GRImage_struct* image);
ImageCalibration GetAnyCalibrationData(const GRImage_struct* image);

inline ImageCalibration Required(ImageCalibration calibration) {
  ThrowUnless(bool(calibration), kNotCalibrated);
  return calibration;
}

// Replaces the image's calibration of either generation, also one that was marked to go.
void AttachCalibration(GRImage_struct* image, const ImageCalibration& calibration);
// The same for one that was just made or changed; the image forgets the particles it had counted.
void AttachCalibration(GRImage_struct* image, CalibrationData data,
                       std::optional<Point_struct> offset = {});

}  // namespace Calibration
