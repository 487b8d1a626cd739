/*
 * Forwards the host's timing calls to the runtime timers; a deadline must be set before it is
 * queried.
 */
#include "gw/timers.h"
#include "platform/services/runtime/timers.h"

extern "C" void GW_InitializeHiResTimer() { InitializeHiResTimer(); }

extern "C" uint64_t GW_GetTime() { return GetHiResTime(); }

// A null time gives 0, just as two equal times do.
extern "C" double GW_DiffTime(const uint64_t* from, const uint64_t* to) {
  return from && to ? DiffHiResTime(*from, *to) : 0;
}

extern "C" void GW_SetExpirationTime(GW_Expiration* record, double milliseconds) {
  SetExpirationTime(record, milliseconds);
}

extern "C" void GW_HasTimeExpired(GW_Expiration* record) {
  if (record) record->expired = HasTimeExpired(record);
}
