// Disparities of a rectified pair; ovra/stereo.h has the options. Failures are thrown.
#pragma once

#include "ovra/stereo.h"

namespace Stereo {

struct MatchImages {
  const GRImage_struct *left, *right;
  GRImage_struct* disparity;
  GRImage_struct* confidence;  // may be null
};

struct BlockMatching {
  const PrefilterOptions_struct* prefilter;
  const BlockMatchingOptions_struct* options;
  const CorrespondenceFilterOptions_struct* filter;
  bool keepLeftBand;
};

struct SemiGlobalMatching {
  uint32_t preFilterCap;
  const SGBMOptions_struct* options;
  const CorrespondenceFilterOptions_struct* filter;
  bool keepLeftBand, fixedConfidenceScale;
};

void ComputeDisparity(const MatchImages& images, const BlockMatching& method);
void ComputeDisparity(const MatchImages& images, const SemiGlobalMatching& method);

}  // namespace Stereo
