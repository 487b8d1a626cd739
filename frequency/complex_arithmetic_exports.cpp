/*
 * Offers the four complex operations as C functions. Each tells GWCall how its three images are
 * used, and GWCall passes them in the same order to a lambda that calls the matching engine. The
 * outcome is reported through `error`, since the functions return nothing.
 */
#include "frame/calls/export.h"
#include "frequency/complex_arithmetic.h"
#include "gw/frequency.h"

extern "C" void GW_ComplexAdd(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                              GW_GRImage_struct* destination, const Complex_struct* constant,
                              GW_Error_struct* error) {
  // `constant` bypasses the image list and goes to the engine unchecked; the engine refuses a call
  // that has neither a second image nor a constant. Without a destination the result replaces the
  // first image.
  GWCall(176, error, {Read(first), ReadIfGiven(second), WriteOrInPlace(destination)},
         [&](auto* a, auto* b, auto* to) { return ComplexAddImpl(a, b, to, constant); });
}

extern "C" void GW_ComplexSubtract(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                                   GW_GRImage_struct* destination, const Complex_struct* constant,
                                   GW_Error_struct* error) {
  GWCall(185, error, {Read(first), ReadIfGiven(second), WriteOrInPlace(destination)},
         [&](auto* a, auto* b, auto* to) { return ComplexSubtractImpl(a, b, to, constant); });
}

extern "C" void GW_ComplexMultiply(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                                   GW_GRImage_struct* destination, const Complex_struct* constant,
                                   GW_Error_struct* error) {
  GWCall(182, error, {Read(first), ReadIfGiven(second), WriteOrInPlace(destination)},
         [&](auto* a, auto* b, auto* to) { return ComplexMultiplyImpl(a, b, to, constant); });
}

extern "C" void GW_ComplexDivide(const GW_GRImage_struct* first, const GW_GRImage_struct* second,
                                 GW_GRImage_struct* destination, const Complex_struct* constant,
                                 GW_Error_struct* error) {
  // The order of the list decides which image is the dividend and which the divisor.
  GWCall(179, error, {Read(first), ReadIfGiven(second), WriteOrInPlace(destination)},
         [&](auto* a, auto* b, auto* to) { return ComplexDivideImpl(a, b, to, constant); });
}
