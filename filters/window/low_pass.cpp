/*
 * Replaces a pixel by the mean of the others in its window when it deviates too far from that
 * mean. Integer pixels take the mean from box sums, with the pixel itself subtracted; float pixels
 * add up their neighbours afresh for each window. Both end in PixelOrMean.
 */
#include "filters/window/low_pass.h"

#include <cmath>

#include "filters/window/box_sums.h"
#include "platform/kernels/window.h"

namespace {

template <class T>
KERNEL_INLINE T PixelOrMean(T pixel, T mean, float tolerance) {
  // With a mean of 100, a pixel of 120 deviates by 20 percent: a tolerance of 20 keeps it, one of
  // 19 makes it 100. A mean of 0 is replaced by 1 as the divisor.
  const float deviation = float((mean - pixel) * 100) / (mean != 0 ? float(mean) : 1);
  return std::abs(deviation) <= tolerance ? pixel : mean;
}

template <class T>
void LowPass(Plane<const T> in, Plane<T> out, Window window, float tolerance) {
  // Not 0, because LowPassImpl copies windows of one pixel instead of filtering them.
  const auto neighbours = double(window.area() - 1);
  MapBoxSums(in, out, window, [=](double sum, T pixel) {
    return PixelOrMean(pixel, T(int32_t((sum - pixel) / neighbours)), tolerance);
  });
}

// A running sum would keep the rounding errors, and the NaN, of pixels that have left the window.
void LowPass(Plane<const float> in, Plane<float> out, Window window, float tolerance) {
  const std::vector<float> ones(window.width, 1);
  // A step of 0 makes every row of the box read the same ones.
  const Plane<const float> box{ones.data(), 0, window.width, window.height};
  auto taps = TapsOf<float>(box, in.step, ZeroWeights::kKeep);
  // Takes the pixel itself out of its mean. This must precede FoldWindows, whose divisor is the
  // number of taps left.
  std::erase_if(taps, [](const auto& tap) { return tap.offset == 0; });
  FoldWindows(
      in, out, taps, 0.f, [](float sum, float pixel, float) { return sum + pixel; },
      [neighbours = float(taps.size())](float sum) { return sum / neighbours; });
  const auto choose = [=](float pixel, float mean) { return PixelOrMean(pixel, mean, tolerance); };
  // `out` holds the means until now and `in` must still hold the pixels, so the two can't share
  // memory.
  MapPixels(out, choose, in, out);
}

}  // namespace

Status LowPassImpl(GRImage_struct* source, const GRImage_struct* mask, GRImage_struct* destination,
                   int width, int height, float tolerance) {
  return StatusOf([&] {
    const Window window(width, height);
    PrepareWindowSource(source, window.reach());
    tolerance = std::abs(std::min(tolerance, 100.f));
    FilterUnderMask(source, mask, destination, [&](const PixelOperationRecord& record) {
      if (window.area() == 1) return CopyRecord(record);
      FilterBands(record, /*cost=*/16,
                  [&](auto in, auto out) { LowPass(in, out, window, tolerance); });
    });
  });
}
