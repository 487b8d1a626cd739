/* Border and offset of an image, for the graphical environment. */
#pragma once

#include "gw/types.h"

OVRA_BEGIN

/* As ovraFillBorder, but every method from 2 up clears. */
OVRA_API void GW_ImageBorderOperation(GW_GRImage_struct* image, uint32_t method,
                                      GW_Error_struct* error);

/* Reads the size of the border, or sets it when `set` is not 0; a negative one counts as 0. */
OVRA_API void GW_ImageBorderSize(GW_GRImage_struct* image, int32_t* border, int32_t set,
                                 GW_Error_struct* error);

/* Where the image's top left pixel lies on another image when it serves as its mask. */
OVRA_API void GW_GetOffset(const GW_GRImage_struct* image, int32_t* x, int32_t* y,
                           GW_Error_struct* error);
OVRA_API void GW_SetOffset(GW_GRImage_struct* image, int32_t x, int32_t y, GW_Error_struct* error);

OVRA_END
