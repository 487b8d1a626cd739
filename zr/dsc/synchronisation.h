#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>

namespace zr::dsc {

class AtomicCounter {
 public:
  explicit AtomicCounter(int32_t value = 0) : value_(value) {}

  void Set(int32_t value) { value_ = value; }
  // Both return the new value.
  int32_t Increment() { return ++value_; }
  int32_t Decrement() { return --value_; }
  // Returns the old value.
  int32_t Exchange(int32_t value) { return value_.exchange(value); }

 private:
  std::atomic<int32_t> value_;
};

// Its owner may enter it again. Hold it with std::lock_guard.
using CriticalSection = std::recursive_mutex;

// Set lets one waiter pass, also one that comes later. A second Set before that adds nothing.
class Event {
 public:
  void Set() {
    set_ = true;
    set_.notify_one();
  }
  void Wait() {
    while (!set_.exchange(false)) set_.wait(false);
  }

 private:
  std::atomic<bool> set_ = false;
};

}  // namespace zr::dsc
