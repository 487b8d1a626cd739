// Conversion of an image to another pixel type; platform/services/images/convert.h has the pixel
// rules.
//
// A null destination, or the source itself, means in place; the source is written only then, and
// stays as it was after a failure. Another destination takes the source's size and attributes
// and at least its border. An empty `lookup` is none. Unlike most engines, these two lock their
// images.
#pragma once

#include <cstdint>
#include <span>

#include "ovra/cast.h"
#include "platform/services/images/images.h"

// From 16 bits to U8, a `shift` other than 0 comes before the lookup, and that before the bit
// depth. Otherwise the lookup serves from U8 to I16, U16, float or RGB32, and from 16 bits to float
// or RGB32.
Status CastImageImpl(const GRImage_struct* source, GRImage_struct* destination, uint32_t type,
                     std::span<const float> lookup = {}, int shift = 0);

// The same, but from 16 bits to U8 `mode`, a CastMode_enum, says which way is taken.
Status CastImage2Impl(const GRImage_struct* source, GRImage_struct* destination, uint32_t type,
                      uint32_t mode, std::span<const float> lookup = {}, int shift = 0);
