/* Filters for private tools; ovra/filters.h and gw/filters.h have the rules. */
#pragma once

#include "gw/types.h"

OVRA_BEGIN

/* As ovraConvolve, with the source's border mirrored (0), copied from its edge (1) or cleared (2).
 */
OVRA_API int Priv_Convolve(GRImage_struct* destination, GRImage_struct* source, const float* kernel,
                           int rows, int columns, float divisor, int borderMethod,
                           const GRImage_struct* mask);

/* As ovraEdgeFilter, for methods 0 to 4. */
OVRA_API int Ord_75(GRImage_struct* destination, GRImage_struct* source, int method,
                    const void* unused, const GRImage_struct* mask);

/* As GW_EdgeDetection, with two more methods for U8 images without a mask: 1000 is the length of
 * Sobel's gradient, by 4, and 1001 the same, thinned. Otherwise both are method 5. */
OVRA_API void Priv_EdgeDetection(GW_GRImage_struct* source, const GW_GRImage_struct* mask,
                                 GW_GRImage_struct* destination, uint32_t method, float threshold,
                                 GW_Error_struct* error);

/* From I16 or U16 to U8: each pixel shifted right by 0 to 8 bits, then limited to 0..255. */
OVRA_API int Priv_Shift16To8(GRImage_struct* destination, const GRImage_struct* source, int shift);

/* Runs the self-check of the library's ring buffer. */
OVRA_API void Priv_GW_CircularListUnitTest(GW_Error_struct* error);

OVRA_END
