/*
 * Keeps samples in a list ordered by last use, with an index from key to list node, both guarded
 * by one mutex. Acquire moves a hit to the end, or makes and adds the samples; Trim then drops
 * entries from the front.
 */
#include "patternmatching/pyramidal/template/rotation_cache.h"

namespace PatternMatching {

static size_t BytesOf(const SharedSamples& samples) { return samples->size() * sizeof(int16_t); }

void RotationCache::SetBudget(int64_t bytes) {
  constexpr size_t kAutomaticBudget = size_t{100} << 20;
  const std::lock_guard lock(mutex_);
  budget_ = bytes < 0 ? kAutomaticBudget : size_t(bytes);
  Trim();
}

void RotationCache::Clear() {
  const std::lock_guard lock(mutex_);
  index_.clear();
  entries_.clear();
  bytes_ = 0;
}

SharedSamples RotationCache::Acquire(int key, FunctionRef<std::vector<int16_t>()> make) {
  std::unique_lock lock(mutex_);
  if (SharedSamples kept = Touch(key)) return kept;
  lock.unlock();
  const SharedSamples samples = std::make_shared<std::vector<int16_t>>(make());
  Entries entry{{key, samples}};
  lock.lock();
  // Splicing moves the node without copying it, so the iterator stored in the index stays valid. A
  // thread that comes second returns its own samples and leaves the cache as it is.
  if (index_.emplace(key, entry.begin()).second) {  // another thread may have been faster
    entries_.splice(entries_.end(), entry);
    bytes_ += BytesOf(samples);
    Trim();
  }
  return samples;
}

SharedSamples RotationCache::Touch(int key) {
  const auto found = index_.find(key);
  if (found == index_.end()) return nullptr;
  entries_.splice(entries_.end(), entries_, found->second);
  return entries_.back().second;
}

void RotationCache::Trim() {
  while (bytes_ > budget_ && entries_.size() > 1) {
    bytes_ -= BytesOf(entries_.front().second);
    index_.erase(entries_.front().first);
    entries_.pop_front();
  }
}

}  // namespace PatternMatching
