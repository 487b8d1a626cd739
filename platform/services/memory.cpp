/*
 * Allocates and frees memory, and remembers for single objects a procedure that disposes of them
 * in place of a plain free. The registrations are spread by address over shards, each with its own
 * mutex. DisposeObject looks an object up there, calls its procedure outside the lock, and falls
 * back to free if it has none.
 */
#include "platform/services/memory.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <mutex>

#include "platform/services/address_map.h"

namespace {

// A larger request comes from damaged data or a negative size.
constexpr uint64_t kLargestBlock = uint64_t{1} << 39;

struct Disposal {
  DisposeProc procedure = nullptr;
  void* context = nullptr;
  // A lasting entry survives DisposeObject; only ForgetDisposeProc removes it.
  bool lasting = false;
};

// Every array and image that is freed asks here: an empty shard answers without its mutex.
class alignas(64) DisposalShard {
 public:
  void Set(const void* object, Disposal disposal) {
    const std::lock_guard lock(mutex_);
    disposals_[object] = disposal;
    inUse_ = true;
  }
  Disposal Find(const void* object) {
    // Reads the flag without the lock, so an object's registration must be complete before another
    // thread asks for it.
    if (!inUse_) return {};
    const std::lock_guard lock(mutex_);
    const auto found = disposals_.find(object);
    return found == disposals_.end() ? Disposal{} : found->second;
  }
  Disposal Take(const void* object, bool evenLasting) {
    if (!inUse_) return {};
    const std::lock_guard lock(mutex_);
    const auto found = disposals_.find(object);
    if (found == disposals_.end()) return {};
    const Disposal disposal = found->second;
    if (evenLasting || !disposal.lasting) disposals_.erase(found);
    // Clearing the flag with the last entry lets later lookups skip the mutex again.
    if (disposals_.empty()) inUse_ = false;
    return disposal;
  }

 private:
  std::mutex mutex_;
  std::atomic<bool> inUse_ = false;
  AddressMap<Disposal> disposals_;
};

// Addresses that are multiples of 16 would reach only 4 of 64 shards, but modulo 61 they reach
// them all.
DisposalShard& ShardOf(const void* object) {
  struct Shards {
    DisposalShard all[61];  // a prime, as addresses share their low bits
  };
  auto& shards = Immortal<Shards>().all;
  return shards[reinterpret_cast<uintptr_t>(object) % std::size(shards)];
}

Status Register(void* object, Disposal disposal) {
  // A null procedure is refused because DisposeObject takes it to mean that nothing is registered.
  if (!object || !disposal.procedure) return kNullPointer;
  return StatusOf([&] { ShardOf(object).Set(object, disposal); });
}

}  // namespace

// Zero bytes are raised to one, since malloc(0) may return null and would look like a failure. On
// failure `*out` is null.
Status AllocateMemory(void** out, uint64_t bytes) {
  if (!out) return kNullPointer;
  *out = bytes <= kLargestBlock ? std::malloc(std::max<uint64_t>(bytes, 1)) : nullptr;
  return *out ? kSuccess : kOutOfMemory;
}

Status ReallocateMemory(void** block, uint64_t bytes) {
  if (!block) return kNullPointer;
  if (bytes > kLargestBlock) return kOutOfMemory;
  void* moved = std::realloc(*block, std::max<uint64_t>(bytes, 1));
  // The old block is still valid here and `*block` still points to it.
  if (!moved) return kOutOfMemory;
  *block = moved;
  return kSuccess;
}

Status DisposeMemory(void* block) {
  std::free(block);
  return kSuccess;
}

Status RegisterDisposeProc(void* object, void* context, DisposeProc procedure) {
  return Register(object, {procedure, context});
}

Status RegisterLastingDisposeProc(void* object, DisposeProc procedure) {
  return Register(object, {.procedure = procedure, .lasting = true});
}

void ForgetDisposeProc(const void* object) { ShardOf(object).Take(object, /*evenLasting=*/true); }

DisposeProc FindDisposeProc(const void* object) { return ShardOf(object).Find(object).procedure; }

Status DisposeObject(void* object) {
  // A lasting entry stays registered during the call, so a procedure that passes the same object
  // to DisposeObject again would be entered again.
  const Disposal disposal = ShardOf(object).Take(object, /*evenLasting=*/false);
  if (!disposal.procedure) return DisposeMemory(object);
  return StatusOf([&] { return disposal.procedure(object, disposal.context); });
}
