#include "platform/host/system.h"

#include <atomic>
#include <clocale>
#include <cstdlib>

namespace {

std::atomic<bool> useTunedKernels = true;
thread_local uint32_t randomState = 1;

}  // namespace

bool UseIPP() { return useTunedKernels; }
void SetUseIPP(bool on) { useTunedKernels = on; }

int CRand() {
  randomState = randomState * 214013 + 2531011;
  return int(randomState >> 16 & kCRandMax);
}

void CSrand(uint32_t seed) { randomState = seed; }

double CAtof(const char* text) {
  static const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr);
  return strtod_l(text, nullptr, plain);
}
