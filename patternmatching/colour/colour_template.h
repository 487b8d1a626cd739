// The learnt record of colour pattern matching. Failures are thrown.
#pragma once

#include "patternmatching/colour/spectra.h"
#include "patternmatching/samples/first/learn/sampled_template.h"

namespace PatternMatching::Colour {

inline constexpr int kStrategies = 5;

// The bits of feature modes; the mode 0 has both.
inline constexpr uint32_t kColourBit = 1, kShapeBit = 2;
inline constexpr uint32_t kLastFeatureMode = 7, kLastLearnMode = 3;
constexpr bool HasFeature(uint32_t featureMode, uint32_t bit) {
  return featureMode == 0 || (featureMode & bit) != 0;
}

// 0 is off, and any other number on; but 2 and 3 are refused, in setups as in stored templates.
constexpr bool IsSmoothingFlag(uint32_t flag) { return flag != 2 && flag != 3; }

// For one strategy: how far a candidate may climb, and the scores above which its steps shrink.
// `low` is only stored.
struct ColorSearchRow {
  int32_t farthestX, farthestY, low, mid, high;
};

// The largest bins, which together hold more than three quarters.
struct DominantColorBins {
  int32_t count = 0;
  std::array<int32_t, kMostBins> bins{};
  std::array<double, kMostBins> shares{};
};

// For one sensitivity and strategy.
struct ColorFeatureEntry {
  Point_struct scanStep{};
  int32_t flagBinCount = 0, flaggedCount = 0;
  BinFlags flags{};
  ColorSpectrum scored;        // without the ignored colours
  ColorSpectrum sought;        // with what they have above 60 %
  DominantColorBins dominant;  // of `sought`
};

// The colours of the template or of a part of it.
struct ColorFeatureBlock {
  uint32_t imageType = 0;
  int32_t width = 0, height = 0, lineWidth = 0;
  Point_struct corner{};  // in the template
  std::array<ColorSearchRow, kStrategies> rows{};
  ColorFeatureEntry entries[kSensitivities][kStrategies];
};

}  // namespace PatternMatching::Colour

struct ColorPatternTemplate {
  uint32_t featureMode = 0, learnMode = 0, saturationThreshold = 0;
  PatternMatching::Colour::ColorFeatureBlock whole;
  PatternMatching::Colour::ColorFeatureBlock square;  // the central one, which bears turning
  PatternMatching::First::SharedTemplate hue, luminance;
  uint32_t usesHue = 1;
  std::vector<uint8_t> reservedTables;  // as they were loaded; empty after learning

  void Validate() const;
};

namespace PatternMatching::Colour {

// The head of a host's byte array; the spectra to ignore follow it without a gap.
struct LearnSetup {
  uint32_t ignoreMode = 0, saturationThreshold = 80, learnMode = 1, featureMode = 1, smoothing = 1;
  int32_t colourCount = 0, valuesPerColour = 0;
  uint32_t reserved = 0, hasColours[2] = {}, unused[2] = {};
  uint32_t shapeLearnMode = 1;
};
static_assert(sizeof(LearnSetup) == 52);

// `colours` has a row for each. A value out of range gives its default.
std::vector<uint8_t> SetupLearnColorPatternImpl(uint32_t learnMode, uint32_t featureMode,
                                                uint32_t ignoreMode, Plane<const double> colours,
                                                uint32_t saturationThreshold);

// Attaches what it learns. An empty setup has the defaults.
void LearnColorPatternImpl(GRImage_struct* image, std::span<const uint8_t> setup);

}  // namespace PatternMatching::Colour
