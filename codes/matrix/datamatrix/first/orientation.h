// Finds the clock tracks of a rectified symbol, turns it upright and counts its modules.
#pragma once

#include <optional>

#include "codes/matrix/support/grey_picture.h"

struct UprightSymbol {
  GreyPicture picture;  // the clock tracks at the top and on the right
  int finderCorner;     // where it was before the turn: 0 at the bottom left, then clockwise
  int rows, cols;
};

// `moduleSize` receives the pitch in pixels as soon as one track has been counted, even if the
// picture then turns out to be no symbol.
std::optional<UprightSymbol> FindSymbolOrientationAndGrid(GreyPicture rectified, float& moduleSize);
