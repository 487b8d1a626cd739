/*
 * Counts grey pixels into classes and reports their extremes, mean and deviation. Integer images
 * are counted value by value, and that table is then folded into the classes and summed exactly;
 * float pixels get their class directly, while their sums are kept per band of rows. Each parallel
 * block of rows fills a Tally of its own and merges it under a lock, so the totals do not depend
 * on which block finishes first.
 */
#include "operators/histogram.h"

#include <mutex>
#include <numeric>
#include <vector>

#include "frame/parallel.h"
#include "operators/moments.h"
#include "operators/pixel_rows.h"

namespace {

// Counts integers from `lowest` on. Neighbouring pixels are often equal, and an increment would
// wait for the one before it; so they take turns at copies of the table, while those fit the cache.
class Tally {
 public:
  // Above 4096 entries the stride is 0, and all the copies are the same table. A table of 256 gets
  // a stride of 272 and 256 + 3 * 272 = 1072 entries in all. counts_ is sized from stride_, which
  // therefore has to be declared before it.
  Tally(int lowest, size_t size)
      : lowest_(lowest),
        size_(size),
        stride_(size <= kLargestCopied ? size + kStagger : 0),
        counts_(size + (kCopies - 1) * stride_) {}

  // `masks` is one mask or none.
  template <class T, class... Masks>
  void Count(std::span<const T> values, Masks... masks) {
    int32_t* copies[kCopies];
    for (size_t i = 0; i < kCopies; ++i) copies[i] = counts_.data() + i * stride_;
    const std::ptrdiff_t lowest = sizeof(T) == 2 ? lowest_ : 0;
    const auto count = [&](size_t copy, size_t x) {
      // The index is not checked, and a masked pixel still touches its entry by adding 0, so the
      // table must cover those pixels too. Without masks the fold is true and adds 1.
      copies[copy][values[x] - lowest] += ((masks[x] != 0) && ...);
    };
    size_t x = 0;
    for (; x + 2 * kCopies <= values.size(); x += 2 * kCopies) {
      for (size_t i = 0; i < 2 * kCopies; ++i) count(i % kCopies, x + i);
    }
    for (; x < values.size(); ++x) count(0, x);
  }

  // Ends the counting. Empty totals take the table over.
  void MoveInto(std::vector<int32_t>& totals) {
    const auto add = [&](const int32_t* from, int32_t* to) {
      std::transform(from, from + size_, to, to, std::plus{});
    };
    // With a stride of 0 the copies are the first table itself, and adding them would multiply the
    // counts.
    for (size_t copy = 1; copy < kCopies && stride_; ++copy)
      add(&counts_[copy * stride_], counts_.data());
    counts_.resize(size_);
    // Callers hold the lock on `totals`. After the swap this tally has no table left to count in.
    totals.empty() ? totals.swap(counts_) : add(counts_.data(), totals.data());
  }

 private:
  static constexpr size_t kCopies = 4, kLargestCopied = 4096;
  static constexpr size_t kStagger = 16;  // keeps equal entries from lying whole pages apart

