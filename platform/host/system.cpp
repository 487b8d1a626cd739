#include "platform/host/system.h"

#include <cpuid.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <clocale>
#include <cstdlib>

namespace {

std::atomic<bool> useTunedKernels = true;
thread_local uint32_t randomState = 1;

}  // namespace

int OnlineProcessorCount() { return int(std::max(sysconf(_SC_NPROCESSORS_ONLN), 1L)); }

std::string ProcessorVendor() {
  unsigned lastLeaf, text[3];
  if (!__get_cpuid(0, &lastLeaf, &text[0], &text[2], &text[1])) return {};
  return {reinterpret_cast<const char*>(text), sizeof text};
}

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
