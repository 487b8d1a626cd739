/*
 * Finds the smallest and largest value of a grey image, perhaps under a mask, and tests whether an
 * image is all zero. For the range, threads take bands of rows, reduce each to its extremes and
 * merge these under a lock. If no pixel counts, the result is a reversed range, minimum above
 * maximum, which callers can test for.
 */
#include "operators/statistics/pixel_range.h"

#include <mutex>

#include "frame/parallel.h"
#include "operators/pixelwise/pixel_rows.h"

namespace {

constexpr PixelValueRange kNoIntegers{0x1p31f, -0x1p31f};

// Starts reversed, so merging one that has seen no pixel changes nothing.
template <class T>
struct Extremes {
  T low = kHighest<T>, high = kLowest<T>;

  KERNEL_INLINE void Add(T otherLow, T otherHigh) {
    low = std::min(low, otherLow);
    high = std::max(high, otherHigh);
  }
};

// `masks` is one mask or none. Each lane keeps its own extremes, as floats vectorise no other way.
template <class T, class... Masks>
KERNEL __attribute__((flatten)) Extremes<T> ExtremesOf(Plane<const T> pixels, Masks... masks) {
  constexpr int kLanes = 256;
  constexpr Extremes<T> kNone;
  alignas(64) T low[kLanes], high[kLanes];
  std::fill_n(low, kLanes, kNone.low);
  std::fill_n(high, kLanes, kNone.high);
  for (int y = 0; y < pixels.height; ++y) {
    for (std::ptrdiff_t x = 0; x < pixels.width; x += kLanes) {
      // A row of 600 pixels is taken as 256, 256 and 88; the short block updates the first 88
      // lanes and leaves the rest alone.
      const int count = int(std::min<std::ptrdiff_t>(kLanes, pixels.width - x));
      LANES for (int i = 0; i < count; ++i) {
        const T pixel = pixels.row(y)[x + i], lowSoFar = low[i], highSoFar = high[i];
        // Without a mask the pack is empty, and a fold over && is then true, so each pixel counts.
        const bool counts = ((masks.row(y)[x + i] != 0) && ...);
        // A masked pixel is swapped for the starting value, which can win no comparison; this
        // avoids a branch in the loop. A NaN pixel loses both comparisons as well.
        const T forLow = counts ? pixel : kNone.low, forHigh = counts ? pixel : kNone.high;
        low[i] = forLow < lowSoFar ? forLow : lowSoFar;
        high[i] = forHigh > highSoFar ? forHigh : highSoFar;
      }
    }
  }
  Extremes<T> all;
  for (int i = 0; i < kLanes; ++i) all.Add(low[i], high[i]);
  return all;
}

template <class T>
PixelValueRange RangeOf(const PixelOperationRecord& record) {
  Extremes<T> all;
  std::mutex mutex;
  ParallelRows(record.height, record.width * sizeof(T), [&](int begin, int end) {
    const PixelOperationRecord band = record.Rows(begin, end);
    const Extremes<T> found = record.isMasked
                                  ? ExtremesOf(FirstOf<T>(band), SecondOf<uint8_t>(band))
                                  : ExtremesOf(FirstOf<T>(band));
    const std::lock_guard lock(mutex);
    all.Add(found.low, found.high);
  });
  // 16-bit images without a counted pixel share one reversed pair, whether signed or not; other
  // types return their own reversed starting values.
  if (sizeof(T) == 2 && all.low > all.high) return kNoIntegers;
  return {all.low + 0.f, all.high + 0.f};  // which of -0 and +0 came first must not show
}

// Collects the bits of a whole row before testing them, which keeps the inner loop free of
// branches; the search ends at the first row with a significant bit.
template <class T>
KERNEL bool AllZero(Plane<const T> pixels, T significantBits) {
  for (int y = 0; y < pixels.height; ++y) {
    T bits = 0;
    for (int x = 0; x < pixels.width; ++x) bits |= pixels(x, y);
    if (bits & significantBits) return false;
  }
  return true;
}

}  // namespace

Status FindPixelValueRange(const PixelOperationRecord& record, PixelValueRange* range) {
  if (record.isMasked) {
    // The mask is read as bytes later on, so another type must be turned away before the scan.
    if (record.secondType != OVRA_IMAGE_U8) return kTypeNotSupported;
    if (!IsGrey(record.firstType)) *range = kNoIntegers;
  }
  return StatusOf([&] {
    ForGreyType(record.firstType, [&]<class P>(P) { *range = RangeOf<ValueOf<P>>(record); });
  });
}

PixelValueRange PixelValueRangeOf(const GRImage_struct* image, const GRImage_struct* mask) {
  PixelValueRange range;
  ThrowIfError(FindPixelValueRange(RecordUnderMask(image, mask), &range));
  return range;
}

// 8-bit images get the full 0 to 255 without a scan. A reversed range, as from a mask that covers
// nothing, is replaced by the default one.
PixelValueRange OutputRangeOf(const PixelOperationRecord& record) {
  PixelValueRange range{0, 255};
  if (record.firstType != OVRA_IMAGE_U8) ThrowIfError(FindPixelValueRange(record, &range));
  return range.minimum <= range.maximum ? range : PixelValueRange{};
}

Status IsImageEmptyImpl(const GRImage_struct* image, int32_t* isEmpty) {
  if (!IsGrey(image->type)) return kTypeNotSupported;
  const PixelOperationRecord record = RecordOf({}, image, nullptr, nullptr);
  // Floats are tested as raw 32-bit words. Dropping the sign bit lets -0, stored as 0x80000000,
  // pass for zero, while a NaN still has bits set.
  constexpr uint32_t kAllButSign = 0x7FFFFFFF;
  *isEmpty = image->type == OVRA_IMAGE_FLOAT ? AllZero(FirstOf<uint32_t>(record), kAllButSign)
                                             : AllZero(FirstOf<uint8_t>(record), uint8_t{0xFF});
  return kSuccess;
}
