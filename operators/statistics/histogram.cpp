#include "operators/statistics/histogram.h"

#include <mutex>
#include <numeric>
#include <vector>

#include "frame/parallel.h"
#include "operators/pixelwise/pixel_rows.h"
#include "operators/statistics/moments.h"

namespace {

// Counts integers from `lowest` on. Neighbouring pixels are often equal, and an increment would
// wait for the one before it; so they take turns at copies of the table, as many as repay the cache
// they take and the time to add them up.
class Tally {
 public:
  static constexpr size_t kTurns = 4;

  // Passed by value, so that it stays in registers.
  struct Counter {
    uint32_t* copies[kTurns];
    std::ptrdiff_t lowest;  // 0 but for 16-bit values

    // `masks` is one mask or none.
    template <size_t kCount, class T, class... Masks>
    KERNEL_INLINE void Count(const T* values, Masks... masks) const {
#pragma GCC unroll 32
      for (size_t i = 0; i < kCount; ++i)
        copies[i % kTurns][values[i] - (sizeof(T) == 2 ? lowest : 0)] += ((masks[i] != 0) && ...);
    }
  };

  Tally(int lowest, size_t size, size_t expectedValues)
      : lowest_(lowest),
        size_(size),
        copyCount_(CopiesFor(size, expectedValues)),
        counts_(copyCount_ * (size + kStagger)) {}

  Counter counter() {
    Counter counter{{}, lowest_};
    for (size_t i = 0; i < kTurns; ++i) counter.copies[i] = Copy(i % copyCount_);
    return counter;
  }

  // Ends the counting. Empty totals take the table over.
  void MoveInto(std::vector<uint32_t>& totals) {
    const auto add = [&](const uint32_t* from, uint32_t* to) {
      std::transform(from, from + size_, to, to, std::plus{});
    };
    for (size_t i = 1; i < copyCount_; ++i) add(Copy(i), Copy(0));
    counts_.resize(size_);
    if (totals.empty()) {
      totals.swap(counts_);
    } else {
      add(counts_.data(), totals.data());
    }
  }

 private:
  static constexpr size_t kStagger = 16;  // keeps equal entries from lying whole pages apart

  static size_t CopiesFor(size_t size, size_t expectedValues) {
    if (size <= 4096) return kTurns;
    return expectedValues >= 8 * size ? 2 : 1;
  }
  uint32_t* Copy(size_t i) { return &counts_[i * (size_ + kStagger)]; }

