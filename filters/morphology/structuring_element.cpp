/*
 * Builds structuring elements from sizes, C structs or host tables, and lays them out as the cells
 * they cover. Both binders go through OfTable, so the element owns its values and does not depend
 * on the caller's table afterwards. Footprint then turns an element into two tables, one for even
 * and one for odd image rows, which differ only on a hexagonal grid.
 */
#include "filters/morphology/structuring_element.h"

#include <cstdlib>

#include "filters/cells.h"
#include "frame/objects/host_array.h"

StructuringElement StructuringElement::Box(int columns, int rows, bool hexagonal) {
  // Negative sizes count as 0 here; converted directly, they would become huge counts.
  const size_t count = size_t(std::max(columns, 0)) * std::max(rows, 0);
  return {columns, rows, hexagonal, std::vector<int32_t>(count, 1)};
}

StructuringElement StructuringElement::OfTable(Plane<const int32_t> table, bool hexagonal) {
  const auto block = OddBlockOf(table);
  return {block.width, block.height, hexagonal, CellsOf(block)};
}

bool StructuringElement::HasPositions(int count) const {
  const int64_t positions = int64_t{columns} * rows;
  // Two negative sizes have a positive product, hence the test of `columns`. The product is 64
  // bits wide so that it cannot overflow.
  return columns > 0 && positions >= count && positions <= std::ssize(values);
}

Step Usable(const StructuringElement_struct* element) {
  if (element && !element->values) return NotNull(element->values);
  return Require(!element || (element->columns >= 0 && element->rows >= 0), kBadKernelSize);
}

Plane<const int32_t> TableOf(const StructuringElement_struct* element) {
  static constexpr int32_t kOnes[] = {1, 1, 1, 1, 1, 1, 1, 1, 1};
  if (!element) return TableOf(kOnes, 3, 3);
  return TableOf(element->values, element->columns, element->rows);
}

StructuringElement BindCallerStructuringElement(const StructuringElement_struct* element) {
  return StructuringElement::OfTable(TableOf(element), element && element->hexagonal);
}

StructuringElement BindHostStructuringElement(GWHandle table, bool hexagonal) {
  return StructuringElement::OfTable(CZRGWArray2D<int32_t>(table)->plane(), hexagonal);
}

// Even sizes grow by one and keep their centre: 4 columns become 5, and both halve to 2.
Footprint::Footprint(const StructuringElement& element, Positions positions)
    : width_(element.columns | 1), height_(element.rows | 1) {
  const int columns = element.columns, middle = element.rows / 2;
  // With more rows above the middle than columns, a hexagonal element ends half its width from it.
  const int farthest = element.hexagonal && middle > columns ? (columns + 1) / 2 : middle;
  for (auto& cells : cells_) cells.resize(size_t(width_) * height_);
  for (int y = 0; y < element.rows; ++y) {
    if (std::abs(y - middle) > farthest) continue;
    // A row loses one column for each step from the middle. In a 3 x 3 element the top row keeps
    // two cells, columns 0 and 1 on even image rows, 1 and 2 on odd ones.
    const int lost = element.hexagonal ? std::abs(y - middle) : 0;
    for (int x = lost / 2; x < lost / 2 + columns - lost; ++x) {
      const bool covered = (element.values[size_t(y) * columns + x] != 0) == (positions == kShape);
      cells_[0][size_t(y) * width_ + x] = covered;
      cells_[1][size_t(y) * width_ + x + lost % 2] = covered;
    }
  }
}
