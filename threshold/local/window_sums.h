// The sums of the pixels, and of their squares, in the window of each pixel of a row. They are
// exact, so a band of rows may start anywhere.
#pragma once

#include <algorithm>
#include <cstring>
#include <numeric>
#include <vector>

#include "platform/kernels/kernel.h"

// Where the windows lie along one axis. They never leave the image.
struct WindowTrack {
  int size;
  int lead;  // by how much a window starts before its pixel
  // An odd size may stop one pixel short of the image's end, and any size over columns one more.
  int lastStart;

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

// out[i] = out[i - 1] + entering[i] - leaving[i], from `sum` on. No compiler vectorises this by
// itself, and it would take most of the time.
template <class Sum>
void RunningSums(Sum sum, const Sum* leaving, const Sum* entering, int count, Sum* out) {
  int i = 0;
  if constexpr (sizeof(Sum) == 4) {
    using Four [[gnu::vector_size(16)]] = uint32_t;
    Four before = Four{} + sum;
    for (; i <= count - 4; i += 4) {
      Four changes, left;
      std::memcpy(&changes, entering + i, sizeof changes);
      std::memcpy(&left, leaving + i, sizeof left);
      changes -= left;
      changes += __builtin_shufflevector(Four{}, changes, 3, 4, 5, 6);
      changes += __builtin_shufflevector(Four{}, changes, 2, 3, 4, 5);
      const Four sums = before + changes;
      std::memcpy(out + i, &sums, sizeof sums);
      before += __builtin_shufflevector(changes, changes, 3, 3, 3, 3);
    }
    sum = before[0];
  }
  for (; i < count; ++i) out[i] = sum += entering[i] - leaving[i];
}

// Sum holds the sum of one window; on the way it may wrap around.
template <class T, class Sum, bool kSquares>
class WindowSums {
 public:
  WindowSums(Plane<const T> pixels, WindowTrack columns, WindowTrack rows)
      : pixels_(pixels),
        columns_(columns),
        rows_(rows),
        storage_(size_t{kRowCount} * pixels.width) {}

  // Rows come one after the other, downwards and without gaps.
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
    SumAlongRow(Row(kColumns), Row(kWindows));
    if constexpr (kSquares) SumAlongRow(Row(kColumnSquares), Row(kWindowSquares));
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

  void SumAlongRow(const Sum* columns, Sum* windows) const {
    const int size = columns_.size, lead = columns_.lead, steps = columns_.lastStart;
    std::fill_n(windows, lead + 1, std::reduce(columns, columns + size));
    RunningSums(windows[lead], columns, columns + size, steps, windows + lead + 1);
    std::fill(windows + lead + steps + 1, windows + pixels_.width, windows[lead + steps]);
  }

  Plane<const T> pixels_;
  WindowTrack columns_, rows_;
  int top_ = -1;
  std::vector<Sum> storage_;
};
