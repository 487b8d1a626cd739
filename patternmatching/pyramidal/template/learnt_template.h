// A learnt grey-value or gradient template. Once learnt or read it never changes, but for its
// cache, and it holds no address of the image's pixels: copies of the image share it.
#pragma once

#include <array>

#include "patternmatching/levels/sample_set.h"
#include "patternmatching/levels/work_images.h"
#include "patternmatching/pyramidal/template/rotation_cache.h"
#include "patternmatching/pyramidal/template/template_level.h"

namespace PatternMatching {

// Whole degrees from -360 to 360.
struct DegreeRange {
  int32_t lower = 0, upper = 0;
};

// Its degrees within 0 to 360, from the lower end on; where it passes 0, 360 is left out. A span of
// 360 or more is the whole circle. Throws kBadAngleRange and kAngleRangeReversed.
std::vector<int> AngleRangeList(DegreeRange range);

// What a template was learnt with.
struct LearnInfo4 {
  static constexpr uint32_t kGreyValueBit = 1, kGradientBit = 2;

  int32_t sampleCount = 0;    // of the sample sets; 0: by the fraction
  double sampleFraction = 0;  // of the area; 0: by the size
  PointFloat matchOffset{};
  double angleOffset = 0;
  int32_t initialLevel = -1;  // -1: automatic
  DegreeRange angles;
  uint32_t kinds = kGreyValueBit;  // 0: both
  int32_t filterMode = 0;
  int32_t edgePercentage = -1;  // below 5: by the level

  // Throws kBadLearnSetup.
  void Validate() const;
  int EdgePercentageAt(int level) const;
};

constexpr int DefaultEdgePercentage(int level) { return level == 1 || level == 2 ? 40 : 30; }

struct ShiftLevels {
  std::vector<TemplateLevel> levels;  // 0 to the maximum level, all with their samples
  TemplateSampleSet sampleSet;
};

struct RotationLevels {
  DegreeRange range;
  std::vector<int> degrees;                        // by entry: 0, then AngleRangeList(range)
  std::vector<std::vector<TemplateLevel>> levels;  // [0 to the maximum level][entry]
  TemplateSampleSet sampleSet;                     // with the rotation

  // What follows from these, by Complete().
  std::array<int16_t, 361> entryOfDegree{};  // 0: not learnt. 0 and 360 stand in for each other
  std::vector<LevelBox> boxes;               // by level, the union over all entries
  std::vector<uint32_t> minimumRanges;       // by level, the least valueRange

  void Complete();
};

struct LearntTemplate {
  SampleKind kind = SampleKind::kGreyValue;
  int width = 0, height = 0;
  uint32_t pixelType = 0;
  LearnInfo4 info;  // searches read only the filter mode

  SharedImage mask;                // as it was given, or null; what is not 0 is left out
  std::vector<LevelRun> freeRuns;  // grey values: all pixels of the template that count

  // 0 <= initialLevel <= startLevel <= maximumLevel <= 10.
  int maximumLevel = 0;  // the highest that was learnt
  int startLevel = 0;    // where a search starts, unless told otherwise or too little is left there
  int initialLevel = 0;  // below it, turned levels have dropped their samples

  std::optional<ShiftLevels> shift;        // unless the learnt range has a lower end other than 0
  std::optional<RotationLevels> rotation;  // unless that range is (0, 0)

  mutable RotationCache cache;

  // The samples of rotation->levels[level][entry], through the cache where they were dropped.
  // `image` is the image that carries this template. Any thread may ask.
  SharedSamples SamplesOf(const GRImage_struct* image, int level, int entry) const;
};

// Either template may be missing.
struct LearntTemplatePair {
  std::shared_ptr<const LearntTemplate> greyValues, gradients;
  PointFloat matchOffset{};  // from the template's centre to the reported position
  double angleOffset = 0;    // degrees that are added to the reported angle
  uint32_t valueRange = 0;   // of the template's pixels
  SharedImage companion;     // the caller's second image, or null

  const LearntTemplate* of(SampleKind kind) const {
    return (kind == SampleKind::kGradient ? gradients : greyValues).get();
  }
};

}  // namespace PatternMatching
