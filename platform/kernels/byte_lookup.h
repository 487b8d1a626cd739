#pragma once

#include <cstdint>

#include "platform/kernels/kernel.h"

// out = table[in] over the size of `out`, which may be `in`; the table has 256 entries. Where a
// mask is 0, out = in. An empty mask is none.
void LookUpBytes(Plane<const uint8_t> in, Plane<const uint8_t> mask, Plane<uint8_t> out,
                 const uint8_t* table);
