// Cuts a band of parallel edges into the stretches that look like PDF417 symbols.
#pragma once

#include "codes/matrix/pdf417/bands.h"
#include "codes/matrix/support/strip_sampler.h"
#include "ovra/types.h"

namespace pdf417 {

// Pixels of the image. The bars run from top to bottom, and left is where x is smaller.
struct PDF417Candidate {
  Point_struct topLeft, topRight, bottomRight, bottomLeft;
};
std::vector<PDF417Candidate> ExamineBand(const EdgeMap& edges, const PDF417Band& band);

// The margins of a rectified candidate, where the image has room for them.
inline constexpr int kAlongMargin = 10, kAcrossMargin = 4;

struct RectifiedCandidate {
  StripSampler strip;  // has no pixels for a candidate without area
  int leftMargin = 0, topMargin = 0;
};
RectifiedCandidate RectifyCandidate(PDF417Candidate candidate, GreyView image,
                                    int acrossMargin = kAcrossMargin);

}  // namespace pdf417
