// A clock that never goes back.
#pragma once

#include <cstdint>

#include "gw/timers.h"

using ExpirationRecord = GW_Expiration;

inline void InitializeHiResTimer() {}
// Nanoseconds from an arbitrary start.
uint64_t GetHiResTime();
// Milliseconds; negative when `to` is the earlier time.
double DiffHiResTime(uint64_t from, uint64_t to);

// A duration that is not positive has expired at once.
void SetExpirationTime(ExpirationRecord* record, double milliseconds);
bool HasTimeExpired(const ExpirationRecord* record);
