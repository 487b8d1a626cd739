#include "threshold/automatic/auto_threshold.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <optional>

#include "frame/objects/image_holder.h"
#include "frame/regions/roi_masks.h"
#include "operators/pixelwise/mask.h"
#include "operators/pixelwise/threshold.h"
#include "operators/statistics/histogram.h"
#include "operators/statistics/pixel_range.h"
#include "platform/services/images/pixel_types.h"
#include "threshold/automatic/histogram_splits.h"

namespace {

constexpr int kCoarseBins = 256;

int CountOccupied(Histogram bins) { return int(bins.size() - std::ranges::count(bins, 0)); }

std::vector<int32_t> Coarsened(Histogram fine) {
  const size_t step = fine.size() / kCoarseBins;
  std::vector<int32_t> coarse(kCoarseBins);
  for (size_t i = 0; i < coarse.size(); ++i)
    coarse[i] = std::reduce(fine.begin() + i * step, fine.begin() + (i + 1) * step);
  return coarse;
}

// Splits again, among the fine bins under the occupied coarse bin `split` and the one before it.
int RefinedSplit(Histogram fine, int split, uint32_t method) {
  const int step = int(fine.size()) / kCoarseBins, start = std::max(split - 1, 0) * step;
  const Histogram window = fine.subspan(start, 2 * step);
  if (method == OVRA_THRESHOLD_MAX_BETWEEN_CLASS_VARIANCE && CountOccupied(window) < 2)
    return split * step;
  return start + SplitHistogram(window, method);
}

// Whether a value lies below the split and holds a large part of the pixels there.
bool IsWholeLevelBelow(const HistogramReport& fine, int value, int split) {
  constexpr int kLargePart = 10;  // a tenth
  const Histogram bins = fine.histogram;
  const int64_t valueCount = int64_t(fine.max - fine.min) + 1, place = value - int(fine.min);
  const auto bin = ((2 * place + 1) * std::ssize(bins) - 1) / (2 * valueCount);  // of its middle
  return bin < split && std::reduce(bins.begin(), bins.begin() + split, int64_t{0}) <
                            int64_t{bins[bin]} * kLargePart;
}

// `fine` has kCoarseBins bins or more, from the least of the counted values to the greatest.
int32_t ThresholdOf16Bits(const HistogramReport& fine, int levelCount, uint32_t method) {
  const std::vector<int32_t> coarse = Coarsened(fine.histogram);
  const int split = SplitHistogram(coarse, method), valueCount = int(fine.max - fine.min) + 1;
  // The first value above the edge: truncated, it could be the last one of the lower class.
  if (valueCount <= kCoarseBins + 1 || coarse[split] == 0)
    return int(fine.min) + (valueCount * split + kCoarseBins / 2) / kCoarseBins;

  const auto edgeOf = [&](int level) {
    return int32_t(std::floor(float(valueCount) / float(levelCount) * float(level) + fine.min));
  };
  if (levelCount < kCoarseBins) return edgeOf(levelCount * split / kCoarseBins);
  // Among many values the last one of the lower class hardly counts, unless a few stray pixels
  // stretch the range of a picture of few levels.
  const int level = RefinedSplit(fine.histogram, split, method), edge = edgeOf(level);
  return IsWholeLevelBelow(fine, edge, level) ? edge + 1 : edge;
}

int RecordedBits(const GRImage_struct* image) {
  ThrowUnless(IsInteger(image->type), kTypeNotSupported);
  if (image->type == OVRA_IMAGE_U8) return 8;
  const uint32_t depth = BitDepthOf(image);
  return depth == 0 || depth > 16 ? 16 : int(depth);
}

// An I16 image of n bits may be a camera's, with values up to 2^n - 1, or one of n bits with sign.
PixelValueRange RangeOfBits(uint32_t type, int bits) {
  const int count = 1 << bits;
  if (type != OVRA_IMAGE_I16) return {0, float(count - 1)};
  return {float(-count / 2), float(std::min(count - 1, INT16_MAX))};
}

// Sums and differences of frames record the depth of the frames, but have pixels beyond it.
int UsedBits(const GRImage_struct* image) {
  const int bits = RecordedBits(image);
  if (image->type == OVRA_IMAGE_U8 || bits == 16) return bits;
  const PixelValueRange recorded = RangeOfBits(image->type, bits), used = PixelValueRangeOf(image);
  return used.minimum < recorded.minimum || used.maximum > recorded.maximum ? 16 : bits;
}

int LevelCount(uint32_t type, int bits) {
  return 1 << (type == OVRA_IMAGE_I16 && bits == 15 ? 16 : bits);  // with the sign
}

}  // namespace

