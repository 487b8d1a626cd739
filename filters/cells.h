// The tables in which callers pass kernels and structuring elements.
#pragma once

#include <algorithm>
#include <vector>

#include "platform/kernels/kernel.h"

// As C callers pass it; a negative count is 0.
template <class T>
Plane<const T> TableOf(const T* cells, int columns, int rows) {
  return {cells, std::max(columns, 0), std::max(columns, 0), std::max(rows, 0)};
}

// Without the last column or row where their count is even.
template <class T>
Plane<const T> OddBlockOf(Plane<const T> table) {
  const auto odd = [](int count) { return count > 0 && count % 2 == 0 ? count - 1 : count; };
  return table.part(0, 0, odd(table.width), odd(table.height));
}

// Row after row, without gaps.
template <class T>
std::vector<T> CellsOf(Plane<const T> table) {
  std::vector<T> cells;
  for (int y = 0; y < table.height; ++y)
    cells.insert(cells.end(), table.row(y), table.row(y) + table.width);
  return cells;
}
