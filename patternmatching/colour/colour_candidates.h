// The windows of a region whose colours are most like those of a template.
#pragma once

#include "patternmatching/colour/colour_template.h"

namespace PatternMatching::Colour {

struct ColorCandidate {
  Point_struct corner{};  // of the window, in the region
  float colourScore = 0, hueScore = 0, shapeScore = 0;
  PointFloat centre{};
  float angle = 0;
  float score = 0;  // of all features
};
using ColourCandidates = std::vector<ColorCandidate>;

constexpr double ScoreOfDistance(double distance) { return (2 - distance) * 500; }

// The best first.
void SortBy(float ColorCandidate::*score, ColourCandidates& candidates);

struct WindowSearch {
  BinnedRegion& region;
  Point_struct last;  // corner at which the block lies in the region
  const ColorFeatureBlock& block;
  uint32_t sensitivity, strategy;
  int64_t requested;
};

// Scans a coarse grid and lets the best windows climb; `toThePixel` is for scores by colour alone.
ColourCandidates FindColorCandidates(const WindowSearch& search, bool toThePixel);

}  // namespace PatternMatching::Colour
