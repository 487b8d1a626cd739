/* How many processor cores the library uses. No result depends on it.
 *
 * A call on a large image spreads its work over the cores by itself. What must go from one pixel or
 * part to the next stays on one core:
 * - ovraDanielssonDistance and ovraWatershedTransform.
 * - The tracing of edges within some 8 pixels of each other, as in a texture, and of all edges with
 *   OVRA_CURVES_BAND or a seed step below 4. Much of ovraExtractCurves, of the ovraDetect functions
 *   of ovra/shape_detection.h and of the searches of ovra/feature_match.h is such work.
 * - In those searches the verification of the candidates: up to a quarter of the time on four
 *   cores.
 * Run several of these calls at a time, each on a thread and an image of its own, and the other
 * cores serve them. */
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
