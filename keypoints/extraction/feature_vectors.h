// A histogram for each cell of a grid; see ovraFeatureExtraction. Failures are thrown.
#pragma once

#include <vector>

#include "ovra/keypoints.h"
#include "platform/services/images/images.h"

namespace Extraction {

struct GridOptions {
  uint32_t cellsAcross, cellsDown, bins;
};

// Empty for an unknown method.
std::vector<float> ExtractFeatureVector(const GRImage_struct* image, const ROI_struct* roi,
                                        const GridOptions& options, int32_t method);

}  // namespace Extraction
