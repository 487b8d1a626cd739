// Lays the sides of an outline on the edges of a dark symbol.
#pragma once

#include "codes/matrix/datamatrix/first/outline.h"

// Where the refined sides cross, clockwise on the screen. Corners may lie outside the crop; that
// of parallel sides is (0, 0).
Quadrilateral RefineOutline(GreyView crop, const SymbolOutline& outline);
