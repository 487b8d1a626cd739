// The two keypoint detectors; ovra/keypoints.h tells what they find. Failures are thrown.
#pragma once

#include <vector>

#include "ovra/keypoints.h"
#include "platform/services/images/images.h"

namespace Detection {

struct Corner {
  PointDouble position;
  double strength;
};
using Corners = std::vector<Corner>;

Corners DetectFastCorners(const GRImage_struct* image, const ROI_struct* roi, int32_t threshold,
                          bool nonMaxSuppression);

Corners DetectTensorCorners(const GRImage_struct* image, const ROI_struct* roi,
                            const CornerDetectionOptions_struct& options, uint32_t pyramidLevels);

}  // namespace Detection
