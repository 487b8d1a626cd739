// How strong the edge along the side of a shape is.
#pragma once

#include "platform/services/images/images.h"

// Probes the side from `start` to `end` at its first and its third quarter, from 5 pixels before it
// to 10 behind it along the unit vector `across`, in bands a quarter of the side wide. Lowers
// `least` to the strength of the first edge of at least `minThreshold` that each probe meets.
Status ProbeSideContrast(const GRImage_struct* image, PointFloat across, PointFloat start,
                         PointFloat end, int32_t minThreshold, int32_t& least);

inline Status ProbeSideContrastXY(const GRImage_struct* image, float acrossX, float acrossY,
                                  PointFloat start, PointFloat end, int32_t minThreshold,
                                  int32_t& least) {
  return ProbeSideContrast(image, {acrossX, acrossY}, start, end, minThreshold, least);
}
