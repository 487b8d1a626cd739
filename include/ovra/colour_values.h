/* Single colours in the six colour modes. */
#pragma once

#include "ovra/types.h"

OVRA_BEGIN

/* Modes: 0 red, green, blue; 1 hue, saturation, lightness (the luma), as in HSL32 images; 2 hexcone
 * hue, saturation, largest channel; 3 the same with the mean of the largest and the smallest
 * channel; 4 CIE L*a*b*; 5 CIE XYZ. In modes 0 to 3 each plane runs from 0 to 255. Mode 2 has the
 * saturation of mode 3, not the usual (largest - smallest) / largest.
 *
 * Modes 4 and 5 take the channels as linear in light: undo the sRGB curve of ordinary pictures by
 * ovraColorLookup first, or mid grey has an L* of 76 in place of 54.
 *
 * The way back is not exact, also for planes that were left as they are: a channel moves by up to
 * 17 levels in mode 1 and 4 in mode 3. Mode 2 cannot tell a tint with a channel at 255 from the
 * pure colour, so pink can come back as red: change images in mode 3. Greys come back exactly. */
typedef struct TPixColor32_union {
  uint8_t plane3, plane2, plane1, alpha;
} TPixColor32_union;

typedef struct CIEColorRecord {
  double plane3, plane2, plane1;
  uint8_t alpha;
} CIEColorRecord;

typedef union ColorSpaceValue {
  CIEColorRecord cie; /* modes 4 and 5 */
  TPixColor32_union bytes;
} ColorSpaceValue;

/* Z comes first. NULL stands for X 0.950456, Y 1, Z 1.088754. Only L*a*b* depends on it. */
typedef struct WhiteReference {
  double z, y, x;
} WhiteReference;

/* Between modes 0 to 3, by way of 8-bit red, green and blue. Alpha becomes 0; all is 0 on failure.
 */
OVRA_API TPixColor32_union ovraChangeColorSpace(const TPixColor32_union* colour, int32_t fromMode,
                                                int32_t toMode);

/* From modes 0 to 3 to any mode, with alpha kept. `offset` has no effect. */
OVRA_API ColorSpaceValue ovraChangeColorSpace2(const TPixColor32_union* colour, int32_t fromMode,
                                               int32_t toMode, double offset,
                                               const WhiteReference* white);

OVRA_END
