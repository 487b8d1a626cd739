/* The border of an image: the pixels around it, which filters read at its edges.
 * The functions return 1, or 0 with the reason in ovraGetLastError. */
#pragma once

#include "ovra/types.h"

typedef enum BorderMethod_enum {
  OVRA_BORDER_MIRROR = 0, /* the image reflected, its edge pixel repeated */
  OVRA_BORDER_COPY = 1,   /* the nearest edge pixel */
  OVRA_BORDER_CLEAR = 2   /* 0 */
} BorderMethod_enum;

OVRA_BEGIN

/* `method` is a BorderMethod_enum. */
OVRA_API int ovraFillBorder(GRImage_struct* image, uint32_t method);

/* In pixels on each side; -1 after a failure. */
OVRA_API int ovraGetBorderSize(const GRImage_struct* image, int32_t* border);
/* 0 to 50. The image keeps its pixels, but their address changes. */
OVRA_API int ovraSetBorderSize(GRImage_struct* image, uint32_t border);

OVRA_END
