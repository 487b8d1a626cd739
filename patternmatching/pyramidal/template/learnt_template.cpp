/*
 * Supplies the parts of a learnt template that need more than a field: the checks of the learning
 * setup, the list of angles, the lookup tables of the turned levels and the access to their
 * samples. Learning fills RotationLevels first and then calls Complete(); searches can then ask
 * SamplesOf, which rebuilds dropped samples from the image and keeps them in the cache.
 */
#include "patternmatching/pyramidal/template/learnt_template.h"

#include "patternmatching/pyramidal/template/turned_template.h"

namespace PatternMatching {

std::vector<int> AngleRangeList(DegreeRange range) {
  auto [lower, upper] = range;
  ThrowUnless(std::min(lower, upper) >= -360 && std::max(lower, upper) <= 360, kBadAngleRange);
  ThrowUnless(lower <= upper, kAngleRangeReversed);
  if (lower == -180 && upper == 180) {
    lower = -179;  // -180 and 180 are one
  } else if (upper - lower >= 360) {
    // The whole circle has 361 entries, with both 0 and 360, while -180 to 180 gives 360 entries.
    // A range of -2 to 1 becomes 358, 359, 0, 1.
    lower = 0;
    upper = 360;
  }
  std::vector<int> degrees;
  for (int degree = lower; degree <= upper; ++degree)
    degrees.push_back(degree < 0 ? degree + 360 : degree);
  return degrees;
}

void LearnInfo4::Validate() const {
  ThrowUnless(sampleCount >= 0 && sampleFraction >= 0 && sampleFraction <= 1 &&
                  initialLevel >= -1 && initialLevel <= kHighestPyramidLevel &&
                  filterMode >= kNoFilter && filterMode <= kDiffusionFilter &&
                  edgePercentage >= -1 && edgePercentage <= 100,
              kBadLearnSetup);
  // An infinity or NaN in any of the three also makes their sum infinite or NaN.
  ThrowUnless(std::isfinite(angleOffset + matchOffset.x + matchOffset.y), kBadLearnSetup);
}

int LearnInfo4::EdgePercentageAt(int level) const {
  constexpr int kLeastPercentage = 5;
  return edgePercentage >= kLeastPercentage ? edgePercentage : DefaultEdgePercentage(level);
}

void RotationLevels::Complete() {
  // Entry 0 is skipped because 0 means "not learnt" here. For the range 350 to 360, degree 0 then
  // borrows entry 11 from 360.
  for (size_t entry = 1; entry < degrees.size(); ++entry)
    entryOfDegree[degrees[entry]] = int16_t(entry);
  if (entryOfDegree[0] == 0) entryOfDegree[0] = entryOfDegree[360];
  if (entryOfDegree[360] == 0) entryOfDegree[360] = entryOfDegree[0];
  for (const std::vector<TemplateLevel>& entries : levels) {
    TemplateLevel widest;
    uint32_t leastRange = UINT32_MAX;
    for (const TemplateLevel& entry : entries) {
      widest.width = std::max(widest.width, entry.width);
      widest.height = std::max(widest.height, entry.height);
      leastRange = std::min(leastRange, entry.valueRange);
    }
    // Complete() appends, so it must run once, on empty lists.
    boxes.push_back(widest.box());
    minimumRanges.push_back(leastRange);
  }
}

SharedSamples LearntTemplate::SamplesOf(const GRImage_struct* image, int level, int entry) const {
  const TemplateLevel& record = rotation->levels[level][entry];
  // This pointer owns nothing and is valid only as long as the template.
  if (!record.samplesDropped) return {SharedSamples(), &record.samples};
  return cache.Acquire(entry * (kHighestPyramidLevel + 1) + level, [&] {
    const auto turned =
        TurnedPyramid::OfImage(image, rotation->degrees[entry], level, info.filterMode);
    // The runs are relative to this centre, as LevelOfRuns stored them.
    const Point_struct origin{record.width / 2, record.height / 2};
    std::vector<int16_t> samples;
    std::optional<AutoGRImage> halved;
    if (kind == SampleKind::kGradient) {
      GatherGradientPairs(turned[level], origin, record, samples);
    } else {
      GatherCentredGreyValues(
          Convert16BitDepthImage(GetEffectiveBitDepth(image), turned[level], halved), origin,
          record, samples);
    }
    return samples;
  });
}

}  // namespace PatternMatching
