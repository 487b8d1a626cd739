/*
 * Applies several ranges to a grey image in the order given, so that a later range overwrites what
 * an earlier one decided. Integer pixels go through a table with the result for every value, while
 * float pixels are tested against each range in short runs, with the rows shared out in parallel.
 * Both ways begin with zeros, which is what a pixel outside all ranges keeps. MultithresholdImpl
 * checks the images and prepares the destination before it picks the way.
 */
#include "threshold/multithreshold.h"

#include <algorithm>
#include <vector>

#include "frame/objects/image_holder.h"
#include "frame/parallel.h"
#include "operators/levels/lookup.h"
#include "platform/services/images/pixel_types.h"
#include "platform/services/regions/rectangles.h"

namespace {

using Ranges = std::span<const ThresholdRange>;

constexpr int kRun = 1024;  // pixels; only speed depends on it

// `out` may be `in`.
void ThresholdRun(Plane<const float> in, Plane<float> out, Ranges ranges) {
  // Results gather here and not in `out`, which may be `in`: every range must test the original
  // pixels, not what an earlier range wrote. A part may be at most kRun wide. NaN fails both
  // comparisons below and so stays 0.
  float run[kRun] = {};
  const Plane<float> results{run, 0, in.width, 1};
  for (const ThresholdRange range : ranges) {
    const auto decide = [range](float pixel, float before) {
      const float inside = range.useNewValue ? range.newValue : pixel;
      return (pixel >= range.rangeMin) & (pixel <= range.rangeMax) ? inside : before;
    };
    // `before` is read from the same place the result goes to, so a pixel outside this range keeps
    // its earlier result.
    MapPixels(results, decide, in, results);
  }
  std::copy_n(run, in.width, out.row(0));
}

void ThresholdFloats(Plane<const float> in, Plane<float> out, Ranges ranges) {
  ParallelRows(in.height, 2 * sizeof(float) * in.width * ranges.size(), [&](int begin, int end) {
    for (int y = begin; y < end; ++y) {
      for (int x = 0; x < in.width; x += kRun) {
        // The last run of a row may be shorter: a width of 2500 gives runs of 1024, 1024 and 452
        // pixels.
        const RectBounds run{x, y, std::min(x + kRun, in.width), y + 1};
        ThresholdRun(PartOf(in, run), PartOf(out, run), ranges);
      }
    }
  });
}

template <class T>
void ThresholdIntegers(const GRImage_struct* source, GRImage_struct* destination, Ranges ranges) {
  // Indexed by the pixel's 16 bits, so -1 lies at 65535. Values that no range holds stay 0.
  std::vector<int16_t> table(LookupTableSize(source->type));
  bool allReplace = true;
  T largest = 0;
  for (const ThresholdRange& range : ranges) {
    // Saturating brings the range into the type: for U8, 200 to 300 becomes 200 to 255.
    const T newValue = Saturate<T>(range.newValue), last = Saturate<T>(range.rangeMax);
    // The counter is an int because `last` may be the largest T, where a T would wrap around and
    // never pass it. A range whose ends are swapped runs zero times.
    for (int value = Saturate<T>(range.rangeMin); value <= last; ++value)
      table[uint16_t(value)] = int16_t(range.useNewValue ? newValue : value);
    allReplace &= range.useNewValue != 0;
    largest = std::max(largest, newValue);
  }
  ThrowIfError(
      ApplyLookupTable16Kernel(RecordUnderMask(source, nullptr, destination), table.data()));
  // If every range replaces, the results are 0 or one of the new values, so `largest` bounds them
  // without a look at the pixels. A range that keeps its pixels gives no such bound.
  if (allReplace) ThrowIfError(FitBitDepthToValue(destination, largest));
}

}  // namespace

Status MultithresholdImpl(const GRImage_struct* source, GRImage_struct* destination,
                          Ranges ranges) {
  return StatusOf([&] {
    // Must come first, as the next checks read both types.
    ThrowUnless(source && destination, kNotAnImage);
    ThrowUnless(IsGrey(source->type), kTypeNotSupported);
    ThrowUnless(destination->type == source->type, kTypesDiffer);
    PrepareDestination(source, destination);
    if (ranges.empty()) return ThrowIfError(CopyImagePixels(source, destination));
    if (source->type == OVRA_IMAGE_FLOAT) {
      return ThresholdFloats(PixelsOf<PixelFloat32>(source),
                             WritablePixelsOf<PixelFloat32>(destination), ranges);
    }
    ForIntegerType(source->type,
                   [&]<class P>(P) { ThresholdIntegers<ValueOf<P>>(source, destination, ranges); });
  });
}
