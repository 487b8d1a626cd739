// The two-dimensional Fourier transform of images of any size, computed in double precision.
//
// A spectrum is a complex image with frequency 0 at pixel (0, 0); the frequencies above half the
// width or height are the negative ones. The destination takes the source's size, keeps its own
// attributes and must be another image.
#pragma once

#include "ovra/types.h"
#include "platform/services/runtime/status.h"

// From a U8, I16, float or complex image; unscaled.
Status FFTImpl(const GRImage_struct* source, GRImage_struct* destination);

// Into a U8, I16, float or complex image; divided by the number of pixels. Integers are clamped and
// rounded to the nearest, halves upward.
//
// A real image needs only half of each column once the rows are transformed: the real parts come
// from the upper half and the imaginary parts from the lower one. That matters only for a spectrum
// without the symmetry of a real image's.
Status InverseFFTImpl(const GRImage_struct* source, GRImage_struct* destination);
