// Depths and points from disparities; ovra/stereo.h has the rules. Failures are thrown.
#pragma once

#include "ovra/stereo.h"
#include "stereo/rig/rig.h"

namespace Stereo {

bool IsDepthRange(StereoDepthRange range);

struct DisparityInput {
  const GRImage_struct* image;
  float invalid;
  StereoDepthRange range;  // as callers give it
};

// Any result may be the disparity image. `error` may be null.
void GetDepthImage(const StereoCalibrationData& rig, const DisparityInput& input,
                   GRImage_struct* depth, GRImage_struct* error);
void GetDepthPlanes(const StereoCalibrationData& rig, const DisparityInput& input,
                    const std::array<GRImage_struct*, 3>& planes);

// Points in a frame of the caller's.
class PointConverter {
 public:
  PointConverter(const DisparityInput& input, StereoPoint translation, StereoPoint angles);

  const GRImage_struct* image() const { return input_.image; }
  bool IsInImage(PointFloat position) const;
  // For a position in the image. Returns whether it has a disparity.
  bool Convert(const StereoCalibrationData& rig, PointFloat position, StereoPoint& point) const;

 private:
  DisparityInput input_;
  Vector3 translation_;
  Matrix3 rotation_;
};

}  // namespace Stereo
