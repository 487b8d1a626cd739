// The ways to compute a threshold from the pixels of a rectangle, which is not empty.
#pragma once

#include <array>
#include <optional>

#include "ocr/session/settings.h"

namespace Ocr {

int64_t CountPixelsInRange(GreyPlane pixels, GreyRange range);

// Of every `step`th pixel of every `step`th row.
struct SampledHistogram {
  explicit SampledHistogram(GreyPlane pixels, int step = 2);

  // The grey level of the sample at `share` of their order: 0 is the darkest, 1 the brightest.
  int Quantile(double share) const;

  std::array<int64_t, 256> counts{};
  int64_t total = 0;
};

// The grey levels of the paper, if there is nothing but the noise of a camera and single specks on
// it. Print that is fainter than this may be taken for noise. In a histogram the light must be
// even; across the pixels it may fall.
inline constexpr int kFaintestPrint = 15;
std::optional<GreyRange> BarePaper(const SampledHistogram& histogram, bool darkCharacters,
                                   int faintestPrint = kFaintestPrint);
std::optional<GreyRange> BarePaper(GreyPlane pixels, bool darkCharacters,
                                   int faintestPrint = kFaintestPrint);
// What is left to ask if the histogram is not that of bare paper.
std::optional<GreyRange> BarePaperInUnevenLight(GreyPlane pixels, bool darkCharacters,
                                                int faintestPrint = kFaintestPrint);

// By the settings' method. The histogram is that of the pixels.
int AutomaticThreshold(GreyPlane pixels, const SampledHistogram& histogram,
                       const ThresholdSettings& settings);
// The level beyond which only the most extreme 64th of the pixels lie, on the side of the ink.
int TailBound(const SampledHistogram& histogram, GreyRange limits, bool dark);

}  // namespace Ocr
