// The scores of a template level at many positions. Neighbouring positions are the lanes of a
// vector, so nothing is gathered, and all sums are exact.
#pragma once

#include "patternmatching/pyramidal/template/template_level.h"

namespace PatternMatching {

// A row of scores is worked out, and written, up to the next multiple of its lanes.
constexpr int PaddedColumns(int columns) { return columns <= 8 ? 8 : (columns + 15) / 16 * 16; }

// The image around the first position, to which all of these point. They reach as far as the
// template does from the last padded position, and one column further.
struct ScoreField {
  std::ptrdiff_t step;
  const uint32_t* cells;  // two 16-bit values each: a gradient pair, or a pixel and the next one
  // For grey values: the sums of the row's pixels before this one, and of their squares.
  const uint32_t *sums8 = nullptr, *squares8 = nullptr;    // of an 8-bit image
  const uint64_t *sums16 = nullptr, *squares16 = nullptr;  // of another
};

// A level with its samples at hand.
struct LevelPattern {
  const TemplateLevel* level;
  const int16_t* samples;
  double sampleSum;  // of grey values
};

// What GrayvalueScore or GradientScore gives for the samples at each position, but at most 1.
void ScorePositions(const ScoreField& field, const LevelPattern& pattern, Plane<double> scores);

}  // namespace PatternMatching
