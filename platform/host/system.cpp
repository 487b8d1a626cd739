/*
 * Counts processors and draws pseudo-random numbers from a state that each thread has for itself.
 */
#include "platform/host/system.h"

#include <unistd.h>

#include <algorithm>

namespace {

thread_local uint32_t randomState = 1;

}  // namespace

int OnlineProcessorCount() { return int(std::max(sysconf(_SC_NPROCESSORS_ONLN), 1L)); }

int CRand() {
  // Wraps modulo 2^32. From 1 it becomes 2745024, whose upper half is 41.
  randomState = randomState * 214013 + 2531011;
  return int(randomState >> 16 & kCRandMax);
}
