#pragma once

#include <cstdint>

#include "platform/services/images/images.h"

// From I16 or U16 to U8: each pixel shifted right by 0 to 8 bits, then limited to 0..255.
// The destination takes the source's size and attributes.
Status Shift16To8Impl(const GRImage_struct* source, GRImage_struct* destination, int shift);