  int lowest_;
  size_t size_, copyCount_;
  std::vector<uint32_t> counts_;
};

// Counting leaves the memory idle, so the next row is fetched meanwhile.
template <class T>
KERNEL_INLINE void PrefetchBelow(Plane<const T> pixels, std::ptrdiff_t x, int y) {
  __builtin_prefetch(pixels.row(std::min(y + 1, pixels.height - 1)) + x);
}

template <class T, class... Masks>
void CountPixels(Plane<const T> pixels, Tally::Counter counter, Masks... masks) {
  constexpr int kRun = 16;
  for (int y = 0; y < pixels.height; ++y) {
    int x = 0;
    for (; x <= pixels.width - kRun; x += kRun) {
      PrefetchBelow(pixels, x, y);
      counter.Count<kRun>(pixels.row(y) + x, masks.row(y) + x...);
    }
    for (; x < pixels.width; ++x) counter.Count<1>(pixels.row(y) + x, masks.row(y) + x...);
  }
}

struct IntegerRange {
  int low, high;
  int64_t size() const { return std::max<int64_t>(int64_t{high} - low + 1, 0); }
};

// How often each value of `present`, which covers all the record's pixels, lies under the mask.
template <class T>
std::vector<uint32_t> CountValues(const PixelOperationRecord& record, IntegerRange present) {
  std::vector<uint32_t> totals;
  std::mutex mutex;
  ParallelRows(record.height, size_t{4} * record.width, [&](int begin, int end) {
    const PixelOperationRecord band = record.Rows(begin, end);
    Tally tally(present.low, present.size(), size_t(band.width) * band.height);
    if (record.isMasked) {
      CountPixels(FirstOf<T>(band), tally.counter(), SecondOf<uint8_t>(band));
    } else {
      CountPixels(FirstOf<T>(band), tally.counter());
    }
    const std::lock_guard lock(mutex);
    tally.MoveInto(totals);
  });
  return totals;
}

// `counts` are those of the values from `first` on; neither end is 0.
KERNEL Moments MomentsOfCounts(std::span<const uint32_t> counts, int first) {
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
void FoldIntoClasses(std::span<const uint32_t> counts, int first, IntegerRange range,
                     std::span<int32_t> classes) {
  auto next = counts.begin();
  for (int64_t c = 0; next != counts.end(); ++c) {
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
  constexpr IntegerRange kAll{kLowest<T>, kHighest<T>};
  IntegerRange range{Saturate<int>(asked.minimum), Saturate<int>(asked.maximum)};
  const bool automatic = sizeof(T) == 2 && range.low == 0 && range.high == 0;
  if (automatic) range = kAll;
  if (sizeof(T) == 1 && range.high == 0) range.high = kAll.high;
  range = {std::max(range.low, kAll.low), std::min(range.high, kAll.high)};

  // Few 16-bit images use their whole range. In a small image, a small table repays the scan.
  IntegerRange present = kAll;
  if (sizeof(T) == 2 && int64_t{record.width} * record.height < 1 << 21) {
    PixelOperationRecord unmasked = record;
    unmasked.isMasked = false;
    PixelValueRange found;
    ThrowIfError(FindPixelValueRange(unmasked, &found));
    present = {int(found.minimum), int(found.maximum)};
  }
  const std::vector<uint32_t> all = CountValues<T>(record, present);

  IntegerRange used{std::max(range.low, present.low), std::min(range.high, present.high)};
  while (used.size() > 0 && all[used.low - present.low] == 0) ++used.low;
  while (used.size() > 0 && all[used.high - present.low] == 0) --used.high;
  if (used.size() == 0) return {};
  if (automatic) range = used;
  const auto counts = std::span(all).subspan(used.low - present.low, used.size());
  FoldIntoClasses(counts, used.low, range, classes);
  return {MomentsOfCounts(counts, used.low), float(range.low), float(range.size())};
}

constexpr int kLanes = 32;  // two cache lines

// Gives a pixel that does not count the class after the last. The moments are without their count.
// An empty mask is none. `scratch` has room for a row in whole blocks of kLanes, and ends in NaN.
KERNEL __attribute__((flatten)) Moments ClassifyFloats(Plane<const float> pixels,
                                                       Plane<const uint8_t> mask,
                                                       PixelValueRange range, int classCount,
                                                       Tally::Counter counter, float* scratch) {
  const float factor = float(classCount) / (range.maximum - range.minimum);
  double sums[kLanes] = {}, squares[kLanes] = {};
  float lows[kLanes], highs[kLanes];
  std::fill_n(lows, kLanes, INFINITY);
  std::fill_n(highs, kLanes, -INFINITY);

  // A block is counted a round after it was classified, so that scalar and vector work overlap.
  alignas(64) int32_t blocks[2][kLanes];
  int32_t *classes = blocks[0], *waiting = blocks[1];
  std::fill_n(waiting, kLanes, classCount);
  for (int y = 0; y < pixels.height; ++y) {
    const int firstCopied = mask.empty() ? pixels.width / kLanes * kLanes : 0;
    LANES for (int x = firstCopied; x < pixels.width; ++x) {
      const float pixel = pixels(x, y);
      scratch[x] = mask.empty() || mask(x, y) ? pixel : NAN;
    }
    for (std::ptrdiff_t x = 0; x < pixels.width; x += kLanes) {
      const float* block = (x < firstCopied ? pixels.row(y) : scratch) + x;
      PrefetchBelow(pixels, x, y);
      PrefetchBelow(pixels, x + kLanes / 2, y);
      LANES_ROLLED for (int i = 0; i < kLanes; ++i) {
        const float pixel = block[i], low = lows[i], high = highs[i];
        const bool counts = (pixel >= range.minimum) & (pixel <= range.maximum);
        const float position = (pixel - range.minimum) * factor;  // NaN in a range of one value
        const int inside = IndexAt(position, classCount - 1);
        classes[i] = counts ? inside : classCount;
        const float term = counts ? pixel : 0, extreme = counts ? pixel : NAN;
        sums[i] += term;
        squares[i] += double{term} * term;
        lows[i] = extreme < low ? extreme : low;
        highs[i] = extreme > high ? extreme : high;
      }
      counter.Count<kLanes>(waiting);
      std::swap(classes, waiting);
    }
  }
  counter.Count<kLanes>(waiting);

  Moments all;
  for (int i = 0; i < kLanes; ++i) all.Add({0, sums[i], squares[i], lows[i], highs[i]});
  return all;
}

Counted CountFloats(const PixelOperationRecord& record, PixelValueRange range,
                    std::span<int32_t> classes) {
  if (range.minimum == 0 && range.maximum == 0) ThrowIfError(FindPixelValueRange(record, &range));

  // Bands of a fixed height fix the order of the sums.
  constexpr int kBandHeight = 32;
  std::vector<Moments> bands(DivideRoundingUp(record.height, kBandHeight));
  std::vector<uint32_t> totals;
  std::mutex mutex;
  ParallelRows(int(bands.size()), size_t{8} * kBandHeight * record.width, [&](int begin, int end) {
    Tally tally(0, classes.size() + 1, size_t(end - begin) * kBandHeight * record.width);
    std::vector<float> scratch(size_t(record.width) + kLanes, NAN);
    for (int i = begin; i < end; ++i) {
      const int top = i * kBandHeight, height = std::min(kBandHeight, record.height - top);
      const PixelOperationRecord band = record.Rows(top, top + height);
      bands[i] = ClassifyFloats(FirstOf<float>(band), MaskPlaneOf(band), range, int(classes.size()),
                                tally.counter(), scratch.data());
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
    ThrowUnless(pixelCount <= INT32_MAX, kSignedCountTooLarge);
    classCount = std::clamp(classCount, 1, image->type == OVRA_IMAGE_U8 ? 256 : INT32_MAX);
    report.histogram.Resize(classCount);
    const std::span<int32_t> classes(report.histogram);
    std::ranges::fill(classes, 0);

    Counted counted;
    if (pixelCount > 0 && image->type == OVRA_IMAGE_FLOAT) {
      counted = CountFloats(record, range, classes);
    } else if (pixelCount > 0) {
      ForIntegerType(image->type, [&]<class P>(P) {
        counted = CountIntegers<ValueOf<P>>(record, range, classes);
      });
    }

    const Moments& moments = counted.moments;
    const auto ifAny = [&](double value) { return moments.count > 0 ? float(value) : 0; };
    report.min = ifAny(moments.minimum);
    report.max = ifAny(moments.maximum);
    report.start = ifAny(counted.start);
    report.width = ifAny(counted.span / float(classCount));
    report.mean = ifAny(moments.Mean());
    report.stdDev = ifAny(std::fmax(moments.Deviation(), 0));
    report.numPixels = int32_t(moments.count);
  });
}
