/* How many processor cores the library uses. No result depends on it.
 *
 * A call on a large image spreads its work over the cores by itself. Some must go from one pixel to
 * the next and stay on one core, such as ovraDanielssonDistance, ovraWatershedTransform and the
 * tracing of edges that lie within some 8 pixels of each other, as in a texture, or of all edges
 * with OVRA_CURVES_BAND or a seed step below 4. Much of ovraExtractCurves, the ovraDetect functions
 * of ovra/shape_detection.h and the searches of ovra/feature_match.h is such work. Those searches
 * also verify one candidate after another, since each builds on the lines that were fitted for
 * those before it: 1 to 10 percent of the time on one core, and up to a quarter on four. Run
 * several of these at a time, each on a thread and an image of its own, and the other cores serve
 * them. */
#pragma once

#include "ovra/types.h"

typedef enum MulticoreOperation_enum {
  OVRA_GET_CORES = 0,
  OVRA_SET_CORES = 1, /* for the whole process; waits for the calls that run, not for later ones */
  OVRA_USE_ALL_CORES = 2
} MulticoreOperation_enum;

OVRA_BEGIN

/* `operation` is a MulticoreOperation_enum. `*cores` is read by OVRA_SET_CORES only, where 0 or too
 * many means all; it always becomes the number now in force. Where the system limits the threads of
 * a process, "all" are as many as it could have at the first call. Returns 1 or 0. */
OVRA_API int ovraMulticoreOptions(uint32_t operation, uint32_t* cores);

/* The logical processors of the machine, whether or not the process may use them all. */
OVRA_API int GetSystemNumCores(void);

OVRA_END
