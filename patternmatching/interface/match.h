// Finding a learnt pattern template. Callers hold a lock on both images.
#pragma once

#include "frame/objects/match_records.h"
#include "platform/services/regions/roi.h"

namespace PatternMatching {

enum MatchAlgorithm : uint32_t { kBySamples = 1, kByGreyValues = 2, kByGradients = 3 };

// The arguments of ovraMatchPattern4.
struct MatchRequest {
  uint32_t algorithm;
  int32_t count;
  float minimumScore;
  std::span<const RotationAngleRange> ranges;
  const ROI_struct* roi;
  OptionSpan options;
};

// The best first, in pixels, with the template's match offset. Failures are thrown. The images have
// one type, and the options are those that count, stored ones included.
std::vector<PatternMatchRecord> MatchPattern4Impl(const GRImage_struct* image,
                                                  const GRImage_struct* templateImage,
                                                  const MatchRequest& request);

}  // namespace PatternMatching
