/*
 * Turns one threshold, or the cuts between several classes of a histogram, into ranges of values
 * numbered from 0 upwards. For several classes the values are counted first, one by one or in 256
 * steps, and the cuts among the bins are then shifted by the lowest value.
 */
#include "threshold/automatic/classes.h"

#include <cmath>

#include "threshold/automatic/histogram_splits.h"
#include "threshold/value_counts.h"

namespace {

ThresholdRange_struct ClassRange(int first, int last, size_t number) {
  constexpr int32_t kReplaces = 0x80;  // as callers find it in useNewValue
  return {float(first), float(last), float(number), kReplaces};
}

ThresholdClasses ClassesOf(Histogram histogram, int lowest, int classCount) {
  ThresholdClasses classes{lowest, int(histogram.size()), {}};
  std::vector<double> ends = MultiClassMeanSplit(histogram, classCount);
  ends.push_back(classes.levelCount);
  int first = lowest;
  for (const double end : ends) {
    // Rounded up because a bin at a boundary is of the upper class: with a lowest value of 0, 10.5
    // ends one range at 10 and begins the next at 11. A boundary of 0 gives a range that ends
    // before it begins, so the class keeps its number but holds no value.
    const int next = lowest + int(std::ceil(end));
    classes.ranges.push_back(ClassRange(first, next - 1, classes.ranges.size()));
    first = next;
  }
  return classes;
}

}  // namespace

ThresholdClasses TwoClassesAt(int32_t threshold, uint32_t type, int levelCount) {
  // Signed values lie around 0: 65536 levels begin at -32768.
  const int lowest = type == OVRA_IMAGE_I16 ? -levelCount / 2 : 0;
  // With a threshold of 0 both ranges name the value 0, which is of the upper class.
  return {lowest,
          levelCount,
          {ClassRange(lowest, threshold == 0 ? 0 : threshold - 1, 0),
           ClassRange(threshold, levelCount - 1, 1)}};
}

ThresholdClasses AutoMThresholdImpl(const GRImage_struct* source, const GRImage_struct* mask,
                                    int classCount, ClassUnits units) {
  const bool byValue = units == ClassUnits::kValues && IsOneOf<PixelI16, PixelU16>(source->type);
  const int levelCount = byValue ? 65536 : 256;
  ThrowUnless(classCount >= 2 && classCount <= levelCount, kBadThresholdClassCount);
  if (byValue) {
    ValueCounts counts(source, mask);
    return ClassesOf(counts.bins(), counts.lowest, classCount);
  }
  HistogramReport report;
  ThrowIfError(ComputeHistogramImpl(source, mask, levelCount, {0, 0}, report));
  return ClassesOf(report.histogram, 0, classCount);
}
