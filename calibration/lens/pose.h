// How a flat target stands before the camera.
#pragma once

#include "calibration/data/data.h"

namespace Calibration {

using Vector3 = std::array<double, 3>;

// A rotation vector is the axis times the angle in radians. Matrices go by rows; one that is not
// quite a rotation counts as the nearest.
Vector3 RotationMatrixToVector(const std::array<double, 9>& matrix);
std::array<double, 9> RotationVectorToMatrix(const Vector3& vector);

// A pose as the minimiser moves it: the rotation vector, then the translation.
class PoseParameters {
 public:
  static constexpr int kCount = 6;
  static void Append(const ViewPose& pose, std::vector<double>& parameters);
  explicit PoseParameters(std::span<const double> parameters);

  const ViewPose& pose() const { return pose_; }
  // SeenFromCamera, and its derivative by each parameter unless `derivatives` is null.
  PointDouble See(PointDouble onTarget, PointDouble* derivatives) const;

 private:
  ViewPose pose_;
  std::array<Vector3, 3> turnAxes_;  // about which each element of the rotation vector turns
};

// In focal lengths from the optical centre, without distortion.
PointDouble SeenFromCamera(const ViewPose& pose, PointDouble onTarget);

// Under the lens and the camera of `data`. Throws.
ViewPose ComputeViewPose(const CalibrationData& data, const PointPairList& pairs);
// For all views; one whose pose cannot be found keeps the old one.
void ComputeViewPoses(CalibrationData& data);

// The turns about x, y and z, in degrees.
Vector3 ViewAngles(const ViewPose& pose);

}  // namespace Calibration
