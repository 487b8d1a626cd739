// Tables that C callers index as table[row][column].
#pragma once

#include "frame/calls/results.h"

namespace Classification {

// One block: the pointers to the rows, and behind them the cells.
template <class T>
CallerResult<T*> TableForCaller(std::span<const T> cells, size_t rowCount) {
  static_assert(alignof(T) <= alignof(T*));
  CallerResult<T*> rows =
      NewResult<T*>(rowCount + (cells.size_bytes() + sizeof(T*) - 1) / sizeof(T*));
  T* first = reinterpret_cast<T*>(rows.get() + rowCount);
  std::copy(cells.begin(), cells.end(), first);
  for (size_t row = 0; row < rowCount; ++row)
    rows.get()[row] = first + row * (cells.size() / rowCount);
  return rows;
}

}  // namespace Classification
