#include "filters/window/diffusion.h"

#include <algorithm>
#include <vector>

#include "frame/objects/image_holder.h"
#include "frame/parallel.h"
#include "platform/services/images/pixel_types.h"

namespace {

// Smaller sources are refused. A pass itself would do with a border of 1.
constexpr int kBorderNeeded = 3, kShortestSide = 4;
constexpr size_t kCostOfPixel = 32;  // for sharing out the rows: speed alone depends on it

// How far a neighbour moves a pixel, for each difference that two values of a type can have. Entry
// range + d is for a pixel that lies d above its neighbour, and is negative: the pixel comes down.
std::vector<float> MovesByDifference(int range, double rate, double threshold) {
  std::vector<float> moves(2 * range + 1);
  const double square = threshold * threshold;
  for (int step = 1; step <= range; ++step) {
    const double d = step;
    const auto rise = float(d * rate * square / (d * d + square));
    moves[range - step] = rise;
    moves[range + step] = -rise;
  }
  return moves;
}

// out(x, y) is the new value of in(x * stride, y * stride). `moves` points to the entry for equal
// pixels.
template <class T>
void Diffuse(Plane<const T> in, Plane<T> out, int stride, const float* moves) {
  ParallelRows(out.height, out.width * kCostOfPixel, [&](int begin, int end) {
    const std::ptrdiff_t step = in.step;
    for (int y = begin; y < end; ++y) {
      const T* at = in.row(y * stride);
      for (T& result : out.line(y)) {
        const int pixel = *at;
        // The last bits depend on the order of the terms.
        const float moved = moves[pixel - at[1]] + moves[pixel - at[-1]] +
                            moves[pixel - at[-step]] + moves[pixel - at[step]] + float(pixel);
        // To the nearest integer. A cast truncates towards 0, so what is cast must not be negative.
        const double above = Limited<double>(moved, kLowest<T>, kHighest<T>) + 0.5 - kLowest<T>;
        result = T(int(above) + kLowest<T>);
        at += stride;
      }
    }
  });
}

// The passes go to and fro between two working images, and the last one goes to the result.
template <class P>
void RunPasses(const GRImage_struct* source, GRImage_struct* result, double rate, int threshold,
               int passes, bool halves) {
  constexpr int kRange = kHighest<ValueOf<P>> - kLowest<ValueOf<P>>;
  const std::vector<float> moves = MovesByDifference(kRange, rate, threshold);
  const AutoGRImage first(P::kType, 0, 0, /*border=*/1), second(P::kType, 0, 0, /*border=*/1);
  GRImage_struct *from = first, *to = second;
  ThrowIfError(CopyImagePixels(source, from));
  for (int pass = 1; pass <= passes; ++pass) {
    const bool isLast = pass == passes;
    if (isLast) to = result;
    const int stride = isLast && halves ? 2 : 1;
    ThrowIfError(ResizeImage(to, DivideRoundingUp(source->width, stride),
                             DivideRoundingUp(source->height, stride)));
    ThrowIfError(MirrorBorder(from));
    Diffuse(PixelsOf<P>(from), WritablePixelsOf<P>(to), stride, &moves[kRange]);
    std::swap(from, to);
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
        RunPasses<P>(source, result, rate, threshold, passes, halves);
        TakeBitDepth(source, result);
      });
    });
  });
}
