// A clock that never goes back.
#pragma once

#include <cstdint>

struct ExpirationRecord {
  uint32_t expired;  // not used here: the host gets its answer in this word
  uint32_t reserved;
  uint64_t deadline;
};

inline void InitializeHiResTimer() {}
// Nanoseconds from an arbitrary start.
uint64_t GetHiResTime();
// Milliseconds; negative when `to` is the earlier time.
double DiffHiResTime(uint64_t from, uint64_t to);

// A duration that is not positive has expired at once.
void SetExpirationTime(ExpirationRecord* record, double milliseconds);
bool HasTimeExpired(const ExpirationRecord* record);
