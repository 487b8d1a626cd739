/*
 * Decides which pixels of a template level become its points and stores them as horizontal runs
 * around the centre. The mask first becomes a table of excluded pixels, which is widened except
 * for SelectFreePixels. For gradients, Magnitudes then bins the edge strengths and excludes the
 * weak pixels in the same table, by an automatic split or by a percentile. LevelOfRuns finally
 * collects what is still 0.
 */
#include "patternmatching/pyramidal/template/level_points.h"

#include <bit>
#include <memory>
#include <numbers>

#include "ovra/threshold.h"
#include "platform/kernels/runs.h"
#include "platform/services/images/pixel_types.h"
#include "threshold/automatic/histogram_splits.h"

namespace PatternMatching {
namespace {

constexpr float kNoise = 5;  // the magnitude up to which a pixel is no edge
constexpr int kBins = 1024;  // the most; an automatic threshold is one of their edges

// Pixels without gaps between the rows, not initialised.
template <class T>
class Table {
 public:
  // A const Table still hands out writable pixels, and WidenMask and the methods of Magnitudes
  // write through one. `storage_` must stay declared before `plane_`, which takes its address.
  Table(int width, int height)
      : storage_(std::make_unique_for_overwrite<T[]>(size_t(width) * height)),
        plane_{storage_.get(), width, width, height} {}

  Plane<T> plane() const { return plane_; }
  // The table as a single row, so that a pass over it needs no loop over rows.
  Plane<T> line() const { return {plane_.first, 0, plane_.width * plane_.height, 1}; }
  std::span<T> all() const { return line().line(0); }

 private:
  std::unique_ptr<T[]> storage_;
  Plane<T> plane_;
};

// Of the pixels that are 0.
TemplateLevel LevelOfRuns(Plane<const uint8_t> excluded) {
  TemplateLevel level;
  level.width = excluded.width;
  level.height = excluded.height;
  for (int y = 0; y < level.height; ++y) {
    const std::span<const uint8_t> row = excluded.line(y);
    for (int x = 0; x < level.width;) {
      const void* next = std::memchr(&row[x], 0, level.width - x);
      if (!next) break;
      const int first = int(static_cast<const uint8_t*>(next) - row.data());
      // In a row 1 0 0 1 0 of width 5 the centre is 2, so the runs start at -1 with length 2 and
      // at 2 with length 1.
      x = EndOfRun<uint8_t>(row, first, 0);
      level.runs.push_back(
          {int16_t(first - level.width / 2), int16_t(y - level.height / 2), uint16_t(x - first)});
      level.sampleCount += x - first;
    }
  }
  level.runs.shrink_to_fit();
  return level;
}

// Not 0 where the pixel or a diagonal neighbour is masked or outside.
void WidenMask(Plane<const uint8_t> mask, const Table<uint8_t>& excluded) {
  std::ranges::fill(excluded.all(), 1);
  // On so small a level no pixel has all four diagonal neighbours, so everything stays excluded.
  if (mask.width < 3 || mask.height < 3) return;
  const int width = mask.width - 2, height = mask.height - 2;
  const auto from = [&](int x, int y) { return mask.part(x, y, width, height); };
  MapPixels(
      excluded.plane().part(1, 1, width, height),
      [](auto... pixels) { return uint8_t((pixels | ...)); }, from(0, 0), from(2, 0), from(1, 1),
      from(0, 2), from(2, 2));
}

struct Strength {
  float largest;
  size_t edges;  // free pixels above the noise
};

KERNEL Strength StrengthOf(const float* magnitudes, const uint8_t* excluded, size_t count) {
  uint32_t largest = 0, edges = 0;  // positive floats are ordered like their bits
  for (size_t i = 0; i < count; ++i) {
    // Excluded pixels count here too, since they get a bin as well and the scale must keep them
    // within the table.
    largest = std::max(largest, std::bit_cast<uint32_t>(magnitudes[i]));
    edges += (magnitudes[i] > kNoise) & (excluded[i] == 0);
  }
  return {std::bit_cast<float>(largest), edges};
}

// The magnitudes of a level in one histogram, which finds any rank without a sort.
class Magnitudes {
 public:
  // `excluded` must already be widened, because each bin records its state at this moment.
  Magnitudes(const GRImage_struct* image, const Table<uint8_t>& excluded)
      : values_(image->width, image->height), bins_(image->width, image->height) {
    ComputeGradientMagnitudes(image, values_.plane());
    const auto [largest, edges] = StrengthOf(values_.all().data(), excluded.all().data(), size());
    edges_ = edges;
    float scale = 1 / std::numbers::sqrt2_v<float>;
    while (largest * scale >= kBins) scale /= 2;
    // With a largest magnitude of 2000 the first scale would give bin 1414, so it is halved once;
    // the largest then falls into bin 707 and 708 bins are in use.
    usedBins_ = int(largest * scale) + 1;
    const auto binOf = [scale](float value, uint8_t out) {
      return uint16_t(2 * int(value * scale) + (out != 0));
    };
    MapPixels(bins_.line(), binOf, values_.line(), excluded.line());
    for (const uint16_t bin : bins_.all()) ++counts_[bin];
  }

