// Conversion between pixel types. The destination keeps its type and border.
//
// A colour counts as its lightness and a complex pixel as its real part. Floats are truncated and
// all values limited to the new range. Only three conversions scale, by the recorded bit depth:
// 16 bits to 8 (without a record U16 and RGB-U64 have 16 bits, I16 is not scaled), RGB-U64 to I16,
// and 8-bit channels to RGB-U64, those always by 257.
#pragma once

#include <cstdint>
#include <span>

#include "platform/services/images/images.h"

// Every pair of types. The destination takes the source's size and attributes.
Status Convert(const GRImage_struct* source, GRImage_struct* destination);
// The same, but the destination keeps its attributes.
Status ConvertPixels(const GRImage_struct* source, GRImage_struct* destination);
// What to record for the source's pixels when they are converted to `type`.
uint32_t BitDepthAfterConversion(const GRImage_struct* source, uint32_t type);

// From U8, I16 (by its bit pattern) or U16: a pixel becomes its table entry, converted like a float
// pixel. Values beyond the table take its last entry; an empty one is kNoLookupTable.
Status ConvertByLookup(const GRImage_struct* source, GRImage_struct* destination,
                       std::span<const float> table);

// value >> shift, limited to 0..255. Line widths are in pixels; `shift` is 0 to 8.
void Shift16To8_PlatformIndependent(uint8_t* destination, int destinationLine, const void* source,
                                    int sourceLine, int height, int width, int shift,
                                    bool isSigned);
