// The fourth corner of a QR symbol, which has no finder pattern, from the alignment pattern near
// it.
#pragma once

#include "codes/matrix/qr/read_state.h"

namespace qr {

// A hypothesis with the grid that its finder patterns suggest.
struct SymbolGeometry : Hypothesis {
  PointFloat right, down;           // unit vectors from the first corner
  float moduleWidth, moduleHeight;  // along them, in pixels
};

// Moves the fourth corner of a symbol that may have alignment patterns: always, to where the best
// match puts it, however poor.
void CorrectCornerByAlignment(const QRReadState& state, SymbolGeometry& symbol);

}  // namespace qr
