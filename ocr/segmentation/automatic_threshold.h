// The two ways to compute a threshold from the pixels of a rectangle, which is not empty.
#pragma once

#include <array>

#include "ocr/box.h"

namespace Ocr {

int64_t CountPixelsInRange(GreyPlane pixels, GreyRange range);

// Of every second pixel of every second row.
struct SampledHistogram {
  explicit SampledHistogram(GreyPlane pixels);

  std::array<int64_t, 256> counts{};
  int64_t total = 0;
};

// Looks for a threshold that makes between a tenth and a quarter of the pixels ink.
int ThresholdByShare(GreyPlane pixels, const SampledHistogram& histogram, GreyRange limits,
                     bool dark);

// Looks for one near the middle between the histogram's ends.
int ThresholdByHistogramTails(const SampledHistogram& histogram, GreyRange limits, bool dark);

// The level beyond which only the most extreme 64th of the pixels lie, on the side of the ink.
int TailBound(const SampledHistogram& histogram, GreyRange limits, bool dark);

}  // namespace Ocr
