// The calibration of an image as the engines see it.
//
// Pixel centres lie at whole coordinates. The corrected image is the picture without perspective
// and distortion; its pixels are a square lattice in the real world.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "platform/services/images/images.h"

enum class Towards { kPixels, kRealWorld };
// The other side of a conversion: real-world units, or the pixels of the corrected image.
enum class WorldUnits { kReal, kCorrectedPixels };

enum class CalibrationKind : int32_t { kPerspective, kMicroplane, kSimple, kCorrected, kNone };

// The real-world coordinate system; ovra/calibration.h tells how the angle counts.
struct AxisInfo {
  PointDouble origin = {-1, -1};  // in pixels
  double angle = 0;               // of the x axis, in degrees
  uint32_t direction = 1;         // 1: y runs as in the image or on the target; 0: it is mirrored
};

// How those axes run on the image. AxisInfo does not tell: it may count from the target.
struct AxisRun {
  double turn = 0;        // of the x axis, in degrees, counter-clockwise on the screen
  bool mirrored = false;  // the y axis runs up when the x axis runs to the right
};

// Where the pixels of the corrected image lie in the real world.
struct CorrectionMapping {
  PointDouble origin = {0, 0}, scale = {1, 1};
};

constexpr PointDouble ScalePointByMapping(const CorrectionMapping& mapping, PointDouble corrected) {
  return {corrected.x * mapping.scale.x + mapping.origin.x,
          corrected.y * mapping.scale.y + mapping.origin.y};
}
constexpr PointDouble UnscalePointByMapping(const CorrectionMapping& mapping, PointDouble real) {
  return {(real.x - mapping.origin.x) / mapping.scale.x,
          (real.y - mapping.origin.y) / mapping.scale.y};
}

// What a view asks of a calibration. Pixels are those of the image that it was made for.
class CalibrationSource {
 public:
  struct Facts {
    CalibrationKind kind = CalibrationKind::kNone;
    bool hasLens = false;
    AxisRun axes = {};
    CorrectionMapping mapping;
    int32_t correctedWidth = 0, correctedHeight = 0;
  };

  const Facts& facts() const { return facts_; }
  // In place. `valid` is null, or gets 0 or 1 for each point. Returns whether all are valid.
  virtual bool Convert(std::span<PointDouble> points, Towards direction, int32_t* valid) const = 0;
  virtual bool IsInRegion(PointDouble pixel) const = 0;
  virtual PointDouble FirstLearntPixel() const = 0;

 protected:
  ~CalibrationSource() = default;
  Facts facts_;
};

// Cheap to make and to copy, and any thread may use it. It keeps the calibration that the image
// had when it was made. The empty view is uncalibrated and answers with zeros. Failures are thrown.
class ImageCalibrationView {
 public:
  ImageCalibrationView() = default;
  explicit ImageCalibrationView(const GRImage_struct* image);
  // `offset` is where the image's pixel (0, 0) lies in the image that was calibrated.
  ImageCalibrationView(std::shared_ptr<const CalibrationSource> source, Point_struct offset);
  // Borrows the source.
  explicit ImageCalibrationView(const CalibrationSource& source)
      : ImageCalibrationView({std::shared_ptr<void>(), &source}, {}) {}

  CalibrationKind GetKind() const { return facts().kind; }
  bool IsCalibrated() const { return GetKind() != CalibrationKind::kNone; }
  // A plain perspective is neither linear nor non-linear; a simple model with a lens is non-linear.
  bool IsLinear() const {
    return GetKind() == CalibrationKind::kCorrected ||
           (GetKind() == CalibrationKind::kSimple && !facts().hasLens);
  }
  bool IsNonLinear() const { return GetKind() == CalibrationKind::kMicroplane || facts().hasLens; }

  // Those of AxisRun.
  double AxisTurn() const { return facts().axes.turn; }
  bool IsMirrored() const { return facts().axes.mirrored; }
  // Of the corrected image.
  int32_t GetImageWidth() const { return facts().correctedWidth; }
  int32_t GetImageHeight() const { return facts().correctedHeight; }
  const CorrectionMapping& GetCorrectionMapping() const { return facts().mapping; }

  // Converts in place, also the points where the calibration does not hold, and returns whether it
  // holds for all. `valid` is null, or gets 0 or 1 for each point. One call for many points is much
  // faster than a call for each, and gives the same bits. The empty view converts nothing and
  // returns false.
  bool Convert(std::span<PointDouble> points, Towards direction,
               WorldUnits units = WorldUnits::kReal, int32_t* valid = nullptr) const;
  bool PixelToRealWorld(std::span<PointDouble> points, int32_t* valid = nullptr) const {
    return Convert(points, Towards::kRealWorld, WorldUnits::kReal, valid);
  }
  bool RealWorldToPixel(std::span<PointDouble> points, int32_t* valid = nullptr) const {
    return Convert(points, Towards::kPixels, WorldUnits::kReal, valid);
  }

  // Behind a lens or on a learnt plane, this is the test that makes a point valid, but for the
  // image's bounds.
  bool IsPointInCalibratedRegion(PointDouble pixel) const;
  // For a non-linear calibration: a pixel at which its plane was learnt or, if it keeps none, the
  // image's centre, so where it can be trusted. kCalibrationTooFewPoints if it has too few.
  PointDouble GetFirstLearntPixel() const;

 private:
  static constexpr CalibrationSource::Facts kUncalibrated = {.mapping = {{0, 0}, {0, 0}}};
  const CalibrationSource::Facts& facts() const {
    return source_ ? source_->facts() : kUncalibrated;
  }

  std::shared_ptr<const CalibrationSource> source_;
  PointDouble offset_ = {0, 0};
};

// Converts in place and returns whether the point is valid. An uncalibrated view leaves the point
// alone and returns false.
inline bool TransformPointByCalibration(PointDouble& point, const ImageCalibrationView& view,
                                        Towards direction, WorldUnits units) {
  return view.Convert({&point, 1}, direction, units);
}

// Implemented by the objects that carry a calibration on an image.
class CalibrationCarrier {
 public:
  virtual ImageCalibrationView View() const = 0;

 protected:
  ~CalibrationCarrier() = default;
};
