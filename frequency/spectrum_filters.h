// Filters on a spectrum as the transform leaves it: low frequencies in the four corners, high ones
// in the centre.
//
// Both images are complex and may be the same. The destination takes the source's size and
// attributes; one that is not complex is emptied.
#pragma once

#include "ovra/types.h"
#include "platform/services/runtime/status.h"

enum class Frequencies { kLow, kHigh };

// Weakens those frequencies by the product of a linear ramp along each axis.
Status ComplexAttenuateImpl(const GRImage_struct* source, GRImage_struct* destination,
                            Frequencies weakened);

// Clears those frequencies. The low ones are quarter ellipses around the corners, whose half axes
// are `percentage` (limited to 0 to 100) of half the width and height.
Status ComplexTruncateImpl(const GRImage_struct* source, GRImage_struct* destination,
                           Frequencies cleared, float percentage);

// Exchanges opposite quadrants. The last column or row of an odd size stays where it is.
Status ComplexFlipFrequencyImpl(const GRImage_struct* source, GRImage_struct* destination);

Status ComplexConjugateImpl(const GRImage_struct* source, GRImage_struct* destination);
