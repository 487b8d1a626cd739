// Labelling: the particles of a binary image get numbers.
#pragma once

#include "frame/regions/labelled_runs.h"

constexpr int BorderNeeded(bool eightConnected) { return eightConnected ? 2 : 1; }

// Labels a caller's image under the contract of the binary operators: it is U8, I16 or U16 and has
// a border of 1 pixel, or 2 for 8-connectivity, which is cleared. Throws.
LabelledRuns LabelParticlesCore(GRImage_struct* source, bool eightConnected);

// `destination` is U8, I16 or U16 and takes the source's size; it may be the source. Labels stop at
// 255 or 65535, and those above 32767 read as negative in I16. `count` is never limited.
Status LabelImpl(GRImage_struct* source, GRImage_struct* destination, bool eightConnected,
                 int32_t& count);
