/* Window filters for the graphical environment; ovra/filters.h has the rules. */
#pragma once

#include "gw/types.h"

OVRA_BEGIN

/* As ovraConvolve and ovraConvolve2. A kernel is a two-dimensional array of floats. */
OVRA_API void GW_Convolute(GW_GRImage_struct* source, const GW_GRImage_struct* mask,
                           GW_GRImage_struct* destination, GWHandle kernel, float divisor,
                           GW_Error_struct* error);
OVRA_API void GW_Convolute2(GW_GRImage_struct* source, const GW_GRImage_struct* mask,
                            GW_GRImage_struct* destination, GWHandle kernel, float divisor,
                            GW_Error_struct* error, int rounding);

/* As ovraGetKernel, but the families count from 1. A code other than 0, which is family x 1000 +
 * size x 100 + number, stands for the three; one of 0 is replaced by theirs. */
OVRA_API void GW_GetKernel(int family, int size, int number, int32_t* code, float* divisor,
                           GWHandle kernel, GW_Error_struct* error);

/* Each line of the text is a row; a blank, tab, comma or semicolon follows each value. The decimal
 * sign is the point. What is no number reads as 0, and so do the rest of a short row and a comma or
 * semicolon that follows another separator. */
OVRA_API void GW_BuildKernel(const char* text, GWHandle kernel, GW_Error_struct* error);

/* Smooths and keeps edges. In each of the passes, each of the four neighbours that differs by d
 * moves a pixel by d x rate / (1 + (d / threshold)^2); 0.2, 30 and 3 passes suit a U8 image, and a
 * rate above 0.25 overshoots. `halves` keeps only the even columns and rows. The source is U8, I16
 * or U16, at least 4 x 4, with a border of 3. Of its attributes the result gets only the bit depth,
 * even in place. */
OVRA_API void GW_NonLinearFiler(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                double rate, int threshold, int passes, int halves,
                                GW_Error_struct* error);

/* As ovraEdgeFilter. Results below the threshold, which loses its fraction for integer pixels,
 * become 0, except those of the mean difference. */
OVRA_API void GW_EdgeDetection(GW_GRImage_struct* source, const GW_GRImage_struct* mask,
                               GW_GRImage_struct* destination, uint32_t method, float threshold,
                               GW_Error_struct* error);

/* As ovraCannyEdgeFilter. */
OVRA_API void GW_Canny(const GW_GRImage_struct* source, GW_GRImage_struct* destination, float sigma,
                       float upperThreshold, float lowerThreshold, int windowSize,
                       GW_Error_struct* error);

typedef struct GW_NthOrderWindow {
  int32_t width, height, rank;
} GW_NthOrderWindow;

/* As ovraNthOrderFilter. */
OVRA_API void GW_NthOrder(GW_GRImage_struct* source, const GW_GRImage_struct* mask,
                          GW_GRImage_struct* destination, const GW_NthOrderWindow* window,
                          GW_Error_struct* error);

typedef struct GW_LowPassWindow {
  int32_t width, height, tolerance;
} GW_LowPassWindow;

/* As ovraLowPass. */
OVRA_API void GW_LowPass(GW_GRImage_struct* source, const GW_GRImage_struct* mask,
                         GW_GRImage_struct* destination, const GW_LowPassWindow* window,
                         GW_Error_struct* error);

/* As ovraCorrelate. The rectangle is an array of int32_t: left, top, right, bottom; an edge that it
 * lacks is the image's. */
OVRA_API void GW_Correlate(const GW_GRImage_struct* source, const GW_GRImage_struct* pattern,
                           GW_GRImage_struct* destination, GWHandle rectangle,
                           GW_Error_struct* error);

OVRA_END
