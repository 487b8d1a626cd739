// Optical flow; ovra/optical_flow.h has the rules. Failures are thrown.
#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "gw/optical_flow.h"
#include "platform/services/images/images.h"

namespace Tracking {

struct DenseFlowImages {
  const GRImage_struct *previous, *current;
  const ROI_struct* roi;  // may be null
  // Float images for the result. With usePrevious they also hold the velocities that Horn-Schunck
  // starts from.
  GRImage_struct *velocityX, *velocityY;
  // If set, velocityX holds lengths and velocityY angles in radians, in starting velocities as
  // well.
  bool polar;
};

// With usePrevious the velocity images must have the frames' size; without it they are resized and
// start from 0. A larger lambda gives a smoother field.
void OpticalFlowHornSchunckImpl(const DenseFlowImages& images, bool usePrevious, float lambda,
                                const OpticalFlowStopRule_struct& stopRule);
void OpticalFlowLucasKanadeImpl(const DenseFlowImages& images, OpticalFlowWindow_struct window);

// Entry i of both lists belongs to point i, and is NaN for a point outside the frame.
struct FollowedPoints {
  std::vector<PointFloat> points;
  std::vector<double> displacements;
};

// Those of `points` that lie outside the frame are moved to (width + 100, height + 100).
FollowedPoints OpticalFlowPyramidLucasKanadeImpl(const GRImage_struct* previous,
                                                 const GRImage_struct* current,
                                                 const PyramidFlowParameters& parameters,
                                                 std::span<const float> kernel,
                                                 std::span<PointFloat> points);

struct MotionVectorStyle {
  float threshold, scale;
  int step;
  RGB_struct colour;
  std::string_view group;
};

void OverlayMotionVectorsImpl(GRImage_struct* image, const GRImage_struct* velocityX,
                              const GRImage_struct* velocityY, bool polar,
                              const MotionVectorStyle& style);

}  // namespace Tracking
