// The pixel of a given rank in a rectangular window: minimum, median, maximum and all between.
#pragma once

#include <cstdint>

#include "platform/services/images/images.h"

// `rank` counts from 0 in ascending order and is limited to the window; ovra/filters.h has the
// rules for window, border, mask and destination.
Status NthOrderFilterImpl(GRImage_struct* source, const GRImage_struct* mask,
                          GRImage_struct* destination, int width, int height, int64_t rank);
