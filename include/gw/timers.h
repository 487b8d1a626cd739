/* A clock that never goes back. These functions report nothing. */
#pragma once

#include "gw/types.h"

typedef struct GW_Expiration {
  uint32_t expired; /* the answer of the last GW_HasTimeExpired: 1 or 0 */
  uint32_t reserved;
  uint64_t deadline;
} GW_Expiration;

OVRA_BEGIN

/* The clock needs no preparation; calling this is optional. */
OVRA_API void GW_InitializeHiResTimer(void);
/* Nanoseconds from an arbitrary start. */
OVRA_API uint64_t GW_GetTime(void);
/* Milliseconds between two such times; negative when `to` is the earlier one, 0 for a NULL. */
OVRA_API double GW_DiffTime(const uint64_t* from, const uint64_t* to);

/* Sets the deadline, counted from now. A duration that is not positive has expired at once. */
OVRA_API void GW_SetExpirationTime(GW_Expiration* record, double milliseconds);
OVRA_API void GW_HasTimeExpired(GW_Expiration* record);

OVRA_END
