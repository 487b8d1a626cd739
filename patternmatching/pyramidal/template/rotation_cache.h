// Keeps the samples of turned template levels between matches. Any thread may use it.
#pragma once

#include <cstdint>
#include <list>
#include <memory>
#include <mutex>
#include <unordered_map>
#include <vector>

#include "platform/function_ref.h"

namespace PatternMatching {

// Stays valid for its holder, whatever the cache does.
using SharedSamples = std::shared_ptr<const std::vector<int16_t>>;

// It grows as it fills, and beyond its budget drops what was used longest ago.
class RotationCache {
 public:
  // In bytes; a negative one is automatic, 100 MiB. The latest entry is kept in any case.
  void SetBudget(int64_t bytes);
  void Clear();

  // `make` runs on a miss, without the lock, and gives the same samples for the same key.
  SharedSamples Acquire(int key, FunctionRef<std::vector<int16_t>()> make);

 private:
  using Entries = std::list<std::pair<int, SharedSamples>>;

  SharedSamples Touch(int key);
  void Trim();

  std::mutex mutex_;
  Entries entries_;  // the latest last
  std::unordered_map<int, Entries::iterator> index_;
  size_t bytes_ = 0, budget_ = size_t{25} << 20;
};

}  // namespace PatternMatching
