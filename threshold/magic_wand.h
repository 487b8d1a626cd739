#pragma once

#include "platform/services/images/images.h"

// The U8 destination, which may be the source, becomes `mark` on the pixels that are connected to
// the seed through values within `tolerance` of its own, and 0 elsewhere. The source is grey; if it
// holds integers, both ends of that range lose their fraction.
Status MagicWandImpl(const GRImage_struct* source, GRImage_struct* destination, Point_struct seed,
                     float tolerance, uint8_t mark, bool connectivity8);
