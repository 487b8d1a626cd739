// What the reader knows of a Data Matrix symbol that grading needs.
#pragma once

#include "codes/matrix/sampling/sampling_images.h"

// How a sampled symbol differs from a plain one. A mirrored square keeps its L in place, while the
// L of a mirrored rectangle lies in another corner.
enum class Reflection { kNone, kDiagonal, kUpsideDown, kLeftToRight };

// `result` is another grid. kDiagonal is for squares.
template <class T>
void Reflect(const SymbolGrid<T>& grid, Reflection reflection, SymbolGrid<T>& result) {
  result = grid;
  if (reflection == Reflection::kNone) return;
  for (int row = 0; row < grid.rows; ++row) {
    for (int column = 0; column < grid.columns; ++column) {
      const int otherRow = grid.rows - 1 - row, otherColumn = grid.columns - 1 - column;
      T& module = result.at(row, column);
      if (reflection == Reflection::kDiagonal) module = grid.at(otherColumn, otherRow);
      if (reflection == Reflection::kUpsideDown) module = grid.at(otherRow, column);
      if (reflection == Reflection::kLeftToRight) module = grid.at(row, otherColumn);
    }
  }
}

struct GradedSymbol {
  SymbolCorners corners{};
  int rows = 0, columns = 0;
  int32_t ecc = 200;
  int32_t polarity = 0;  // CodePolarity_enum
  Reflection reflection = Reflection::kNone;
  std::vector<double> rowSpacings, columnSpacings;  // in modules; empty where they are even
  int errorCount = 0, erasureCount = 0;             // codewords of ECC 200
  int onModuleCount = 0;

  // Width and height in pixels, between the middles of the sides.
  PointFloat Extents() const {
    const auto [a, b, c, d] = corners;
    return {SegmentLength(MidpointF32(a, d), MidpointF32(b, c)),
            SegmentLength(MidpointF32(a, b), MidpointF32(d, c))};
  }
};
