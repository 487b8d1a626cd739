/* The graphical environment's data as they reach the GW_ functions.
 *
 * A GW_ function, unless it disposes of a session or a set, does nothing when an error comes in. It
 * reports its own in the same cluster; all zeros is a cluster without an error. Unlike in ovra.h,
 * the sources come before the destination. Unless it says otherwise, a destination that names no
 * image means "in place": it is set to the first source. A mask is optional. A reference to a
 * released image is an error, except that an optional one counts as absent. */
#pragma once

#include "ovra/types.h"

/* An array or a string: a pointer to a pointer to a block, both from malloc. The library may move
 * the block, never the pointer to it. The block starts with a uint32_t count; the elements follow
 * at byte 4, or at byte 8 when they are aligned to 8. Strings have no terminator. A two-dimensional
 * array holds rows, columns and, from byte 8, its cells row after row.
 * NULL is an empty array. An output inside a record gets a new handle if it is NULL; one that is
 * passed by value needs a handle. The caller frees both the block and the pointer to it. */
typedef uint8_t** GWHandle;

/* Names an image, or none. */
typedef struct GW_GRImage_struct {
  GRImage_struct* image;
} GW_GRImage_struct;

typedef struct GW_Error_struct {
  uint8_t status; /* non-zero: an error has occurred */
  int32_t code;
  GWHandle source; /* string: the function that failed */
} GW_Error_struct;

typedef struct GW_FloatRange {
  float minimum, maximum;
} GW_FloatRange;
