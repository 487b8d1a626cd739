// For symbols of dots: an upright picture in which the dots have grown together.
#pragma once

#include "codes/matrix/datamatrix/first/bands.h"
#include "codes/matrix/entry/read_codes.h"

struct ClosedView {
  GreyPicture picture;
  Quadrilateral corners;  // in the picture
};

// The surroundings of the bands. Gives nothing if three of the `corners` lie at or beyond one side.
std::optional<ClosedView> MakeClosedView(GreyView crop, const SymbolBands& bands,
                                         const Quadrilateral& corners);
