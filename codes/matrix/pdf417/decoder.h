// Reads a PDF417 symbol that was cut out with its bars upright, either way up and either way round.
#pragma once

#include <array>

#include "codes/matrix/pdf417/codewords.h"
#include "codes/matrix/support/grey_picture.h"

namespace pdf417 {

struct DecodedSymbol {
  Message message;
  int rows, columns;
  // The pixel columns of the corners, clockwise from the top left of the picture.
  std::array<int, 4> cornerX;
};

std::optional<DecodedSymbol> DecodeSymbol(GreyPicture picture);

}  // namespace pdf417
