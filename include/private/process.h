/* Aids for private tools. None of them records an outcome. */
#pragma once

#include "ovra/types.h"

OVRA_BEGIN

/* printf, for callers that cannot reach the C library. */
OVRA_API int PrintfWrapper(const char* format, ...) __attribute__((format(printf, 1, 2)));

/* Writes the constants 4, 3 and 1, and returns 1. Any output may be NULL. */
OVRA_API int Q417(int32_t* first, int32_t* second, int32_t* instructionSet);

/* These exist so that their callers load. They do nothing, whatever arguments they are given. */
OVRA_API void GW_DebugGetValue(void);
OVRA_API void Priv_ClearAllMatchListCheckPoint(void);
OVRA_API void Priv_GetCoarseMatchLocations(void);
OVRA_API void Priv_GetKeysAndUsedPyrLevel(void);
OVRA_API void Priv_SetFlagValue(void);

OVRA_END
