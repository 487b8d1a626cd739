// A calibration of either generation. Images share it and nobody changes it: a setter works on a
// copy, which is cheap since all that is large is shared again, and attaches that when it is done.
#pragma once

#include <cmath>
#include <mutex>
#include <vector>

#include "calibration/data/mapping.h"
#include "calibration/data/region.h"
#include "ovra/calibration_learning.h"

namespace Calibration {

using Kind = CalibrationKind;
using Points = std::vector<PointDouble>;

inline constexpr uint32_t kLastUnit = 12;
inline constexpr DistortionOptions kDefaultDistortion = {.form = 0, .radial = 1, .tangential = 1};

struct CalibrationGridRecord {
  PointDouble step = {1, 1};
  uint32_t unit = 0;
  double rangeMin = 0, rangeMax = 0;  // of the dots' grey values
  int32_t width = 0, height = 0;      // of the image that was calibrated
};

struct CorrectionTable {
  int32_t columns = 0, rows = 0;  // of the corrected image
  CorrectionMapping mapping;
  // Null, or for each of its pixels where that lies in the image.
  std::shared_ptr<const Points> sources;

  static constexpr PointDouble kOutside = {-10, -10};
};

struct ErrorReport {
  std::shared_ptr<const std::vector<float>> map;  // null, or a value for each pixel
  double quality = 0;                             // 0 to 1000, of the first generation
  ErrorStatistics statistics = {};
};

// The one part that is filled in later, for all who share it.
class ErrorCache {
 public:
  explicit ErrorCache(ErrorReport report = {}) : report_(std::move(report)) {}

  ErrorReport Peek() const {
    const std::lock_guard lock(mutex_);
    return report_;
  }
  // Calls complete(report) unless there is a map.
  ErrorReport Completed(auto complete) {
    const std::lock_guard lock(mutex_);
    if (!report_.map) complete(report_);
    return report_;
  }

 private:
  mutable std::mutex mutex_;
  ErrorReport report_;
};

// Two lists of one length.
struct PointPairList {
  Points pixels, real;

  size_t size() const { return pixels.size(); }
  void Add(PointDouble pixel, PointDouble position) {
    pixels.push_back(pixel);
    real.push_back(position);
  }
};

struct Thumbnail {
  uint32_t type = 0, rows = 0, columns = 0;
  std::vector<uint8_t> bytes;
};

// One view of a target.
struct ImageSampleRecord {
  std::shared_ptr<const PointPairList> pairs;  // never null
  uint32_t unit = 0;
  PerspectiveMapping mapping = {};  // for undistorted pixels; zeros until it is learnt
  ViewPose pose = {};
  std::shared_ptr<const Thumbnail> thumbnail = {};
};

class CalibrationData final : public CalibrationSource {
 public:
  // An uncalibrated model.
  static CalibrationData NewModel();
  static std::shared_ptr<const CalibrationData> Share(CalibrationData data);

  bool Convert(std::span<PointDouble> points, Towards direction, int32_t* valid) const override;
  bool IsInRegion(PointDouble pixel) const override;
  PointDouble FirstLearntPixel() const override;

  bool IsInImage(PointDouble p) const {
    return p.x >= 0 && p.y >= 0 && p.x < grid.width && p.y < grid.height;
  }
  // In whole pixels.
  PointDouble ImageCentre() const { return PixelCentre({grid.width / 2, grid.height / 2}); }
  // The view that the plane was learnt from; null when there is none, or no longer.
  const ImageSampleRecord* PlaneView() const;
  void SetErrors(ErrorReport report = {}) {
    errors = std::make_shared<ErrorCache>(std::move(report));
  }

  bool modelBased = false;
  Kind kind = Kind::kNone;
  Mapping mapping;
  AxisInfo axis;  // as callers see it
  CalibrationGridRecord grid;
  Region calibrationRegion, userRegion;
  CalibrationLearnOptions options = {};  // `kind` stands for its mode
  CorrectionTable table;
  std::shared_ptr<ErrorCache> errors = std::make_shared<ErrorCache>();
  // For a mask, table or error map that is worked out. A load lowers it, since nothing in a file
  // vouches for the size of the image that was calibrated.
  double mostBytes = INFINITY;

  // Of models only.
  PointDouble axisReference = {0, 0};  // a pixel on the x axis
  Frame correctionFrame = Frame::kRealWorld;
  // What is corrected ends where its mapped corners do, as in earlier releases, even if a lens
  // bends its sides further out.
  bool endsAtCorners = false;
  DistortionOptions distortion = kDefaultDistortion;
  Camera camera;
  bool pixelUnits = true;         // a polynomial lens counts in pixels, not in focal lengths
  bool simpleBehindLens = false;  // the kind was simple before a lens began to collect its views
  std::vector<ImageSampleRecord> views;
  std::optional<ImageSampleRecord> currentView;
  bool compacted = false;  // the views were dropped
};

}  // namespace Calibration