int ThresholdLevelCount(const GRImage_struct* image) {
  return LevelCount(image->type, UsedBits(image));
}

Status AutoThresholdImpl(const GRImage_struct* source, const GRImage_struct* mask, uint32_t method,
                         uint32_t objectType, int32_t* threshold) {
  return StatusOf([&] {
    ThrowUnless(source, kNotAnImage);
    ThrowUnless(method <= OVRA_THRESHOLD_MAX_BETWEEN_CLASS_VARIANCE, kBadThresholdMethod);
    const int levelCount = LevelCount(source->type, RecordedBits(source));
    HistogramReport report;
    ThrowIfError(
        ComputeHistogramImpl(source, mask, std::max(levelCount, kCoarseBins), {0, 0}, report));
    *threshold = 0;
    if (report.numPixels == 0) return;

    // The first two methods give dark objects the threshold of bright ones.
    const bool mirrored =
        objectType == OVRA_DARK_OBJECTS && method >= OVRA_THRESHOLD_MIN_ABSOLUTE_DEVIATION;
    if (mirrored) std::ranges::reverse(report.histogram);
    const bool isU8 = source->type == OVRA_IMAGE_U8;
    *threshold = isU8 ? SplitHistogram(report.histogram, method)
                      : ThresholdOf16Bits(report, levelCount, method);
    if (mirrored) {
      const int32_t lowest = isU8 ? 0 : int32_t(report.min);
      const int32_t highest = isU8 ? 255 : int32_t(report.max);
      // A single level may be rounded to the value above it, which mirrors to one below them all.
      *threshold = lowest + highest - std::min(*threshold, highest);
    }
  });
}

Status AutoBThresholdImpl(const GRImage_struct* source, GRImage_struct* destination,
                          uint32_t method, uint32_t objectType, float newValue,
                          PixelValueRange& bounds, const ROI_struct* roi) {
  return StatusOf([&] {
    const PixelValueRange all = RangeOfBits(source->type, UsedBits(source));
    ThrowUnless(kWidestThresholdBounds.minimum <= bounds.minimum &&
                    bounds.minimum <= bounds.maximum &&
                    bounds.maximum <= kWidestThresholdBounds.maximum,
                kBadThresholdLimits);
    std::optional<AutoGRImage> region;
    GRImage_struct* mask =
        GetROIContourCount(roi) > 0 ? region.emplace(OVRA_IMAGE_U8).get() : nullptr;
    if (mask) ThrowIfError(ROIToMaskCore(mask, source, roi, 1));

    int32_t found;
    ThrowIfError(AutoThresholdImpl(source, mask, method, objectType, &found));
    const float threshold = Limited(float(found), bounds.minimum, bounds.maximum);
    bounds = objectType == OVRA_BRIGHT_OBJECTS ? PixelValueRange{threshold, all.maximum}
                                               : PixelValueRange{all.minimum, threshold};
    ThrowIfError(
        ThresholdImpl(source, destination, {bounds.minimum, bounds.maximum, newValue, true}));
    if (mask) ThrowIfError(MaskImpl(destination, mask, destination));
  });
}
