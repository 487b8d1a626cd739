// The strength of edges, from the 3 x 3 neighbourhood; ovra/filters.h lists the public methods.
#pragma once

#include "ovra/filters.h"
#include "platform/services/images/images.h"

// The private methods. With a mask, or in other types than U8, both are OVRA_EDGE_SOBEL.
constexpr uint32_t kSobelMagnitude = 1000;  // the length of the gradient, by 4
constexpr uint32_t kThinnedSobelMagnitude = 1001;

// Results below `threshold`, which loses its fraction for integer pixels, become 0, except those of
// OVRA_EDGE_MEAN_DIFFERENCE. The source needs a border, which is mirrored. `destination` has its
// type and takes its size and attributes; it may be the source or the mask, which may be null.
Status EdgeFilterImpl(GRImage_struct* source, const GRImage_struct* mask,
                      GRImage_struct* destination, uint32_t method, float threshold = 0,
                      bool allowsPrivate = false);
