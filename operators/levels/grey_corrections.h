// Brightness, contrast, gamma and inversion. Pixels outside the U8 mask, if there is one, are
// copied. The destination has the source's type and may be the source or the mask.
#pragma once

#include <array>

#include "platform/services/images/images.h"

// The defaults change nothing.
struct BCGParameters {
  float brightness = 128;  // what 128 becomes, before gamma
  float contrast = 45;     // the slope of the transfer line, in degrees
  float gamma = 1;
};

// Entries are 0..255. At a contrast of 0 all are the brightness, or 255 for a negative gamma.
std::array<int16_t, 256> BuildBCGTable(const BCGParameters& parameters);

// U8 images.
Status BCGLookupImpl(const GRImage_struct* source, const GRImage_struct* mask,
                     GRImage_struct* destination, const BCGParameters& parameters);

// A U8 pixel becomes 255 - pixel. The other grey types are reflected within the range of the whole
// source; a mask that misses it leaves their destination as it is.
Status InverseImpl(const GRImage_struct* source, const GRImage_struct* mask,
                   GRImage_struct* destination);
