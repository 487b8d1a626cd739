// Grey and complex pixels as the numbers that references compute with.
#pragma once

#include <complex>

#include "ovra/types.h"

inline std::complex<double> Widened(double pixel) { return pixel; }
inline std::complex<double> Widened(Complex_struct pixel) { return {pixel.real, pixel.imaginary}; }
