/* Thresholds: which pixels of an image belong to objects. */
#pragma once

#include "ovra/types.h"

OVRA_BEGIN

/* Sets the pixels outside [minimum, maximum] to 0. Those inside become newValue when the low byte
 * of useNewValue is not 0, and keep their value otherwise. A reversed range is empty.
 *
 * The source is U8, I16, U16 or float. For the integer types the three numbers are limited to the
 * type's range and lose their fraction. The destination has the source's type and takes its size;
 * it may be the source. A new value other than 0 sets the bit depth of a U16 destination, and of an
 * I16 destination that has one, to the bits it needs, at least 8.
 *
 * Returns 1, or 0 with the reason in ovraGetLastError. */
OVRA_API int ovraThreshold(GRImage_struct* destination, const GRImage_struct* source, float minimum,
                           float maximum, int useNewValue, float newValue);

OVRA_END
