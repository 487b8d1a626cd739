/* The frequency domain for the graphical environment; ovra/frequency.h describes spectra. */
#pragma once

#include "gw/types.h"
#include "ovra/frequency.h"

OVRA_BEGIN

/* As ovraFFT and ovraInverseFFT; these two need a destination of their own. */
OVRA_API void GW_FFT(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                     GW_Error_struct* error);
OVRA_API void GW_InverseFFT(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                            GW_Error_struct* error);

/* A complex image and a second one, grey or complex, or `constant` when `second` names no image.
 * Adding and multiplying take the images in either order. Division by zero gives NaN. */
OVRA_API void GW_ComplexAdd(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                            GW_GRImage_struct* destination, const Complex_struct* constant,
                            GW_Error_struct* error);
OVRA_API void GW_ComplexSubtract(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                                 GW_GRImage_struct* destination, const Complex_struct* constant,
                                 GW_Error_struct* error);
OVRA_API void GW_ComplexMultiply(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                                 GW_GRImage_struct* destination, const Complex_struct* constant,
                                 GW_Error_struct* error);
OVRA_API void GW_ComplexDivide(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                               GW_GRImage_struct* destination, const Complex_struct* constant,
                               GW_Error_struct* error);

/* As ovraAttenuate and ovraTruncate, but 0 means the high frequencies and all else the low ones. */
OVRA_API void GW_ComplexAttenuate(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                  int32_t low, GW_Error_struct* error);
OVRA_API void GW_ComplexTruncate(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                 int32_t low, float percentage, GW_Error_struct* error);

/* As ovraConjugate. */
OVRA_API void GW_ComplexConjugate(const GW_GRImage_struct* source, GW_GRImage_struct* destination,
                                  GW_Error_struct* error);

/* As ovraFlipFrequencies. */
OVRA_API void GW_ComplexFlipFrequency(const GW_GRImage_struct* source,
                                      GW_GRImage_struct* destination, GW_Error_struct* error);

/* As ovraExtractComplexPlane. */
OVRA_API void GW_ComplexPlaneToImage(const GW_GRImage_struct* source,
                                     GW_GRImage_struct* destination, uint32_t plane,
                                     GW_Error_struct* error);

/* Replaces the real or the imaginary plane of `image`, which takes the size of `newValues`. */
OVRA_API void GW_ImageToComplexPlane(const GW_GRImage_struct* newValues, GW_GRImage_struct* image,
                                     uint32_t plane, GW_Error_struct* error);

/* Fills a complex image from a table of Complex_struct, whose size it takes. */
OVRA_API void GW_ArrayToComplexImage(GW_GRImage_struct* image, GWHandle pixels,
                                     GW_Error_struct* error);

/* The same for the real or the imaginary plane, from a table of floats. */
OVRA_API void GW_ArrayToComplexPlane(GW_GRImage_struct* image, GWHandle values, uint32_t plane,
                                     GW_Error_struct* error);

/* Fills a table of Complex_struct. `rectangle` is an array of int32_t: left, top, right, bottom;
 * what it lacks is the edge of the image. */
OVRA_API void GW_ComplexImageToArray(const GW_GRImage_struct* image, GWHandle rectangle,
                                     GWHandle pixels, GW_Error_struct* error);

/* The same for one plane (ComplexPlaneCode), into a table of floats. */
OVRA_API void GW_ComplexPlaneToArray(const GW_GRImage_struct* image, GWHandle rectangle,
                                     uint32_t plane, GWHandle values, GW_Error_struct* error);

OVRA_END