  size_t size() const { return values_.all().size(); }

  // Where the automatic threshold passes exactly 3 % of all pixels, and not only masked ones,
  // excludes the others.
  bool KeepAutomaticShare(const Table<uint8_t>& excluded) const {
    std::vector<int32_t> histogram(usedBins_);
    for (int bin = 0; bin < usedBins_; ++bin)
      histogram[bin] = counts_[2 * bin] + counts_[2 * bin + 1];
    // The split sees free and excluded pixels together, so the mask does not move the automatic
    // threshold.
    const int split = SplitHistogram(histogram, OVRA_THRESHOLD_ITERATIVE_MEAN_SPLIT);
    size_t passed = 0, free = 0;
    for (int bin = split; bin < usedBins_; ++bin) {
      passed += histogram[bin];
      free += counts_[2 * bin];
    }
    // The share is rounded down: of 670 pixels exactly 20 must pass. Up to this return `excluded`
    // is untouched, so the caller can go on with the percentile.
    if (split == 0 || free == 0 || passed != 3 * size() / 100) return false;
    // Bins are stored doubled, hence twice the split; the lowest bit carries over the exclusion.
    MapPixels(
        excluded.line(), [split](uint16_t bin) { return uint8_t((bin < 2 * split) | (bin & 1)); },
        bins_.line());
    return true;
  }

  float PercentileThreshold(int percentage) const {
    constexpr size_t kTinyLevel = 81;
    const bool keepsAll = size() <= kTinyLevel && 2 * edges_ < size();
    // Rounding down what is dropped rounds up what stays: of 7 edges at 30 %, 4 are dropped and
    // the third strongest sets the threshold.
    const size_t dropped = keepsAll ? 0 : edges_ * (100 - percentage) / 100;
    // At 0 %, or without any edge, the rank is 0 and the strongest free pixel sets the threshold.
    return FreeValueAtRank(std::max<size_t>(edges_ - dropped, 1) - 1);
  }

  void ExcludeBelow(float threshold, const Table<uint8_t>& excluded) const {
    // A threshold of 0, as on a flat level, still excludes pixels without a gradient. Pixels equal
    // to the threshold stay, so ties can keep more than the percentage.
    const auto rule = [weakest = std::max(threshold, 0.5f)](float value, uint8_t out) {
      return uint8_t(out | (value < weakest));
    };
    MapPixels(excluded.line(), rule, values_.line(), excluded.line());
  }

 private:
  // Counted from the largest; 0 when there are too few.
  float FreeValueAtRank(size_t rank) const {
    // Even indices count the free pixels. Going down from the top, `rank` loses the count of each
    // bin passed and ends as the rank within the bin that holds the value.
    int bin = 2 * (usedBins_ - 1);
    for (; bin >= 0 && rank >= size_t(counts_[bin]); bin -= 2) rank -= counts_[bin];
    if (bin < 0) return 0;
    const std::span<const uint16_t> bins = bins_.all();
    const std::span<const float> values = values_.all();
    // Each value is written before it is known to belong, and the next one overwrites it if it
    // does not. The extra element takes the writes after the last match.
    std::vector<float> inBin(counts_[bin] + 1);
    for (size_t i = 0, found = 0; i < bins.size(); ++i) {
      inBin[found] = values[i];
      found += bins[i] == bin;
    }
    inBin.pop_back();
    std::ranges::nth_element(inBin, inBin.begin() + rank, std::greater());
    return inBin[rank];
  }

  Table<float> values_;
  Table<uint16_t> bins_;  // twice the bin, plus 1 where the pixel is excluded
  int32_t counts_[2 * kBins] = {};
  int usedBins_;
  size_t edges_;
};

}  // namespace

TemplateLevel SelectFreePixels(const GRImage_struct* mask) {
  return LevelOfRuns(PixelsOf<PixelU8>(mask));
}

TemplateLevel SelectInnerPixels(const GRImage_struct* mask) {
  const Table<uint8_t> excluded(mask->width, mask->height);
  WidenMask(PixelsOf<PixelU8>(mask), excluded);
  return LevelOfRuns(excluded.plane());
}

TemplateLevel SelectLevelFeatures(const GRImage_struct* image, const GRImage_struct* mask,
                                  int percentage, int level, bool automatic) {
  constexpr int kHighestAutomaticLevel = 2;
  ThrowUnless(SameSize(image, mask) && HasPixels(image), kSizesDiffer);
  ThrowUnless(percentage >= 0 && percentage <= 100, kBadPercentage);
  const Table<uint8_t> excluded(image->width, image->height);
  WidenMask(PixelsOf<PixelU8>(mask), excluded);
  const Magnitudes magnitudes(image, excluded);
  if (automatic && level <= kHighestAutomaticLevel && magnitudes.KeepAutomaticShare(excluded))
    return LevelOfRuns(excluded.plane());
  const float threshold = magnitudes.PercentileThreshold(percentage);
  magnitudes.ExcludeBelow(threshold, excluded);
  TemplateLevel selected = LevelOfRuns(excluded.plane());
  // Only this route sets the threshold; a level kept by the automatic share leaves it at its
  // default.
  selected.threshold = threshold;
  return selected;
}

}  // namespace PatternMatching
