// The sums of the pixels, and of their squares, in the window of each pixel of a row. They are
// exact, so a band of rows may start anywhere.
#pragma once

#include <algorithm>
#include <vector>

#include "platform/kernels/kernel.h"

// Where the windows lie along one axis. They never leave the image.
struct WindowTrack {
  int size;
  int lead;       // by how much a window starts before its pixel
  int lastStart;  // which an odd size keeps one short of the image's end

  static WindowTrack OverColumns(int size, int width) {
    const int half = size - size / 2;
    return {size, half, std::max(width - 2 * half - 1, 0)};
  }
  static WindowTrack OverRows(int size, int height) {
    const int half = size - size / 2;
    return {size, half - 1, std::max(height - 2 * half, 0)};
  }
  int StartOf(int position) const { return std::clamp(position - lead, 0, lastStart); }
};

// Sum holds the sum of one window; on the way it may wrap around.
template <class T, class Sum, bool kSquares>
class WindowSums {
 public:
  WindowSums(Plane<const T> pixels, WindowTrack columns, WindowTrack rows)
      : pixels_(pixels),
        columns_(columns),
        rows_(rows),
        storage_(size_t{kRowCount} * pixels.width) {}

  // Rows come in rising order.
  void MoveTo(int y) {
    const int top = rows_.StartOf(y);
    if (top == top_) return;
    if (top_ < 0) {
      const std::vector<T> nothing(pixels_.width);
      for (int i = 0; i < rows_.size; ++i) Exchange(nothing.data(), pixels_.row(top + i));
    } else {
      Exchange(pixels_.row(top_), pixels_.row(top_ + rows_.size));
    }
    top_ = top;
    SumAlongRow();
  }

  Plane<const Sum> sums() { return {Row(kWindows), 0, pixels_.width, 1}; }
  Plane<const Sum> squares() requires kSquares {
    return {Row(kWindowSquares), 0, pixels_.width, 1};
  }

 private:
  enum { kColumns, kWindows, kColumnSquares, kWindowSquares, kRowCount = kSquares ? 4 : 2 };

  Sum* Row(int which) { return storage_.data() + size_t(which) * pixels_.width; }

  KERNEL static void ExchangeInColumns(const T* leaving, const T* entering, int width, Sum* sums,
                                       Sum* squares) {
    LANES for (int x = 0; x < width; ++x) {
      const int change = entering[x] - leaving[x];
      sums[x] += Sum(change);
      if constexpr (kSquares) squares[x] += Sum(change) * Sum(entering[x] + leaving[x]);
    }
  }
  void Exchange(const T* leaving, const T* entering) {
    ExchangeInColumns(leaving, entering, pixels_.width, Row(kColumns), Row(kColumnSquares));
  }

  void SumAlongRow() {
    const int size = columns_.size, lead = columns_.lead, last = lead + columns_.lastStart;
    for (const int which : {kColumns, kColumnSquares}) {
      if (which == kRowCount) break;
      const Sum* const columns = Row(which);
      Sum* const windows = Row(which + 1);
      Sum sum = 0;
      for (int x = 0; x < size; ++x) sum += columns[x];
      std::fill_n(windows, lead + 1, sum);
#pragma GCC unroll 8
      for (std::ptrdiff_t start = 0; start < last - lead; ++start)
        windows[lead + 1 + start] = sum += columns[start + size] - columns[start];
      std::fill(windows + last, windows + pixels_.width, sum);
    }
  }

  Plane<const T> pixels_;
  WindowTrack columns_, rows_;
  int top_ = -1;
  std::vector<Sum> storage_;
};
