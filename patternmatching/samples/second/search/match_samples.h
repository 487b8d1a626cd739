// Finding a template of the second generation; ovra/sample_matching.h has the rules. Callers hold a
// lock on both images. Failures are thrown.
#pragma once

#include "frame/regions/roi_regions.h"
#include "patternmatching/candidates/candidate.h"
#include "patternmatching/samples/second/search/match_setup.h"

namespace PatternMatching {

struct SampledArea {
  RectBounds corners{};  // in any order; without a pixel of the image it is all of it
  std::optional<RotatedRect> rotated = {};  // as RectFromTopmostCorner gives it
};
// All of the image for a null or empty region.
SampledArea SampledAreaOf(const ROI_struct* roi);

std::vector<PatternMatchRecord> RunMatchPattern2Search(const GRImage_struct* image,
                                                       const GRImage_struct* templateImage,
                                                       const SampledArea& area,
                                                       const MatchSetup2& setup, int32_t requested,
                                                       float minimumScore);

std::vector<PatternMatchRecord> RefineMatchesImpl(const GRImage_struct* image,
                                                  const GRImage_struct* templateImage,
                                                  const MatchSetup2& setup, Candidates matches);

}  // namespace PatternMatching
