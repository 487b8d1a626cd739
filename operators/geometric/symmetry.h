// Mirrors and transposition. Source and destination have one type and may be the same image; the
// destination loses its calibration.
#pragma once

#include <cstdint>

#include "platform/services/images/images.h"

// `axis` is a FlipAxis_enum; the diagonals need a square image. Grey, RGB32 and HSL32 images.
// Overlays follow.
Status SymmetryImpl(const GRImage_struct* source, GRImage_struct* destination, uint32_t axis);

// Rows become columns. Every type but U16 and RGB-U64. Overlays go.
Status TransposeImpl(const GRImage_struct* source, GRImage_struct* destination);

// One of the eight ways to lay a picture down: transposed first, then mirrored.
struct PixelOrientation {
  bool transposed = false, rightToLeft = false, bottomUp = false;
};

// `target` is another image of the source's type, and has its final size. Throws.
void ReorientPixels(const GRImage_struct* source, GRImage_struct* target,
                    PixelOrientation orientation);
