/* Functions that remain so that old programs still load. Each takes the arguments of the function
 * without "_Bounded" in its name, reads none of them and reports OVRA_ERR_ObsoleteFunction. */
#pragma once

#include "gw/types.h"

/* A reference, a handle or any other pointer. */
typedef const void* GWAny;

OVRA_BEGIN

#define OVRA_OBSOLETE(name, id, ...) OVRA_API void name(__VA_ARGS__, GW_Error_struct* error);
#include "gw/obsolete.inc"
#undef OVRA_OBSOLETE

OVRA_END
