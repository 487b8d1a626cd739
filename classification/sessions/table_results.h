// Square tables that C callers index as table[row][column].
#pragma once

#include "frame/calls/results.h"

namespace Classification {

// One block: the pointers to the rows, and behind them the cells.
template <class T>
CallerResult<T*> TableForCaller(std::span<const T> cells, size_t side) {
  static_assert(alignof(T) <= alignof(T*));
  CallerResult<T*> rows = NewResult<T*>(side + (cells.size_bytes() + sizeof(T*) - 1) / sizeof(T*));
  T* first = reinterpret_cast<T*>(rows.get() + side);
  std::copy(cells.begin(), cells.end(), first);
  for (size_t row = 0; row < side; ++row) rows.get()[row] = first + row * side;
  return rows;
}

}  // namespace Classification
