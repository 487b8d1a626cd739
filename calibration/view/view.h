// The calibration of an image as the engines see it.
#pragma once

#include <cstdint>

#include "platform/services/images/images.h"

enum class Towards { kPixels, kRealWorld };
// The other side of a conversion: real-world units, or the pixels of the corrected image.
enum class WorldUnits { kReal, kCorrectedPixels };

// What a view asks of a calibration, of whichever generation.
class CalibrationSource {
 public:
  // Without perspective or distortion.
  virtual bool IsLinear() const = 0;
  // 1 when the real-world y axis runs as the image's does, 0 when it is mirrored.
  virtual uint32_t GetAxisDirection() const = 0;
  // Converts in place and tells whether the calibration holds there. Failures are thrown.
  virtual bool Transform(PointDouble& point, Towards direction, WorldUnits units) const = 0;

 protected:
  ~CalibrationSource() = default;
};

// For an image with a calibration object; null when that is empty.
Status FindCalibrationSource(const GRImage_struct* image, const CalibrationSource** source);

// Owns nothing: it is valid while the image is locked. The empty view is uncalibrated.
class ImageCalibrationView {
 public:
  ImageCalibrationView() = default;
  explicit ImageCalibrationView(const GRImage_struct* image);
  explicit ImageCalibrationView(const CalibrationSource& source) : source_(&source) {}

  bool IsCalibrated() const { return source_ != nullptr; }
  bool IsLinear() const { return source_ && source_->IsLinear(); }
  uint32_t GetAxisDirection() const { return source_ ? source_->GetAxisDirection() : 0; }
  const CalibrationSource* source() const { return source_; }

 private:
  const CalibrationSource* source_ = nullptr;
};

// Converts in place and returns whether the point is valid. An uncalibrated view leaves the point
// alone and returns false.
inline bool TransformPointByCalibration(PointDouble& point, const ImageCalibrationView& view,
                                        Towards direction, WorldUnits units) {
  return view.IsCalibrated() && view.source()->Transform(point, direction, units);
}
