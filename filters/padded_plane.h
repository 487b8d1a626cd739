// Work space for algorithms that walk from pixel to pixel.
#pragma once

#include <algorithm>
#include <array>

#include "platform/kernels/kernel.h"
#include "platform/services/images/pixel_buffer.h"
#include "platform/services/runtime/large_lists.h"

// Cells that start with any value, amid a margin of 0. A place is the index of a cell, the margin
// included; it is the same in all planes of one size and margin.
template <class T>
class PaddedPlane {
 public:
  using Place = uint32_t;

  PaddedPlane(int width, int height, int margin = 1)
      : width_(width), height_(height), margin_(margin), step_(Place(width) + 2 * margin) {
    const uint64_t count = uint64_t{step_} * (uint64_t(height) + 2 * margin);
    ThrowUnless(count <= UINT32_MAX, kCountTooLarge);
    block_ = NewLargeArray<std::byte>(count * sizeof(T) + kRowAlignment);
    cells_ = reinterpret_cast<T*>(block_.get() + (-uintptr_t(block_.get()) & (kRowAlignment - 1)));
    ClearMargin();
  }

  Place PlaceOf(int x, int y) const { return (y + margin_) * step_ + (x + margin_); }
  int ColumnOf(Place place) const { return int(place % step_) - margin_; }
  int RowOf(Place place) const { return int(place / step_) - margin_; }
  // What is added to a place for this move; it may wrap around.
  Place Move(int dx, int dy) const { return dy * step_ + dx; }
  // To the eight neighbours, row by row.
  std::array<Place, 8> Around() const {
    return {Move(-1, -1), Move(0, -1), Move(1, -1), Move(-1, 0),
            Move(1, 0),   Move(-1, 1), Move(0, 1),  Move(1, 1)};
  }

  T& operator[](Place place) const { return cells_[place]; }
  T* cells() const { return cells_; }
  Plane<T> plane() const { return Shifted(0, 0); }
  // Shows each pixel its neighbour.
  Plane<T> Shifted(int dx, int dy) const {
    return {cells_ + PlaceOf(dx, dy), step_, width_, height_};
  }

 private:
  void ClearMargin() {
    for (int y = -margin_; y < height_ + margin_; ++y) {
      T* const row = cells_ + PlaceOf(-margin_, y);
      const bool isInside = y >= 0 && y < height_;
      std::fill_n(row, isInside ? margin_ : step_, T{});
      std::fill_n(row + step_ - margin_, margin_, T{});
    }
  }

  int width_, height_, margin_;
  Place step_;
  LargeArray<std::byte> block_;
  T* cells_;  // on a cache line
};
