// The colours in which the pixels of an image of any type are shown.
#pragma once

#include "platform/services/images/images.h"
#include "platform/services/images/palettes.h"

// The values that become the first and the last of 256 levels. If they are equal, so are all
// levels.
struct LevelRange {
  float low, high;
};

// That of the recorded bit depth. Without one: the type's own for U8 and colour images, else the
// range of the finite pixels, or of their magnitudes if they are complex.
LevelRange LevelRangeOf(const GRImage_struct* image);

// `colours`, another image, becomes RGB32. Grey levels go through the palette; U8, RGB32 and HSL32
// images do without the range.
void ToDisplayColours(const GRImage_struct* image, LevelRange range, const FullPalette& palette,
                      GRImage_struct* colours);
