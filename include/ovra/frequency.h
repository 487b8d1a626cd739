/* The frequency domain. A spectrum is a complex image with frequency 0 at pixel (0, 0): the low
 * frequencies lie in the four corners, the high ones in the centre.
 *
 * The destination takes the source's size and, except in the two transforms, may be the source.
 * ovraAdd, ovraSubtract, ovraMultiply and ovraDivide take complex images too. */
#pragma once

#include "ovra/types.h"

OVRA_BEGIN

typedef enum ComplexPlaneCode {
  OVRA_COMPLEX_REAL = 0,
  OVRA_COMPLEX_IMAGINARY = 1,
  OVRA_COMPLEX_MAGNITUDE = 2,
  OVRA_COMPLEX_PHASE = 3 /* degrees, -180 to 180 */
} ComplexPlaneCode;

/* Which frequencies a filter acts on; any other value means the high ones. */
typedef enum FrequencyMode_enum {
  OVRA_LOW_FREQUENCIES = 0,
  OVRA_HIGH_FREQUENCIES = 1
} FrequencyMode_enum;

/* The spectrum, into a complex image, of a U8, I16, float or complex image of any size but 0; cast
 * U16 to float first. It is not scaled: F(u, v) = sum of f(x, y) exp(-2 pi i (u x / W + v y / H)).
 * So stripes with u periods across and v down show around the pixels (u, v) and (W - u, H - v).
 * Clear some 11 x 11 pixels around both, or 25 x 25 on a plain surface, by ovraFillImage under a
 * mask, and stripes stay visible only near the image's edges. The two pixels alone hold them only
 * if u and v are whole. */
OVRA_API int ovraFFT(GRImage_struct* destination, const GRImage_struct* source);

/* Undoes ovraFFT, into a U8, I16, float or complex image. Integers are rounded and clamped. A
 * spectrum has no bit depth: set that of an I16 result again, or it turns white in 8 bits.
 * Only a complex destination gives the true inverse of a spectrum that is not symmetric like that
 * of a real image, F(-u, -v) = conj F(u, v). */
OVRA_API int ovraInverseFFT(GRImage_struct* destination, const GRImage_struct* source);

/* Weakens the frequencies of `mode` (FrequencyMode_enum) by the product of a linear ramp along each
 * axis of more than one pixel. For the low ones the ramps are 0 along the spectrum's edges, so that
 * level and upright structures vanish however fine they are. */
OVRA_API int ovraAttenuate(GRImage_struct* destination, const GRImage_struct* source, int32_t mode);

/* Clears the frequencies of `mode` (FrequencyMode_enum): OVRA_HIGH_FREQUENCIES makes a low-pass.
 * The low ones are quarter ellipses around the corners, whose axes are `percentage`, limited to 0
 * to 100, of half the width and height. With an axis below 1 pixel, as in an image of one row, a
 * low-pass leaves nothing, not even the mean. */
OVRA_API int ovraTruncate(GRImage_struct* destination, const GRImage_struct* source, int32_t mode,
                          float percentage);

/* Negates the imaginary parts. */
OVRA_API int ovraConjugate(GRImage_struct* destination, const GRImage_struct* source);

/* Exchanges opposite quadrants, which moves frequency 0 to the centre or back. The last column or
 * row of an odd size stays where it is. */
OVRA_API int ovraFlipFrequencies(GRImage_struct* destination, const GRImage_struct* source);

/* Writes a plane (ComplexPlaneCode) into a float image; without its fraction into a U8 image
 * (clamped, the phase without its sign) or an I16 image (the low 16 bits). A complex destination
 * takes the real or the imaginary plane and has 0 in the other. */
OVRA_API int ovraExtractComplexPlane(GRImage_struct* destination, const GRImage_struct* source,
                                     uint32_t plane);

/* Copies the source with its real or imaginary plane replaced by `newValues`: a U8, I16 or float
 * image, or that plane of a complex one. The destination takes the size and attributes of
 * `newValues`; if the source has another size, its other plane is not to be relied on. */
OVRA_API int ovraReplaceComplexPlane(GRImage_struct* destination, const GRImage_struct* source,
                                     const GRImage_struct* newValues, uint32_t plane);

/* The same from one float for each pixel of the source, row after row. */
OVRA_API int ovraArrayToComplexPlane(GRImage_struct* destination, const GRImage_struct* source,
                                     const float* newValues, uint32_t plane);

/* A plane (ComplexPlaneCode) of the pixels in `rectangle`, row after row; release it with
 * ovraDispose. `rows` and `columns` may be NULL; both are 0 when the rectangle misses the image. */
OVRA_API float* ovraComplexPlaneToArray(const GRImage_struct* image, uint32_t plane,
                                        Rect_struct rectangle, int32_t* rows, int32_t* columns);

OVRA_END
