// For symbols of dots: an upright picture in which the dots have grown together.
#pragma once

#include "codes/matrix/datamatrix/first/bands.h"
#include "codes/matrix/entry/read_codes.h"

struct ClosedView {
  GreyPicture picture;
  Quadrilateral corners;  // in the picture
};

// Shows what the bands enclose, with a margin. Gives nothing if three of the `corners`, which are
// pixels of the crop, lie at or beyond one side of the picture.
std::optional<ClosedView> MakeClosedView(GreyView crop, const SymbolBands& bands,
                                         const Quadrilateral& corners);
