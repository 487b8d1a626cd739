// From two bands to the corners of a dark symbol, right to a few pixels.
#pragma once

#include "codes/matrix/datamatrix/first/bands.h"
#include "codes/matrix/entry/read_codes.h"

struct SymbolOutline {
  // At the starts of both bands, at the start of a and the end of b, at both ends, and the last.
  Quadrilateral corners;
  std::array<int, 4> quietWidths;  // in pixels, beside the side from each corner to the next
};

SymbolOutline OutlineFromBands(GreyView crop, const SymbolBands& bands);
