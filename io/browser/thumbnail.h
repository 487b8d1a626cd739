#pragma once

#include "platform/kernels/kernel.h"
#include "platform/services/images/images.h"
#include "platform/services/images/palettes.h"

// Draws an image of any type but complex as large as it fits, in the middle of an area of
// 0x00RRGGBB pixels. It is blended when it is reduced, unless it is HSL. Throws.
void DrawThumbnail(const GRImage_struct* image, const FullPalette& palette, Plane<uint32_t> area);
