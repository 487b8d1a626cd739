// Reads a PDF417 symbol that was cut out with its bars upright, either way up and either way round.
#pragma once

#include <array>

#include "codes/matrix/pdf417/codewords.h"
#include "codes/matrix/support/grey_picture.h"
#include "ovra/types.h"

namespace pdf417 {

struct DecodedSymbol {
  Message message;
  int rows, columns;
  // Clockwise from the top left of the picture, and beyond it if that shows only some of the rows.
  std::array<Point_struct, 4> corners;
};

// If there is none, `hasSureEnds` tells whether the picture has the start or the stop pattern of
// one all the same.
std::optional<DecodedSymbol> DecodeSymbol(GreyPicture picture, bool& hasSureEnds);

}  // namespace pdf417
