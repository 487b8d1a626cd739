// The directions of the gradient on a grid of square cells. Failures are thrown.
#pragma once

#include "platform/services/images/pixel_types.h"

namespace barcode {

using CellPlane = Plane<const uint8_t>;

// A cell's code is the direction across its bars, 0 to 180 degrees, or this.
inline constexpr uint8_t kNoGradient = 184;
// A cell's label is the bin of four degrees that prevails in the window around it, or 0.
inline constexpr int kWindowCells = 25, kLastBin = 45;

struct CellGrid {
  int cellSize;
  RectBounds search;  // pixels within the image; left and top are those of a cell

  RectBounds cells() const {
    return {search.left / cellSize, search.top / cellSize, search.right / cellSize,
            search.bottom / cellSize};
  }
};

// From one pixel of each cell, where `mask`, if given, is not 0. `codes` has a byte for each whole
// cell of the image.
void ComputeCellOrientations(const GRImage_struct* image, const GRImage_struct* mask,
                             const CellGrid& grid, int threshold, bool wideBars,
                             Plane<uint8_t> codes);

// The edges of wide bars fill few cells. With `wideBars` three neighbouring bins count together,
// and the codes 0 and 180 of upright bars as one, and half as many cells do; but labels beside each
// other may then join.
void ComputeDominantOrientations(CellPlane codes, const CellGrid& grid, bool wideBars,
                                 Plane<uint8_t> labels);

// The prevailing code on these cells, or on a sample of the group where `mask`, if given, is not 0.
double DominantAngleInRect(CellPlane codes, const RectBounds& cells, CellPlane mask = {});

}  // namespace barcode
