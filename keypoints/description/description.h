// Binary descriptors of keypoints; see ovra/keypoints.h. Failures are thrown.
#pragma once

#include <array>
#include <span>
#include <vector>

#include "ovra/keypoints.h"
#include "platform/services/images/images.h"

namespace Description {

using BinaryDescriptor = std::array<uint8_t, 64>;

struct FeatureSet {
  std::vector<PointFloat> keypoints;
  std::vector<BinaryDescriptor> descriptors;
};

FeatureSet DescribeKeypoints(const GRImage_struct* image, std::span<const PointFloat> keypoints,
                             int32_t descriptorType);

}  // namespace Description
