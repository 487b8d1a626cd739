#include "platform/services/runtime/kept_blocks.h"

#include <malloc.h>
#include <sys/mman.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cstdlib>
#include <mutex>
#include <span>
#include <utility>

#include "platform/services/runtime/memory.h"

namespace {

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
// A sanitizer would miss late uses of a block that lives on.
constexpr bool kKeepsBlocks = false;
#else
constexpr bool kKeepsBlocks = true;
#endif

// From a page on: malloc also gives these back to the system once a few are free in a row.
constexpr size_t kSmallest = size_t{4} << 10, kTooLarge = size_t{32} << 20;
constexpr size_t kMostBytes = size_t{128} << 20;

// Sizes come in eight steps from one power of two to the next.
constexpr size_t kSteps = 8;
constexpr size_t StepAt(size_t bytes) { return std::bit_floor(bytes) / kSteps; }
// Of the largest size that is not above `bytes`.
constexpr size_t SizeIndex(size_t bytes) {
  return kSteps * std::countr_zero(std::bit_floor(bytes) / kSmallest) + bytes / StepAt(bytes) -
         kSteps;
}

bool MayBeKept(size_t bytes) { return kKeepsBlocks && bytes >= kSmallest && bytes < kTooLarge; }

class KeptBlocks {
 public:
  // Where sizes vary, far fewer blocks wait if one of up to half as much again will do.
  void* Take(size_t bytes) {
    const std::lock_guard lock(mutex_);
    const size_t first = SizeIndex(bytes), end = std::min(first + kSteps / 2, sizes_.size());
    for (Size& size : std::span(sizes_).subspan(first, end - first)) {
      if (size.count == 0) continue;
      void* const block = size.blocks[--size.count];
      bytes_ -= malloc_usable_size(block);
      return block;
    }
    return nullptr;
  }

  bool Keep(void* block, size_t capacity) {
    const std::lock_guard lock(mutex_);
    Size& size = sizes_[SizeIndex(capacity)];
    // One that is freed twice must not serve two callers.
    const auto kept = std::span(size.blocks).first(size.count);
    if (std::ranges::find(kept, block) != kept.end()) return true;
    // malloc learns from the first large blocks that are freed how much it should hold itself.
    if (!std::exchange(size.isKnown, true) || size.count == size.blocks.size()) return false;
    // Sizes that nobody asks for any more must not fill the room for ever.
    if (bytes_ + capacity > kMostBytes) FreeAllLocked();
    bytes_ += capacity;
    size.blocks[size.count++] = block;
    return true;
  }

  bool FreeAll() {
    const std::lock_guard lock(mutex_);
    return FreeAllLocked();
  }

 private:
  struct Size {
    size_t count = 0;
    bool isKnown = false;
    std::array<void*, 1024> blocks{};  // an inspection may hold hundreds of images at once
  };

  bool FreeAllLocked() {
    for (Size& size : sizes_) {
      while (size.count > 0) std::free(size.blocks[--size.count]);
    }
    return std::exchange(bytes_, 0) > 0;
  }

  std::mutex mutex_;
  std::array<Size, SizeIndex(kTooLarge)> sizes_;
  size_t bytes_ = 0;
};

class KeptMappings {
 public:
  void* Take(size_t bytes) {
    const std::lock_guard lock(mutex_);
    for (size_t i = count_; i > 0; --i) {
      if (mappings_[i - 1].bytes == bytes) return Remove(i - 1).first;
    }
    return nullptr;
  }

  // The oldest make room.
  void Keep(void* first, size_t bytes) {
    const std::lock_guard lock(mutex_);
    while (count_ > 0 && (count_ == mappings_.size() || bytes_ + bytes > kMostBytes)) UnmapOldest();
    bytes_ += bytes;
    mappings_[count_++] = {first, bytes};
  }

  bool FreeAll() {
    const std::lock_guard lock(mutex_);
    const bool any = count_ > 0;
    while (count_ > 0) UnmapOldest();
    return any;
  }

 private:
  struct Mapping {
    void* first;
    size_t bytes;
  };

  Mapping Remove(size_t index) {
    const Mapping removed = mappings_[index];
    const auto place = mappings_.begin() + index;
    std::copy(place + 1, mappings_.begin() + count_--, place);
    bytes_ -= removed.bytes;
    return removed;
  }
  void UnmapOldest() {
    const Mapping oldest = Remove(0);
    munmap(oldest.first, oldest.bytes);
  }

  std::mutex mutex_;
  std::array<Mapping, 32> mappings_{};  // from the oldest on
  size_t count_ = 0, bytes_ = 0;
};

// Usable in constructors and destructors of static objects, and no page of them is touched early.
constinit KeptBlocks keptBlocks;
constinit KeptMappings keptMappings;

}  // namespace

size_t RoundedForKeeping(size_t bytes) {
  if (!MayBeKept(bytes)) return bytes;
  const size_t step = StepAt(bytes);
  return (bytes + step - 1) / step * step;
}

void* TakeKeptBlock(size_t bytes) { return MayBeKept(bytes) ? keptBlocks.Take(bytes) : nullptr; }

bool KeepBlock(void* block) {
  const size_t capacity = malloc_usable_size(block);
  return MayBeKept(capacity) && keptBlocks.Keep(block, capacity);
}

void* TakeKeptMapping(size_t bytes) { return keptMappings.Take(bytes); }

void ReleaseMapping(void* first, size_t bytes) {
  if (kKeepsBlocks && bytes <= kMostBytes) return keptMappings.Keep(first, bytes);
  munmap(first, bytes);
}

bool FreeKeptBlocks() {
  const bool hadBlocks = keptBlocks.FreeAll();
  return keptMappings.FreeAll() || hadBlocks;
}

void RunWithSpareMemory(FunctionRef<void()> work, FunctionRef<void()> again) {
  void* spare;
  ThrowIfError(AllocateMemory(&spare, size_t{1} << 20));
  const Status status = StatusOf(work);
  (void)DisposeMemory(spare);
  if (status != kOutOfMemory) return ThrowIfError(status);
  FreeKeptBlocks();  // the spare one too: ordinary allocations do not get them
  again();
}
