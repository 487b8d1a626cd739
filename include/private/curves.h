/* The curves that geometric matching sees, for the template editor. */
#pragma once

#include "gw/curves.h"

/* Extraction makes no segments, so it leaves the three lists about them empty. */
typedef struct GW_CurveData {
  GWHandle points;        /* of PointDouble */
  GWHandle vertices;      /* of PointDouble: the ends of the straight segments */
  GWHandle vertexIndices; /* of uint64_t: their places in `points` */
  GWHandle segments;      /* of pairs of doubles: length and radians */
  uint8_t closed;
} GW_CurveData;

OVRA_BEGIN

/* As GW_ExtractCurves, into an array of GW_CurveData, which a failing extraction empties. An I16
 * or U16 image is first stretched to 8 bits, and the threshold with it.
 *
 * With `pad`, curves reach the edge of the image. `editImage` is optional, U8 and of the image's
 * size. It is no ordinary mask: bit 0 of a pixel removes curve points and bit 1 adds one, so 255
 * does both. It acts only with `pad`, but with or without it `roi` is then ignored. To cut
 * sub-pixel curves for sure, a removing stroke is two pixels wide. */
OVRA_API void Priv_GW_EdgeContourExtraction(GW_GRImage_struct* image, GW_GRImage_struct* editImage,
                                            const CurveOptions* options, int32_t pad,
                                            const GW_ROI* roi, GWHandle curves,
                                            GW_Error_struct* error);
OVRA_API void PGWECE(GW_GRImage_struct* image, GW_GRImage_struct* editImage,
                     const CurveOptions* options, int32_t pad, const GW_ROI* roi, GWHandle curves,
                     GW_Error_struct* error);

OVRA_END
