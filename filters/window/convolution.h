// Convolution of grey images; ovra/filters.h tells how the result is rounded.
#pragma once

#include "filters/window/convolution_kernel.h"
#include "filters/window/window_filter.h"
#include "ovra/arithmetic.h"

// The source needs a border of half the kernel's longer side, rounded down, which is filled.
// `destination` has the source's type and takes its size and attributes; it may be the source or
// the mask, which may be null. A divisor of 0 is the sum of the weights, and one near 0 is 1. A
// kernel of fewer than three weights copies. `rounding` is a RoundingMode_enum.
Status ConvolveImpl(GRImage_struct* source, const GRImage_struct* mask, GRImage_struct* destination,
                    const ConvolutionKernel& kernel, float divisor, BorderMethod borderMethod,
                    uint32_t rounding);
