/*
 * Smooths an integer image in passes: each pixel moves towards its four neighbours by amounts
 * looked up by difference, so that small steps are evened out and large ones mostly stay.
 * NonLinearFilterImpl checks the arguments, and RunPasses then alternates between two scratch
 * images and writes the last pass, at half size if asked, to the result. Errors thrown on the way
 * come back as a Status.
 */
#include "filters/linear/diffusion.h"

#include <cmath>
#include <vector>

#include "frame/objects/image_holder.h"
#include "frame/parallel.h"
#include "platform/services/images/pixel_types.h"

namespace {

constexpr int kBorderNeeded = 3, kShortestSide = 4;
constexpr size_t kCostOfPixel = 32;

// Entry range + d is what a neighbour adds to a pixel that lies d above it.
std::vector<float> FluxTable(int range, double rate, double threshold) {
  std::vector<float> table(2 * range + 1);
  const double square = threshold * threshold;
  // Difference 0 keeps its entry of 0, and starting at 1 avoids 0 / 0 when the threshold is 0.
  // With rate 0.25 and threshold 10, d = 10 gives 10 * 0.25 * 100 / 200 = 1.25, the largest flux;
  // beyond the threshold it falls again.
  for (int step = 1; step <= range; ++step) {
    const double d = step;
    table[range - step] = float(d * rate * square / (d * d + square));
    table[range + step] = -table[range - step];
  }
  return table;
}

// out(x, y) is the new value of in(x * stride, y * stride).
template <class T>
void Diffuse(Plane<const T> in, Plane<T> out, int stride, const float* flux) {
  ParallelRows(out.height, out.width * kCostOfPixel, [&](int begin, int end) {
    const std::ptrdiff_t step = in.step;
    for (int y = begin; y < end; ++y) {
      const T* at = in.row(y * stride);
      for (T& result : out.line(y)) {
        const int p = *at;
        // `flux` points at the middle of the table, so negative differences are valid indices.
        const float moved = flux[p - at[1]] + flux[p - at[-1]] + flux[p - at[-step]] +
                            flux[p - at[step]] + float(p);
        // Above the type's lowest value, truncation rounds down.
        const double above = Limited<double>(moved, kLowest<T>, kHighest<T>) + 0.5 - kLowest<T>;
        // For a signed 16-bit pixel, -3.7 becomes 32764.8, then 32764, and ends as -4; int(-3.7 +
        // 0.5) would give -3.
        result = T(int(above) + kLowest<T>);
        at += stride;
      }
    }
  });
}

template <class P>
void RunPasses(const GRImage_struct* source, GRImage_struct* result, double rate, int threshold,
               int passes, int lastStride) {
  constexpr int kRange = kHighest<ValueOf<P>> - kLowest<ValueOf<P>>;
  const std::vector<float> table = FluxTable(kRange, rate, threshold);
  const AutoGRImage first(P::kType, 0, 0, /*border=*/1), second(P::kType, 0, 0, /*border=*/1);
  GRImage_struct *from = first, *to = second;
  ThrowIfError(CopyImagePixels(source, from));
  for (int left = passes; left > 0; --left, std::swap(from, to)) {
    const int stride = left == 1 ? lastStride : 1;
    // Only the last pass may shrink the image, as the earlier ones feed the next pass at full
    // size. Width 5 at stride 2 gives 3 columns, from 0, 2 and 4.
    if (left == 1) to = result;
    ThrowIfError(ResizeImage(to, DivideRoundingUp(source->width, stride),
                             DivideRoundingUp(source->height, stride)));
    // Needed before each pass: edge pixels read one pixel outside, and Diffuse does not write the
    // border.
    ThrowIfError(MirrorBorder(from));
    Diffuse(PixelsOf<P>(from), WritablePixelsOf<P>(to), stride, &table[kRange]);
  }
}

}  // namespace

Status NonLinearFilterImpl(const GRImage_struct* source, GRImage_struct* destination, double rate,
                           int threshold, int passes, bool halves) {
  return StatusOf([&] {
    ThrowUnless(source && destination, kNotAnImage);
    ForIntegerType(source->type, [&]<class P>(P) {
      ThrowUnless(rate >= 0 && threshold >= 0 && passes >= 1, kInternalError);
      ThrowUnless(destination->type == source->type, kTypesDiffer);
      ThrowUnless(source->border >= kBorderNeeded, kBorderTooSmall);
      ThrowUnless(std::min(source->width, source->height) >= kShortestSide, kSizesDiffer);
      WriteApart(source, destination, [&](GRImage_struct* result) {
        RunPasses<P>(source, result, rate, threshold, passes, halves ? 2 : 1);
      });
    });
  });
}
