// The matchers' scratch memory, and their loops over it.
#pragma once

#include "platform/kernels/numbers.h"
#include "platform/services/runtime/large_lists.h"

namespace Stereo {

inline constexpr int kBlock = 32;

// Calls body(i) up to `count` rounded up to whole blocks, which spares short loops their tails.
template <class Body>
KERNEL_INLINE void InBlocks(ptrdiff_t count, Body body) {
  for (ptrdiff_t first = 0; first < count; first += kBlock) {
    LANES_ROLLED for (int i = 0; i < kBlock; ++i) body(first + i);
  }
}

// Rows that start on cache lines, with room for a block behind each.
template <class T>
class WorkRows {
 public:
  // Not initialised.
  WorkRows(size_t width, size_t rows)
      : step_(DivideRoundingUp(width + kBlock, kLine) * kLine),
        storage_(NewLargeArray<T>(step_ * rows + kLine)),
        first_(storage_.get() + -reinterpret_cast<uintptr_t>(storage_.get()) / sizeof(T) % kLine) {}
  WorkRows(size_t width, size_t rows, T value) : WorkRows(width, rows) {
    std::fill_n(first_, step_ * rows, value);
  }

  KERNEL_INLINE T* operator[](size_t row) const { return first_ + row * step_; }

 private:
  static constexpr size_t kLine = 64 / sizeof(T);
  size_t step_;
  LargeArray<T> storage_;
  T* first_;
};

// Sums of an odd number of neighbours along a row, from sums of 3, 9, 27 and so on.
template <class T>
class WindowSums {
 public:
  WindowSums(int window, int count) : window_(window), levels_(count + window, kLevels, 0) {}

  // out[i] = in[i] + ... + in[i + window - 1]. Both rows have room for a further block.
  KERNEL_INLINE void operator()(const T* in, T* out, int count) const {
    const T* terms[2 * kLevels + 3];
    int termCount = 0, covered = 0;
    for (int span = 1, level = 0;; span *= 3, ++level) {
      const int spans = (window_ - covered) / span, taken = spans <= 3 ? spans : spans % 3;
      for (int i = 0; i < taken; ++i, covered += span) terms[termCount++] = in + covered;
      if (covered == window_) break;
      AddThree(in, in + span, in + 2 * span, levels_[level], count + window_ - 3 * span);
      in = levels_[level];
    }
    // Odd spans make an odd window in odd numbers only.
    for (int i = 1; i < termCount; i += 2)
      AddThree(i == 1 ? terms[0] : out, terms[i], terms[i + 1], out, count);
  }

 private:
  static constexpr int kLevels = 4;  // for windows up to 255

  static KERNEL_INLINE void AddThree(const T* a, const T* b, const T* c, T* sum, int count) {
    InBlocks(count, [=](ptrdiff_t i) { sum[i] = T(a[i] + b[i] + c[i]); });
  }

  int window_;
  WorkRows<T> levels_;
};

// `row` with its ends repeated.
template <class T>
KERNEL_INLINE void PadRow(const uint8_t* row, int width, int before, int after, T* padded) {
  std::fill_n(padded, before, row[0]);
  LANES for (int x = 0; x < width; ++x) padded[before + x] = row[x];
  std::fill_n(padded + before + width, after, row[width - 1]);
}

}  // namespace Stereo
