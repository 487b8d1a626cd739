// One pyramid level of a template at one angle: its points, and a sample at each of them.
#pragma once

#include <span>
#include <vector>

#include "patternmatching/levels/level_run.h"
#include "patternmatching/pyramidal/template/gradients.h"

namespace PatternMatching {

enum class SampleKind { kGreyValue, kGradient };
constexpr int ValuesPerSample(SampleKind kind) { return kind == SampleKind::kGradient ? 2 : 1; }

// Counted like the points; right and bottom lie outside.
struct LevelBox {
  int left = 0, top = 0, right = 0, bottom = 0;
};

struct TemplateLevel {
  int width = 0, height = 0;   // of the level's image, for a turned template its bounding box
  std::vector<LevelRun> runs;  // row by row, from left to right, within the box
  uint32_t sampleCount = 0;    // the points in all runs; may be 0

  // In the order of the points: a grey value less the truncated mean, or the two components of a
  // GradientPair. None is -32768. Empty where they were dropped: LearntTemplate::SamplesOf helps.
  std::vector<int16_t> samples;
  bool samplesDropped = false;

  float normFactor = 0;     // grey values: NormFactorOf the samples; 0 without points
  uint32_t valueRange = 0;  // grey values: the largest less the smallest
  float threshold = 0;      // gradients: the least magnitude selected; 0: automatic

  LevelBox box() const {
    return {-(width / 2), -(height / 2), width - width / 2, height - height / 2};
  }
};

// The grey values at the runs of a level whose origin lies on `origin` and whose points all lie
// inside the image, centred. Returns the norm factor.
double GatherCentredGreyValues(const GRImage_struct* image, Point_struct origin,
                               const TemplateLevel& level, std::vector<int16_t>& samples,
                               uint32_t* valueRange = nullptr);
// The gradient pairs there.
void GatherGradientPairs(const GRImage_struct* image, Point_struct origin,
                         const TemplateLevel& level, std::vector<int16_t>& samples);

// What makes centred samples a unit vector: 1 over the root of their sum of squares, or 1 where
// that is 0. The root is truncated unless they are fewer than kLongVector of an 8-bit image.
inline constexpr uint32_t kLongVector = 1024;
double NormFactorOf(int64_t sumOfSquares, size_t count, uint32_t pixelType);

// Both are at least 0, and may pass 1. The factors are norm factors.
double GrayvalueScore(std::span<const int16_t> a, float aFactor, std::span<const int16_t> b,
                      float bFactor);
double GradientScore(std::span<const int16_t> a, std::span<const int16_t> b);

}  // namespace PatternMatching
