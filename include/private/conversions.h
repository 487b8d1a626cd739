/* Other ways into operations that ovra.h and gw.h describe, and a few that they lack. An
 * Array1D is one of sdk/arrays.h. */
#pragma once

#include "gw/regions.h"
#include "ovra/fits.h"
#include "ovra/statistics.h"

struct Array1D;

OVRA_BEGIN

/* ovraEqualize within a range, where (0, 0) is all, and by a given histogram. That and the mask may
 * be NULL. */
OVRA_API int Ord_67(GRImage_struct* destination, const GRImage_struct* source,
                    const HistogramReport_struct* histogram, float minimum, float maximum,
                    const GRImage_struct* mask);

/* ovraFitEllipse2 over an array of PointFloat. The indexes of the points used go to an array of
 * int32_t, and only their number into the record. The last two may be NULL. */
OVRA_API int Ord_294(const struct Array1D* points, FittedEllipse2* fit,
                     const FitEllipseOptions* options, struct Array1D* usedPoints);

/* ovraMergeOverlay in place, with an array of red, green and blue bytes, and with its result. */
OVRA_API int Ord_295(GRImage_struct* image, const struct Array1D* palette, const char* group);

/* Whether the image has custom data under the key. */
OVRA_API int Ord_359(const GRImage_struct* image, const char* key, int32_t* has);

/* A pixel becomes its entry of a table of 256 floats, or of 65,536 for an I16 or U16 source. */
OVRA_API int Priv_ConvertByLookup(GRImage_struct* destination, const GRImage_struct* source,
                                  const float* table);

/* File types: 0 BMP, 1 TQMX, 2 TIFF, 3 JPEG, 4 PNG, 6 JPEG 2000. Any output may be NULL. */
OVRA_API int Priv_GetFileInfo(const char* fileName, uint32_t* imageType, int32_t* width,
                              int32_t* height, uint32_t* fileType, uint32_t* bitsPerPixel);

/* Has no effect. */
OVRA_API void Priv_SetUseIPP(uint32_t on, GW_Error_struct* error);

/* Of two arrays of int16_t, over the shorter one; the sum wraps around at 32 bits. */
OVRA_API void Priv_GW_ScalarProduct(GWHandle a, GWHandle b, int32_t* product,
                                    GW_Error_struct* error);

/* The transform, a table of 3 x 3 doubles, that carries the corner pixels of an upright rectangle,
 * clockwise from the top left, onto the corners of a convex polygon of four. */
OVRA_API void Priv_GW_GetPerspectiveTransform(const GW_ROI* rectangle, const GW_ROI* quadrangle,
                                              GWHandle transform, GW_Error_struct* error);
/* For U8, U16 and float images. Interpolations: 1 nearest, 2 linear, 4 and 6 cubic. What comes from
 * beyond the source gets `fill`. */
OVRA_API void Priv_GW_PerpectiveWarpImage(const GW_GRImage_struct* source,
                                          GW_GRImage_struct* destination, GWHandle transform,
                                          int32_t interpolation, int32_t reserved, float fill,
                                          GW_Error_struct* error);

OVRA_END
