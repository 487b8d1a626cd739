// Bilinear decoding of raw colour-camera frames.
#pragma once

#include "platform/services/images/images.h"

// From U8, I16 or U16 to RGB32; ovra/colour_planes.h has the rules.
Status CommonBayerDecode(const GRImage_struct* source, GRImage_struct* destination, int32_t cell,
                         double redGain, double greenGain, double blueGain);
