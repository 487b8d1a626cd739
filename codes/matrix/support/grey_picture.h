// The 8-bit pictures on which the readers of PDF417 and first-generation Data Matrix work.
#pragma once

#include <algorithm>
#include <cstdint>

#include "frame/parallel.h"
#include "platform/kernels/kernel.h"
#include "platform/services/runtime/large_lists.h"

using GreyView = Plane<const uint8_t>;

// Owns its pixels, which start black and have no gaps between the rows.
class GreyPicture {
 public:
  GreyPicture() = default;
  GreyPicture(int width, int height)
      : width_(width), height_(height), pixels_(size_t(width) * size_t(height)) {}
  explicit GreyPicture(GreyView source) : GreyPicture(source.width, source.height) {
    for (int y = 0; y < height_; ++y) std::ranges::copy(source.line(y), row(y));
  }

  int width() const { return width_; }
  int height() const { return height_; }
  uint8_t* row(int y) { return pixels_.data() + ptrdiff_t{y} * width_; }
  uint8_t& operator()(int x, int y) { return row(y)[x]; }
  std::span<uint8_t> pixels() { return pixels_; }
  GreyView view() const { return {pixels_.data(), width_, width_, height_}; }
  operator GreyView() const { return view(); }

 private:
  int width_ = 0, height_ = 0;
  LargeVector<uint8_t> pixels_;
};

// The top left pixel of every whole block of `step` x `step`.
inline GreyPicture SubsampleImage(GreyView source, int step) {
  const int width = source.width / step;
  GreyPicture reduced(width, source.height / step);
  const auto takeEvery = [](int stride, const uint8_t* in, std::span<uint8_t> out) {
    for (uint8_t& pixel : out) pixel = *in, in += stride;
  };
  ParallelRows(reduced.height(), source.width, [&](int begin, int end) {
    for (int y = begin; y < end; ++y)
      takeEvery(step, source.row(y * step), {reduced.row(y), size_t(width)});
  });
  return reduced;
}
