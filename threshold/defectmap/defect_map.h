// Where the matches of a search differ from their template; ovra/defect_map.h has the rules.
#pragma once

#include "frame/calls/image_lists.h"

// Map i is that of match i, as far as there are both.
Status CalculateDefectMapImpl(const GRImage_struct* image, int32_t windowSize, ImageList maps);
