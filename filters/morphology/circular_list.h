// A double-ended queue that never grows.
#pragma once

#include <vector>

#include "platform/services/runtime/status.h"

// Pushing onto a full list and popping from an empty one throw kCapacityExceeded.
template <class T>
class CircularList {
 public:
  explicit CircularList(size_t capacity) : slots_(capacity) {}

  size_t size() const { return count_; }

  void PushBack(T value) {
    ThrowUnless(count_ < slots_.size(), kCapacityExceeded);
    slots_[Place(count_++)] = value;
  }
  void PushFront(T value) {
    ThrowUnless(count_ < slots_.size(), kCapacityExceeded);
    front_ = Place(slots_.size() - 1);
    slots_[front_] = value;
    ++count_;
  }
  T PopBack() {
    ThrowUnless(count_ > 0, kCapacityExceeded);
    return slots_[Place(--count_)];
  }
  T PopFront() {
    ThrowUnless(count_ > 0, kCapacityExceeded);
    const T value = slots_[front_];
    front_ = Place(1);
    --count_;
    return value;
  }

 private:
  size_t Place(size_t index) const { return (front_ + index) % slots_.size(); }

  std::vector<T> slots_;
  size_t front_ = 0, count_ = 0;
};
