// Collects the results of a parallel loop whose parts each find any number of them.
#pragma once

#include <cstddef>
#include <iterator>
#include <map>
#include <mutex>
#include <vector>

template <class T>
class OVRAAtomicVector {
 public:
  // From any thread. `begin` is the first item of the part that found the records.
  void Append(size_t begin, std::vector<T> records) {
    const std::lock_guard lock(mutex_);
    parts_.emplace(begin, std::move(records));
  }

  // After the loop: all records in the order of the items, wherever the range was cut.
  std::vector<T> Take() {
    std::vector<T> all;
    for (auto& [begin, records] : parts_) {
      all.insert(all.end(), std::move_iterator(records.begin()), std::move_iterator(records.end()));
    }
    parts_.clear();
    return all;
  }

 private:
  std::mutex mutex_;
  std::multimap<size_t, std::vector<T>> parts_;
};
