/* Labelling: numbers for the particles of a binary image. */
#pragma once

#include "ovra/types.h"

OVRA_BEGIN

/* Numbers the connected sets of non-zero pixels from 1, in the raster order of their first pixels;
 * the background becomes 0. Corners connect when the low 16 bits of connectivity8 are not 0.
 *
 * Both images are U8, I16 or U16, and they may be the same. The source needs a border of 1 pixel,
 * or 2 when corners connect, which is cleared. The destination takes its size. Labels stop at 255
 * in U8 and at 65535 otherwise; those above 32767 read as negative in I16. particleCount may be
 * NULL.
 *
 * Returns 1, or 0 with the reason in ovraGetLastError. */
OVRA_API int ovraLabel(GRImage_struct* destination, GRImage_struct* source, int connectivity8,
                       int32_t* particleCount);

/* The same for any two grey images, which need no border. Labels stop at the type's largest value,
 * and at 2^24 in float. The destination takes no attributes, and keeps the particles for measuring
 * (ovra/particles.h). */
OVRA_API int ovraLabel2(GRImage_struct* destination, GRImage_struct* source, int connectivity8,
                        int32_t* particleCount);

OVRA_END
