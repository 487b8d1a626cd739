// Finds corners[2] of a QR symbol, the one without a finder pattern, by the alignment pattern near
// it.
#pragma once

#include "codes/matrix/qr/read_state.h"

namespace qr {

// A hypothesis with the grid that its finder patterns suggest.
struct SymbolGeometry : Hypothesis {
  PointFloat right, down;           // unit vectors from the first corner
  float moduleWidth, moduleHeight;  // along them, in pixels
};

// Moves that corner of a symbol that may have alignment patterns: always, to where the best match
// puts it, however poor.
void CorrectCornerByAlignment(const QRReadState& state, SymbolGeometry& symbol);

}  // namespace qr