  int lowest_;  // 0 but for 16-bit values
  size_t size_, stride_;
  std::vector<int32_t> counts_;
};

struct IntegerRange {
  int low, high;
  int64_t size() const { return std::max<int64_t>(int64_t{high} - low + 1, 0); }
};

// How often each value of `present`, which covers all the record's pixels, lies under the mask.
template <class T>
std::vector<int32_t> CountValues(const PixelOperationRecord& record, IntegerRange present) {
  std::vector<int32_t> totals;
  std::mutex mutex;
  ParallelRows(record.height, size_t{4} * record.width, [&](int begin, int end) {
    Tally tally(present.low, present.size());
    for (int y = begin; y < end; ++y) {
      if (record.integerConstant) {
        tally.Count(FirstOf<T>(record).line(y), SecondOf<uint8_t>(record).row(y));
      } else {
        tally.Count(FirstOf<T>(record).line(y));
      }
    }
    const std::lock_guard lock(mutex);
    tally.MoveInto(totals);
  });
  return totals;
}

// `counts` are those of the values from `first` on; neither end is 0.
KERNEL Moments MomentsOfCounts(std::span<const int32_t> counts, int first) {
  // The sums are exact: fewer than 2^31 pixels of at most 65535 keep the sum of squares below
  // 2^63. Counts {2, 0, 1} from 10 on give 3 pixels, the sum 32 and the squares 344.
  int64_t count = 0, sum = 0, squares = 0;
  for (int i = 0; i < int(counts.size()); ++i) {
    const int64_t value = first + i, weighted = counts[i] * value;
    count += counts[i];
    sum += weighted;
    squares += weighted * value;
  }
  return {count, double(sum), double(squares), float(first), float(first + std::ssize(counts) - 1)};
}

// A value v stands for the interval from v to v + 1 and goes to the class of its middle; to the
// lower one when that lies on a boundary.
void FoldIntoClasses(std::span<const int32_t> counts, int first, IntegerRange range,
                     std::span<int32_t> classes) {
  auto next = counts.begin();
  for (int64_t c = 0; next != counts.end(); ++c) {
    // Rounds the upper boundary of class c, with halves going up. Values 0 to 9 in 4 classes end
    // at 3, 5, 8 and 10: value 2 has its middle on the boundary 2.5 and stays in class 0. The last
    // end is that of the range, so the loop stops within the classes as long as `counts` lies
    // inside `range`.
    const int64_t endValue = range.low + (2 * range.size() * (c + 1) / std::ssize(classes) + 1) / 2;
    const auto end = counts.begin() + std::clamp<int64_t>(endValue - first, 0, counts.size());
    classes[c] = std::accumulate(next, end, 0);
    next = end;
  }
}

struct Counted {
  Moments moments;
  float start = 0, span = 0;  // of all classes together
};

template <class T>
Counted CountIntegers(const PixelOperationRecord& record, PixelValueRange asked,
                      std::span<int32_t> classes) {
  constexpr int kLowest = std::numeric_limits<T>::min(), kHighest = std::numeric_limits<T>::max();
  IntegerRange range{Saturate<int>(asked.minimum), Saturate<int>(asked.maximum)};
  // For 16-bit images 0 to 0 asks for the range of the counted pixels, which is known only after
  // counting. For 8-bit images a maximum of 0 stands for 255.
  const bool automatic = sizeof(T) == 2 && range.low == 0 && range.high == 0;
  if (automatic) range = {kLowest, kHighest};
  if (sizeof(T) == 1 && range.high == 0) range.high = kHighest;
  range = {std::max(range.low, kLowest), std::min(range.high, kHighest)};

  // Few 16-bit images use their whole range, and a small table repays the scan.
  IntegerRange present{kLowest, kHighest};
  if (sizeof(T) == 2) {
    PixelOperationRecord unmasked = record;
    // The scan ignores the mask because masked pixels index the table as well.
    unmasked.integerConstant = 0;
    PixelValueRange found;
    ThrowIfError(FindPixelValueRange(unmasked, &found));
    present = {int(found.minimum), int(found.maximum)};
  }
  const std::vector<int32_t> all = CountValues<T>(record, present);

  // Trimming leaves the smallest and largest counted values at the ends, as MomentsOfCounts needs.
  // The ends of `present` may belong to masked pixels and have a count of 0.
  IntegerRange used{std::max(range.low, present.low), std::min(range.high, present.high)};
  while (used.size() > 0 && all[used.low - present.low] == 0) ++used.low;
  while (used.size() > 0 && all[used.high - present.low] == 0) --used.high;
  if (used.size() == 0) return {};
  if (automatic) range = used;
  const auto counts = std::span(all).subspan(used.low - present.low, used.size());
  FoldIntoClasses(counts, used.low, range, classes);
  return {MomentsOfCounts(counts, used.low), float(range.low), float(range.size())};
}

// Gives a pixel that does not count the class after the last. The moments are without their count.
template <class... Masks>
KERNEL __attribute__((flatten)) Moments ClassifyFloats(Plane<const float> pixels,
                                                       PixelValueRange range, int classCount,
                                                       Tally& tally, Masks... masks) {
  constexpr int kLanes = 128;
  // The largest float below 2^31, where floats lie 128 apart; converting it to int does not
  // overflow.
  constexpr float kLargestInt = 0x1p31f - 128;
  const float factor = float(classCount) / (range.maximum - range.minimum);
  alignas(64) double sums[kLanes] = {}, squares[kLanes] = {};
  alignas(64) float lows[kLanes], highs[kLanes];
  alignas(64) int32_t classes[kLanes];
  std::fill_n(lows, kLanes, INFINITY);
  std::fill_n(highs, kLanes, -INFINITY);
  for (int y = 0; y < pixels.height; ++y) {
    for (std::ptrdiff_t x = 0; x < pixels.width; x += kLanes) {
      const int count = int(std::min<std::ptrdiff_t>(kLanes, pixels.width - x));
      LANES for (int i = 0; i < count; ++i) {
        const float pixel = pixels.row(y)[x + i], low = lows[i], high = highs[i];
        const bool counts = (pixel >= range.minimum) & (pixel <= range.maximum) &
                            ((masks.row(y)[x + i] != 0) && ...);
        const float position = (pixel - range.minimum) * factor;  // NaN in a range of one value
        // The argument order matters: std::max(0.f, NaN) returns its first argument, so a range of
        // one value puts its pixels in class 0.
        const int inside = int(std::min(kLargestInt, std::max(0.f, position)));
        // A pixel at the maximum is brought back to the last class: in 0 to 10 with 5 classes, 10
        // gives position 5 and class 4, while 3 gives 1.5 and class 1.
        classes[i] = counts ? std::min(inside, classCount - 1) : classCount;
        // A NaN fails both comparisons below, so a pixel that does not count leaves the extremes
        // alone.
        const float term = counts ? pixel : 0, extreme = counts ? pixel : NAN;
        sums[i] += term;
        squares[i] += double{term} * term;
        lows[i] = extreme < low ? extreme : low;
        highs[i] = extreme > high ? extreme : high;
      }
      tally.Count(std::span<const int32_t>(classes, count));
    }
  }
  Moments all;
  for (int i = 0; i < kLanes; ++i) all.Add({0, sums[i], squares[i], lows[i], highs[i]});
  return all;
}

Counted CountFloats(const PixelOperationRecord& record, PixelValueRange range,
                    std::span<int32_t> classes) {
  if (range.minimum == 0 && range.maximum == 0) ThrowIfError(FindPixelValueRange(record, &range));

  // Bands of a fixed height fix the order of the sums.
  constexpr int kBandHeight = 32;
  // A height of 70 gives bands of 32, 32 and 6 rows. Each band has its own entry, and the entries
  // are added in index order at the end, so rounding does not change with the division of the
  // work.
  std::vector<Moments> bands((record.height - 1) / kBandHeight + 1);
  std::vector<int32_t> totals;
  std::mutex mutex;
  ParallelRows(int(bands.size()), size_t{8} * kBandHeight * record.width, [&](int begin, int end) {
    Tally tally(0, classes.size() + 1);
    for (int i = begin; i < end; ++i) {
      const int top = i * kBandHeight, height = std::min(kBandHeight, record.height - top);
      const PixelOperationRecord band = record.Part(0, top, record.width, height);
      const auto classify = [&](auto... masks) {
        return ClassifyFloats(FirstOf<float>(band), range, int(classes.size()), tally, masks...);
      };
      bands[i] = record.integerConstant ? classify(SecondOf<uint8_t>(band)) : classify();
    }
    const std::lock_guard lock(mutex);
    tally.MoveInto(totals);
  });
  std::copy_n(totals.begin(), classes.size(), classes.begin());

  Moments all{.count = std::accumulate(classes.begin(), classes.end(), 0)};
  for (const Moments& band : bands) all.Add(band);
  return {all, range.minimum, range.maximum - range.minimum};
}

}  // namespace

