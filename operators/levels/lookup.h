// Lookup tables for integer images.
//
// A table has an entry for each bit pattern of a pixel, so I16 pixels from -32768 to -1 use the
// entries from 32768 on. A 16-bit pixel takes the low bits of its entry.
#pragma once

#include <span>

#include "operators/pixelwise/pixel_operation.h"

constexpr size_t LookupTableSize(uint32_t type) { return type == OVRA_IMAGE_U8 ? 256 : 65536; }

// A short table goes on as the identity, and entries for U8 images are limited to 0..255. Pixels
// outside the U8 mask, if there is one, are copied. `destination` may be the source or the mask.
//
// U8 and I16 images.
Status LookupImageCore(const GRImage_struct* source, const GRImage_struct* mask,
                       GRImage_struct* destination, std::span<const int16_t> table);
// U16 images too. A mask that misses the source leaves the destination as it is.
Status LookupImpl(const GRImage_struct* source, const GRImage_struct* mask,
                  GRImage_struct* destination, std::span<const int32_t> table);

// For a record as RecordUnderMask makes it, and a whole table. U8 pixels take the low byte.
Status ApplyLookupTable16Kernel(const PixelOperationRecord& record, const int16_t* table);
