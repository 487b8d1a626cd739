#include "operators/levels/equalize.h"

#include <cmath>
#include <optional>
#include <vector>

#include "operators/levels/lookup.h"
#include "operators/pixelwise/masked_transform.h"

namespace {

// How the histogram divides the values.
struct Classes {
  float start, width;
  int last;  // the number of the last class

  KERNEL_INLINE int Of(float value) const { return IndexAt((value - start) / width, last); }
};

// For each class, how far above the lowest level its pixels go: in proportion to how many lie in
// the classes after `first` and up to this one. So `first` goes to the lowest level, and `last`, if
// any lie there, rises by `height`. If two fifths of a U8 picture are 10 and the rest 20, they
// become 102 and 255.
std::vector<float> RisesOf(std::span<const int32_t> counts, int first, int last, float height) {
  const int64_t base = counts[first];
  int64_t total = 0, cumulative = 0;
  for (int c = first; c <= last; ++c) total += counts[c];
  const float scale = total == base ? 0 : height / float(total - base);
  std::vector<float> rises(counts.size());
  for (int c = first; c <= last; ++c) {
    cumulative += counts[c];
    rises[c] = float(cumulative) * scale - float(base) * scale;
  }
  return rises;
}

void EqualizeFloats(const PixelOperationRecord& record, Classes classes, const float* rises,
                    PixelValueRange input, PixelValueRange output) {
  MapUnderMask<float>(record, [=](float pixel) {
    // Choices that become selects: branches would cost half as much again.
    const float level = rises[classes.Of(pixel)] + output.minimum;
    const float inside = Limited(level, output.minimum, output.maximum);
    const float aboveOrNaN = pixel > input.maximum ? input.maximum : pixel;
    const float notBelow = pixel <= input.maximum ? inside : aboveOrNaN;
    return pixel < input.minimum ? 0 : notBelow;
  });
}

void EqualizeIntegers(const PixelOperationRecord& record, Classes classes, const float* rises,
                      PixelValueRange input, PixelValueRange output) {
  const int lowest = int(output.minimum), highest = int(output.maximum);
  const bool isU16 = record.firstType == OVRA_IMAGE_U16;
  // A range that begins at 2.5 leaves 2 out in a U16 image, and takes it along in the others.
  const int first = Saturate<int>(isU16 ? std::ceil(input.minimum) : input.minimum);
  const int levelBelow = isU16 ? lowest : 0;

  std::vector<int16_t> table(LookupTableSize(record.firstType));
  for (int value = lowest; value <= highest; ++value) {
    int level;
    if (value < first) {
      level = levelBelow;
    } else if (float(value) > input.maximum) {
      level = highest;
    } else {
      const double exact = rises[classes.Of(float(value))] + 0.5 + lowest;
      level = std::clamp(Saturate<int>(exact), lowest, highest);
    }
    table[uint16_t(value)] = int16_t(level);
  }
  ThrowIfError(ApplyLookupTable16Kernel(record, table.data()));
}

void Equalize(const PixelOperationRecord& record, const HistogramReport& report,
              PixelValueRange asked) {
  const PixelValueRange output = OutputRangeOf(record);
  PixelValueRange input = output;
  if (asked.minimum != 0 || asked.maximum != 0)
    input = {std::max(output.minimum, asked.minimum), std::min(output.maximum, asked.maximum)};

  const bool isFloat = record.firstType == OVRA_IMAGE_FLOAT;
  Classes classes{report.start, report.width, Saturate<int>(report.histogram.size() - 1)};
  // The histogram counts an integer v in the class of v + 0.5. Only classes narrower than 1 follow
  // that here.
  if (!isFloat && classes.width < 1) classes.start -= 0.5f;
  const std::vector<float> rises =
      RisesOf(report.histogram, classes.Of(input.minimum), classes.Of(input.maximum),
              output.maximum - output.minimum);
  (isFloat ? EqualizeFloats : EqualizeIntegers)(record, classes, rises.data(), input, output);
}

// The share of the pixels in each class and those below it; NaN without pixels.
std::array<double, 256> CumulativeShares(std::span<const int32_t> counts) {
  std::array<double, 256> shares;
  double total = 0;
  for (size_t i = 0; i < shares.size(); ++i) {
    if (i < counts.size()) total += counts[i];
    shares[i] = total;
  }
  for (double& share : shares) share /= total;
  return shares;
}

}  // namespace

Status EqualizeImpl(const GRImage_struct* source, const GRImage_struct* mask,
                    GRImage_struct* destination, const HistogramReport* report,
                    PixelValueRange range) {
  if (!HasPixels(source)) return kNoPixels;
  if (range.minimum > range.maximum) return kBadThresholdRange;
  if (!IsGrey(source->type)) return kTypeNotSupported;
  return StatusOf([&] {
    std::optional<HistogramReport> own;
    if (!report || report->histogram.empty()) {
      ThrowIfError(ComputeHistogramImpl(source, /*mask=*/nullptr, 256, {}, own.emplace()));
      report = &*own;
    }
    TransformUnderMask(source, mask, destination, [&](const PixelOperationRecord& record) {
      Equalize(record, *report, range);
    });
  });
}

std::array<int16_t, 256> BuildHistogramMatchingTable(std::span<const int32_t> histogram,
                                                     std::span<const int32_t> reference) {
  const auto shares = CumulativeShares(histogram), wanted = CumulativeShares(reference);
  std::array<int16_t, 256> table;
  int below = 0;  // how many levels of the reference have a smaller share; NaN counts as smaller
  for (int i = 0; i < 256; ++i) {
    while (below < 256 && !(wanted[below] >= shares[i])) ++below;
    table[i] = int16_t(std::max(below - 1, 0));
  }
  return table;
}
