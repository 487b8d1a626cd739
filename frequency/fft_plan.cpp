#include "frequency/fft_plan.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <span>

#include "frequency/fft_stage.h"
#include "platform/services/runtime/address_map.h"

using Fourier::Batch;
using Fourier::FFTStage;

namespace {

// So many batches stay in the first-level cache from one stage to the next.
constexpr size_t kCachedLength = 192;

// Twos are joined to eights and fours where there are several. The largest prime comes last, where
// it needs no twiddles.
std::vector<int> Radices(int length) {
  std::vector<int> radices;
  while (length % 2 == 0) {
    const int twos = length & -length;
    radices.push_back(twos == 16 ? 4 : std::min(twos, 8));
    length /= radices.back();
  }
  for (int prime = 3; prime <= length / prime; prime += 2)
    for (; length % prime == 0; length /= prime) radices.push_back(prime);
  if (length > 1) radices.push_back(length);
  return radices;
}

// Depth first until a part fits the cache, then stage by stage.
void RunStages(std::span<const FFTStage> stages, Batch* data, Batch* scratch) {
  if (stages.empty()) return;
  const FFTStage& first = stages.front();
  if (first.length() <= kCachedLength) {
    size_t count = 1;
    for (const FFTStage& stage : stages) {
      stage.Run(data, count, scratch);
      count *= stage.radix;
    }
    return;
  }
  first.Run(data, 1, scratch);
  for (int j = 0; j < first.radix; ++j)
    RunStages(stages.subspan(1), data + j * first.span, scratch);
}

struct FFTPlanCache {
  std::mutex lock;
  std::map<int, std::shared_ptr<const FFTPlan>> plans;
};

// Never destroyed, because shut-down may come after the destructors of static objects.
FFTPlanCache& Cache() { return Immortal<FFTPlanCache>(); }

}  // namespace

FFTPlan::FFTPlan(int length) : positions_(length) {
  int span = length;
  for (int radix : Radices(length)) {
    span /= radix;
    scratchSize_ = std::max(scratchSize_, stages_.emplace_back(radix, span).scratchSize);
  }
  for (int k = 0; k < length; ++k) {
    int digits = k;
    for (const FFTStage& stage : stages_) {
      positions_[k] += digits % stage.radix * stage.span;
      digits /= stage.radix;
    }
  }
}

FFTPlan::~FFTPlan() = default;

void FFTPlan::Transform(Batch* data, Batch* scratch) const { RunStages(stages_, data, scratch); }

std::shared_ptr<const FFTPlan> AcquireFFTPlan(int length) {
  constexpr size_t kMostKept = 64;  // or pictures of ever other sizes would fill the memory
  const std::lock_guard held(Cache().lock);
  auto& plans = Cache().plans;
  if (plans.size() >= kMostKept && !plans.contains(length)) plans.clear();
  auto& plan = plans[length];
  if (!plan) plan = std::make_shared<const FFTPlan>(length);
  return plan;
}

void ClearFFTPlanCache() {
  const std::lock_guard held(Cache().lock);
  Cache().plans.clear();
}
