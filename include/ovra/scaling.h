/* Cutting a rectangle out of an image: enlarged, thinned or at a new size.
 *
 * The rectangle is clipped to the source; its width and height are 0 or more. If nothing is left of
 * it, the destination becomes empty, which is no failure. The destination may be the source. It
 * takes the source's attributes without the calibration, and the overlays move with the pixels. The
 * pixel size in its ImageInfo stays that of the source: set it anew before you measure areas by it.
 *
 * The functions return 1, or 0 with the reason in ovraGetLastError. */
#pragma once

#include "ovra/types.h"

typedef enum ScaleMode_enum {
  /* Each pixel becomes a block of xScale by yScale. The destination must have the source's type,
   * which is neither complex nor RGB-U64. */
  OVRA_SCALE_LARGER = 0,
  /* Every xScale-th column and yScale-th row. The destination takes the source's type. */
  OVRA_SCALE_SMALLER = 1
} ScaleMode_enum;

OVRA_BEGIN

/* `mode` is a ScaleMode_enum. A scale below 1 counts as 1. To crop an image, use
 * OVRA_SCALE_SMALLER with both scales 1; ovraCopyCalibrationInfo2 then calibrates the part. */
OVRA_API int ovraScale(GRImage_struct* destination, const GRImage_struct* source, int32_t xScale,
                       int32_t yScale, uint32_t mode, Rect_struct rectangle);

/* The destination takes the source's type and the new size; below 1 it becomes empty. `method` is
 * 0 for the nearest pixel, 1 bilinear, 2 quadratic or 3 cubic spline; HSL32 always takes 0.
 *
 * The outer edges of the pixels meet those of the rectangle: column x lies at
 * (x + 0.5) * rectangle width / width - 0.5 in it. Shrinking does not smooth first. */
OVRA_API int ovraResample(GRImage_struct* destination, const GRImage_struct* source, int32_t width,
                          int32_t height, uint32_t method, Rect_struct rectangle);

OVRA_END
