/*
 * Measures time in nanoseconds on the steady clock and keeps deadlines as points on it.
 */
#include "platform/services/runtime/timers.h"

#include <algorithm>
#include <chrono>

uint64_t GetHiResTime() {
  return std::chrono::nanoseconds(std::chrono::steady_clock::now().time_since_epoch()).count();
}

// The unsigned difference wraps, and the cast restores its sign.
double DiffHiResTime(uint64_t from, uint64_t to) { return double(int64_t(to - from)) / 1e6; }

void SetExpirationTime(ExpirationRecord* record, double milliseconds) {
  // NaN fails the comparison and gives 0; the cap keeps infinity within range of the cast.
  const double nanoseconds = milliseconds > 0 ? std::min(milliseconds * 1e6, 0x1p62) : 0;
  if (record) record->deadline = GetHiResTime() + uint64_t(nanoseconds);
}

bool HasTimeExpired(const ExpirationRecord* record) {
  return !record || GetHiResTime() >= record->deadline;
}
