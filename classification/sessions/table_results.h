// Tables that C callers index as table[row][column].
#pragma once

#include "frame/calls/results.h"
#include "platform/kernels/numbers.h"

namespace Classification {

// One block: the pointers to the rows, and behind them the cells.
template <class T>
CallerResult<T*> NewTable(size_t rows, size_t columns) {
  static_assert(alignof(T) <= alignof(T*));
  auto table = NewResult<T*>(rows + DivideRoundingUp(rows * columns * sizeof(T), sizeof(T*)));
  T* first = reinterpret_cast<T*>(table.get() + rows);
  for (size_t row = 0; row < rows; ++row) table.get()[row] = first + row * columns;
  return table;
}

template <class T>
CallerResult<T*> TableForCaller(std::span<const T> cells, size_t rows) {
  CallerResult<T*> table = NewTable<T>(rows, rows > 0 ? cells.size() / rows : 0);
  if (rows > 0) std::ranges::copy(cells, *table);
  return table;
}

}  // namespace Classification
