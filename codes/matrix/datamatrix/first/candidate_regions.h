// Patches of fine texture that have the size and shape of a symbol.
#pragma once

#include <vector>

#include "codes/matrix/support/grey_picture.h"
#include "ovra/types.h"

struct CandidateRegion {
  RectBounds bounds;  // with a margin, inside the image
  double aspect;      // the symbol's long side over its short one
};

// In the raster order of their first pixels. An image that is all specks has none.
std::vector<CandidateRegion> FindCandidateRegions(GreyView image, bool rectangular);
