// Lists that may grow to megabytes. Their blocks serve the next call as well, on whichever thread;
// those of the ordinary allocator go back to the system, and threads wait on each other for pages.
#pragma once

#include <vector>

#include "platform/services/runtime/memory.h"
#include "platform/unique_handle.h"

template <class T>
struct LargeBlockAllocator {
  using value_type = T;

  T* allocate(size_t count) {
    void* block;
    ThrowIfError(AllocateMemory(&block, count * sizeof(T)));
    return static_cast<T*>(block);
  }
  void deallocate(T* block, size_t) noexcept { (void)DisposeMemory(block); }
  bool operator==(const LargeBlockAllocator&) const = default;
};

template <class T>
using LargeVector = std::vector<T, LargeBlockAllocator<T>>;

template <class T>
using LargeArray = UniqueHandle<T[], DisposeMemory>;

// Its elements start with any value.
template <class T>
LargeArray<T> NewLargeArray(size_t count) {
  return LargeArray<T>(LargeBlockAllocator<T>().allocate(count));
}
