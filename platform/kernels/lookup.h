// out = table[in] over the size of `out`, which may be `in`. The table has an entry for each value
// of the type. Where a mask is 0, out = in; an empty mask is none.
#pragma once

#include <cstdint>

#include "platform/kernels/kernel.h"

void LookUpPixels(Plane<const uint8_t> in, Plane<const uint8_t> mask, Plane<uint8_t> out,
                  const uint8_t* table);
void LookUpPixels(Plane<const uint16_t> in, Plane<const uint8_t> mask, Plane<uint16_t> out,
                  const uint16_t* table);
