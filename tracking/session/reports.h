// What a step tells of an object, in pixels and in real-world units.
#pragma once

#include "calibration/view/view.h"
#include "tracking/objects/records.h"

namespace Tracking {

struct ObjectTrackReport {
  std::string label;
  int32_t score = 0;
  double angle = NAN;
  PointDouble centre{NAN, NAN};
  std::vector<PointDouble> corners = {};  // four and the first again
  bool found = false;
};

struct TrackReports {
  void AddMissing(const std::string& label);
  void Add(const std::string& label, const Sighting& sighting,
           const ImageCalibrationView& calibration);

  std::vector<ObjectTrackReport> pixels, realWorld;
};

}  // namespace Tracking
