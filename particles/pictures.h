// Pictures of the particles of a grey image. The destination is grey and may be the source; it
// takes the source's size but not its attributes. A failure of the arguments leaves it alone.
#pragma once

#include "platform/services/images/images.h"

// Numbers the particles from 1. Those beyond the largest number of the destination's type all get
// that. The destination keeps the particles for measuring. `count` is 0 after a failure.
Status Label2Impl(GRImage_struct* source, GRImage_struct* destination, bool eightConnected,
                  int32_t& count);

// The convex hull of each particle, filled with 1.
Status ConvexHullImpl(GRImage_struct* source, GRImage_struct* destination, bool eightConnected);
