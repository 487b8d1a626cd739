// Semi-global matching: window costs, smoothed along straight paths that end at the pixel.
#pragma once

#include "platform/kernels/kernel.h"
#include "stereo/matching/matching.h"

namespace Stereo {

inline constexpr int16_t kDisparityMarker = 32767;  // no match

// Under checked options, whose least disparity lies within the images' width. `disparity` comes
// filled with the marker. `matchCosts`, unless empty, gets the least cost that any match has at the
// same right column (below the disparity 0 mostly at the one before), and 32767 beside a marker.
template <class T>
void FindCorrespondenceSGBM(Plane<const uint8_t> left, Plane<const uint8_t> right,
                            const SemiGlobalMatching& method, Plane<T> disparity,
                            Plane<int16_t> matchCosts);

}  // namespace Stereo
