/*
 * Gives out malloc blocks and records, by address, how a registered object is freed.
 * AllocateMemory tries a kept block before malloc, and DisposeMemory offers a block for keeping
 * before it frees it. Registrations are spread by address over shards, each with its own mutex.
 * DisposeObject copies the entry out of its shard and runs the procedure with no mutex held; an
 * address without an entry goes to DisposeMemory.
 */
#include "platform/services/runtime/memory.h"

#include <malloc.h>
#include <sys/mman.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <mutex>
#include <utility>

#include "platform/services/runtime/address_map.h"
#include "platform/services/runtime/kept_blocks.h"

namespace {

// A larger request comes from damaged data or a negative size.
constexpr uint64_t kLargestBlock = uint64_t{1} << 39;

// From this size on, malloc maps new pages for every block, and touching them one by one would take
// ten times as long as filling the block.
constexpr uint64_t kAlwaysMapped = uint64_t{32} << 20;

void PreferHugePages(void* block, uint64_t bytes) {
  if (!block || bytes < kAlwaysMapped) return;
  // madvise wants a page-aligned start, which malloc does not give: for a block 16 bytes into its
  // page, the range begins 16 bytes earlier and is 16 bytes longer. The result is ignored, as the
  // block works without the advice.
  const size_t intoPage = reinterpret_cast<uintptr_t>(block) % 4096;
  madvise(static_cast<std::byte*>(block) - intoPage, intoPage + bytes, MADV_HUGEPAGE);
}

struct Disposal {
  DisposeProc procedure = nullptr;
  void* context = nullptr;
  bool lasting = false;
  // The context is a malloc block that goes with the entry. It is not combined with `lasting`,
  // where Take leaves an entry behind that would still point to the freed context.
  bool ownsContext = false;

  void FreeContext() const {
    if (ownsContext) std::free(context);
  }
};

// Every array and image that is freed asks here: an empty shard answers without its mutex.
class alignas(64) DisposalShard {
 public:
  void Set(const void* object, Disposal disposal) {
    const std::lock_guard lock(mutex_);
    // An earlier entry's own context is freed here, since nothing else points to it once it is
    // replaced.
    std::exchange(disposals_[object], disposal).FreeContext();
    inUse_ = true;
  }
  Disposal Find(const void* object) {
    if (!inUse_) return {};
    const std::lock_guard lock(mutex_);
    const auto found = disposals_.find(object);
    return found == disposals_.end() ? Disposal{} : found->second;
  }
  // Returns a copy, so the caller can run the procedure after the mutex is released; the procedure
  // may then register or dispose of objects in this same shard.
  Disposal Take(const void* object, bool evenLasting) {
    if (!inUse_) return {};
    const std::lock_guard lock(mutex_);
    const auto found = disposals_.find(object);
    if (found == disposals_.end()) return {};
    const Disposal disposal = found->second;
    if (evenLasting || !disposal.lasting) disposals_.erase(found);
    if (disposals_.empty()) inUse_ = false;
    return disposal;
  }

 private:
  std::mutex mutex_;
  std::atomic<bool> inUse_ = false;
  AddressMap<Disposal> disposals_;
};

DisposalShard& ShardOf(const void* object) {
  struct Shards {
    DisposalShard all[61];  // a prime, as addresses share their low bits
  };
  auto& shards = Immortal<Shards>().all;
  // Addresses that are multiples of 64, such as 0, 64 and 128, go to shards 0, 3 and 6; with 64
  // shards they would all share one.
  return shards[reinterpret_cast<uintptr_t>(object) % std::size(shards)];
}

Status Register(void* object, Disposal disposal) {
  // A null procedure is refused because DisposeObject reads it as "not registered".
  if (!object || !disposal.procedure) return kNullPointer;
  return StatusOf([&] { ShardOf(object).Set(object, disposal); });
}

}  // namespace

Status AllocateMemory(void** out, uint64_t bytes) {
  if (!out) return kNullPointer;
  *out = nullptr;
  // A size of -1 arrives as 2^64 - 1 and stops here, before any rounding.
  if (bytes > kLargestBlock) return kOutOfMemory;
  bytes = RoundedForKeeping(std::max<uint64_t>(bytes, 1));
  *out = TakeKeptBlock(bytes);
  if (*out) return kSuccess;
  do {
    *out = std::malloc(bytes);
  } while (!*out && FreeKeptBlocks());
  PreferHugePages(*out, bytes);
  return *out ? kSuccess : kOutOfMemory;
}

Status ReallocateMemory(void** block, uint64_t bytes) {
  if (!block) return kNullPointer;
  if (!*block) return AllocateMemory(block, bytes);
  if (bytes > kLargestBlock) return kOutOfMemory;
  void* moved;
  do {
    // At least 1 byte, as realloc with 0 may free the block and return null, which the loop would
    // take for a failure and try again with a freed block.
    moved = std::realloc(*block, std::max<uint64_t>(bytes, 1));
  } while (!moved && FreeKeptBlocks());
  if (!moved) return kOutOfMemory;
  PreferHugePages(moved, bytes);
  *block = moved;
  return kSuccess;
}

uint64_t BlockCapacity(void* block) { return malloc_usable_size(block); }

Status DisposeMemory(void* block) {
  if (!KeepBlock(block)) std::free(block);
  return kSuccess;
}

Status RegisterDisposeProc(void* object, void* context, DisposeProc procedure) {
  return Register(object, {procedure, context});
}

Status RegisterLastingDisposeProc(void* object, DisposeProc procedure) {
  return Register(object, {.procedure = procedure, .lasting = true});
}

Status RegisterDisposeProcWithRecord(void* object, void* record, DisposeProc procedure) {
  const Status status =
      Register(object, {procedure, record, /*lasting=*/false, /*ownsContext=*/true});
  // Nothing was stored in this case, so no entry will free the record.
  if (status != kSuccess) std::free(record);
  return status;
}

// Without this, a later block at the same address would inherit the procedure.
void ForgetDisposeProc(const void* object) {
  ShardOf(object).Take(object, /*evenLasting=*/true).FreeContext();
}

DisposeProc FindDisposeProc(const void* object) { return ShardOf(object).Find(object).procedure; }

Status DisposeObject(void* object) {
  // Taken before the procedure runs: once that frees the object, another thread may get the
  // address and register it anew, and a later removal would hit the wrong entry.
  const Disposal disposal = ShardOf(object).Take(object, /*evenLasting=*/false);
  if (!disposal.procedure) return DisposeMemory(object);
  const Status status = StatusOf([&] { return disposal.procedure(object, disposal.context); });
  disposal.FreeContext();
  return status;
}
