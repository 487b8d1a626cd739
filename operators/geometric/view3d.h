// An image as a relief: a bar for each sampled pixel, on a grid that is seen from above one corner.
#pragma once

#include <cstdint>

#include "gw/transforms.h"
#include "platform/services/images/images.h"

// The source is U8 or complex, the destination U8; a U8 source may be the destination. Numbers are
// limited to the ranges of View3DSetup_struct, and a null `appearance` gives its defaults. A
// direction above 3 draws no bars, a plane above 3 flat ones of a complex source. Calibration and
// overlays go.
Status View3DImpl(const GRImage_struct* source, GRImage_struct* destination, int32_t sizeReduction,
                  int32_t maxHeight, uint32_t direction, const View3DAppearance* appearance);
