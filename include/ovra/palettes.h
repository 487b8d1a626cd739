/* Colours for the 256 grey levels, for windows, ovraMergeOverlay and files. */
#pragma once

#include "ovra/types.h"

OVRA_BEGIN

typedef enum PaletteType_enum {
  OVRA_PALETTE_GREY = 0,
  OVRA_PALETTE_LABELS = 1,       /* black for 0, then fifteen distinct colours in turn */
  OVRA_PALETTE_COLD_TO_WARM = 2, /* blue, white, red */
  OVRA_PALETTE_RAINBOW = 3,      /* black, blue, cyan, green, yellow, red */
  OVRA_PALETTE_GLOW = 4,         /* black, red, yellow, white */
  OVRA_PALETTE_CALLERS = 5       /* the colours given, padded with black; none is the grey ramp */
} PaletteType_enum;

typedef struct ColorTable_struct {
  RGB_struct* colours;
  int32_t count;
} ColorTable_struct;

/* One of the types 0 to 4. Release it with ovraDispose. */
OVRA_API ColorTable_struct* ovraGetPalette(uint32_t type);

OVRA_END
