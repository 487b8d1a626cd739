#include "platform/host/system.h"

#include <unistd.h>

#include <algorithm>
#include <atomic>

namespace {

std::atomic<bool> useIPP = true;
thread_local uint32_t randomState = 1;

}  // namespace

int OnlineProcessorCount() { return int(std::max(sysconf(_SC_NPROCESSORS_ONLN), 1L)); }

bool UseIPP() { return useIPP; }
void SetUseIPP(bool on) { useIPP = on; }

int CRand() {
  randomState = randomState * 214013 + 2531011;
  return int(randomState >> 16 & kCRandMax);
}
