// Euclidean distances to the background, by Danielsson's propagation of offsets.
#pragma once

#include "platform/services/images/images.h"

// ovra/binary.h has the rules.
Status DanielssonImpl(const GRImage_struct* source, GRImage_struct* destination);

// Between any two of U8, I16 and U16, or in place. The images have one size and have pixels.
// Throws.
void MapDistances(const GRImage_struct* source, GRImage_struct* distances);