Status ComputeHistogramImpl(const GRImage_struct* image, const GRImage_struct* mask,
                            int32_t classCount, PixelValueRange range, HistogramReport& report) {
  if (!IsGrey(image->type) || (mask && mask->type != OVRA_IMAGE_U8)) return kTypeNotSupported;
  return StatusOf([&] {
    const PixelOperationRecord record = RecordUnderMask(image, mask);
    const int64_t pixelCount = int64_t{record.width} * record.height;
    // Counts are 32 bits wide, and the exact integer sums rely on this limit as well.
    ThrowUnless(pixelCount <= INT32_MAX, kSignedCountTooLarge);
    classCount = std::clamp(classCount, 1, image->type == OVRA_IMAGE_U8 ? 256 : INT32_MAX);
    report.histogram.Resize(classCount);
    const std::span<int32_t> classes(report.histogram);
    std::ranges::fill(classes, 0);

    Counted counted;
    if (pixelCount > 0 && image->type == OVRA_IMAGE_FLOAT) {
      counted = CountFloats(record, range, classes);
    } else if (pixelCount > 0) {
      ForPixelType<PixelU8, PixelI16, PixelU16>(image->type, [&]<class P>(P) {
        counted = CountIntegers<ValueOf<P>>(record, range, classes);
      });
    }

    const Moments& moments = counted.moments;
    const auto ifAny = [&](double value) { return moments.count > 0 ? float(value) : 0; };
    report.min = ifAny(moments.minimum);
    report.max = ifAny(moments.maximum);
    report.start = ifAny(counted.start);
    // The span of an integer range includes both ends: all 8-bit values in 256 classes give 256 /
    // 256 = 1.
    report.width = ifAny(counted.span / float(classCount));
    report.mean = ifAny(moments.Mean());
    // fmax returns its other argument for a NaN, so a deviation that is no number is reported as
    // 0.
    report.stdDev = ifAny(std::fmax(moments.Deviation(), 0));
    report.numPixels = int32_t(moments.count);
  });
}
