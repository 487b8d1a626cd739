// The strips of an image in which parallel edges crowd, as the bars of a PDF417 symbol do.
#pragma once

#include "codes/matrix/pdf417/edge_map.h"

namespace pdf417 {

std::vector<PDF417Band> FindBands(const EdgeMap& edges);

}  // namespace pdf417
