// From four corners, clockwise on the screen, to a picture of the symbol.
#pragma once

#include "codes/matrix/entry/read_codes.h"

// Around a rectified symbol, in pixels, as far as the image has room.
constexpr int kRectifiedMargin = 5;

// Where only two neighbouring corners are right angles, completes the square on their side, unless
// the symbol is elongated and may be `rectangular`.
Quadrilateral RepairSymbolCorners(GreyView image, Quadrilateral corners, bool rectangular);

// The first corner comes to lie at the bottom left. Empty if a corner lies outside the image or
// two coincide.
GreyPicture RectifySymbolQuad(GreyView image, Quadrilateral corners);
