/* A palette is an array of 256 entries of three bytes: red, green, blue. */
#pragma once

#include "gw/types.h"
#include "ovra/palettes.h"

OVRA_BEGIN

OVRA_API void GW_GetPalette(uint32_t type, GWHandle palette, GW_Error_struct* error);
OVRA_API void GW_GetPalette2(uint32_t type, uint32_t reserved, GWHandle palette,
                             GW_Error_struct* error);

typedef struct PaletteColorPoint_struct {
  uint32_t colour; /* 0xRRGGBB */
  uint16_t level;
} PaletteColorPoint_struct;

/* Linear between one or more points, which come in any order, and constant beyond them. */
OVRA_API void GW_CreatePalette(GWHandle points, uint32_t reserved1, GWHandle palette,
                               uint32_t reserved2, GW_Error_struct* error);

OVRA_END
