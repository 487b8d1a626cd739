// For symbols of dots: pictures in which the dots have grown together.
#pragma once

#include "codes/matrix/datamatrix/first/bands.h"
#include "codes/matrix/entry/read_codes.h"

// Fills light gaps of up to 4 pixels.
GreyPicture CloseGaps(GreyPicture picture);

struct ClosedView {
  GreyPicture picture;
  Quadrilateral corners;  // in the picture
};

// An upright picture of what the bands enclose, with a margin. Gives nothing if three of the
// `corners`, which are pixels of the crop, lie at or beyond one side of the picture.
std::optional<ClosedView> MakeClosedView(GreyView crop, const SymbolBands& bands,
                                         const Quadrilateral& corners);
