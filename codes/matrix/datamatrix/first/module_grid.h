// Reads the modules of an upright picture of a symbol.
#pragma once

#include <vector>

#include "codes/matrix/support/grey_picture.h"

// A byte for each module, 1 where it is dark. The middles of the finder and the clock tracks are
// sought within `window` lines of the picture's sides.
std::vector<uint8_t> SampleModuleGrid(GreyView picture, int rows, int cols, int window);

// The corner pixels stay the corner pixels. The picture is at least 2 x 2, the factor above 1.
GreyPicture ScaleImageBilinear(GreyView picture, float factor);
