// Block matching: the disparity whose window has the least sum of absolute differences.
#pragma once

#include "platform/kernels/kernel.h"
#include "stereo/matching/matching.h"

namespace Stereo {

// Matches prefiltered images under checked options, but for half a window at the top and the
// bottom. `margins`, unless empty, gets by how much the second best cost exceeds the best.
template <class T>
void FindCorrespondenceBM(Plane<const uint8_t> left, Plane<const uint8_t> right,
                          const BlockMatching& method, Plane<T> disparity, Plane<int16_t> margins);

}  // namespace Stereo
