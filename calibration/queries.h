// What callers read of a calibration. Failures are thrown.
#pragma once

#include "calibration/storage/attached.h"

namespace Calibration {

// All that the two forms of the query report. Pixels are the image's own, but for the error map.
struct CalibrationInfo {
  bool modelBased;
  AutoROI userRegion, calibrationRegion;
  CoordinateSystem system;
  PointFloat onXAxis;
  CalibrationLearnOptions options;
  ModelLearnInfo learnInfo;
  CalibrationGrid grid;
  DotRange range;
  float quality;
  ErrorStatistics statistics;
  std::shared_ptr<const std::vector<float>> errorMap;  // never null
  int32_t errorMapColumns, errorMapRows;
};

CalibrationInfo GetCalibrationInfoImpl(const GRImage_struct* image, bool wantErrorMap);

CameraParameters_struct CameraToInterface(const Camera& camera);

// The lens and the camera of a model in full precision, as stereo needs them.
struct DistortionParameters {
  Lens lens;
  bool pixelUnits;  // of a polynomial; else it counts in focal lengths
  Camera camera;
};
inline DistortionParameters GetDistortionParameters(const CalibrationData& data) {
  return {data.mapping.lens, data.pixelUnits, data.camera};
}

}  // namespace Calibration
