// Small pattern templates, learnt through the C interface.
#pragma once

#include "frame/objects/match_records.h"
#include "ovra/pattern_learning.h"
#include "patternmatching/store/template_parts.h"
#include "testing/checks.h"

inline constexpr uint32_t kPyramidKinds[] = {OVRA_LEARN_GREY_VALUES, OVRA_LEARN_GRADIENTS};

// A smooth pattern without symmetry, from 0 to 1.
inline double WaveAt(double x, double y, double pace) {
  // The two waves add at most 0.45 to either side of 0.5, so the values stay between 0.05 and
  // 0.95.
  return 0.5 + 0.25 * std::sin(pace * (0.5 * x + 0.2 * y)) +
         0.2 * std::cos(pace * (0.45 * y - 0.15 * x) + 1);
}

// Over most of the type's range.
template <class P>
TestImage Waves(int width, int height, double pace = 1) {
  // For U8, the wave's 0.05 to 0.95 becomes about 13 to 242, which stays clear of both ends.
  constexpr double kLow = kLowest<ValueOf<P>>, kHigh = kHighest<ValueOf<P>>;
  return GeneratedImage<P>(
      width, height, [=](int x, int y) { return kLow + (kHigh - kLow) * WaveAt(x, y, pace); });
}

// Returns the outcome instead of throwing it, so that a test can also expect a failure. The learnt
// data stays with the image, and `results` is dropped.
inline Status Learn(GRImage_struct* image, uint32_t kind, RotationAngleRange range = {},
                    const OptionList& options = {}, const GRImage_struct* mask = nullptr,
                    const GRImage_struct* second = nullptr) {
  LearnPattern4Results results;
  return Outcome(ovraLearnPattern6(image, second, mask, kind, &range, options.data(),
                                   int(options.size()), &results));
}

// Valid while the image carries it.
inline const PatternMatching::LearntTemplate& TemplateOf(const GRImage_struct* image,
                                                         uint32_t kind) {
  // The template of this kind must have been learnt before, as its pointer is followed without a
  // test. A kind other than gradients selects the grey values.
  const auto pair = PatternMatching::GetLearntTemplatePair(image);
  return *(kind == OVRA_LEARN_GRADIENTS ? pair->gradients : pair->greyValues);
}
