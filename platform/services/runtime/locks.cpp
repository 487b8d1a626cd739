#include "platform/services/runtime/locks.h"

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <mutex>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "platform/function_ref.h"
#include "platform/services/runtime/address_map.h"

struct LockOwner {
  std::atomic<uint32_t> holds = 0;  // of all objects
};

namespace {

thread_local LockOwner thisThread;
thread_local LockOwner* actingFor = nullptr;

struct Hold {
  const LockOwner* owner;
  Access access;
  bool operator==(const Hold&) const = default;
};

struct Lockable {
  LockableTraits traits;
  std::vector<Hold> holds;  // one for each granted entry
};

struct Request {
  std::span<const LockObjectEntry> entries;
  LockOwner* owner;
  KindFn kind;  // null: each entry has its own
};

bool Conflict(Access a, Access b) { return a != Access::kRead || b != Access::kRead; }

bool Conflict(const Request& a, const Request& b) {
  return std::ranges::any_of(a.entries, [&](const LockObjectEntry& x) {
    return x.object && std::ranges::any_of(b.entries, [&](const LockObjectEntry& y) {
             return x.object == y.object && Conflict(x.access, y.access);
           });
  });
}

// The objects are spread over many shards, so that threads with objects of their own do not meet.
// Only requests that have to wait, or that come while others do, pass through the one queue, which
// keeps their order and lets a deadlock be seen. The queue's mutex is taken before any shard's.
//
// No wake-up is lost:
//
//   a thread that has to wait               a thread that unlocks
//   1 takes the queue's mutex               a drops its hold, under the shard's mutex
//   2 raises anyoneWaits_                   b reads anyoneWaits_
//   3 looks for holds, under the shard's    c takes the queue's mutex, and notifies
//   4 waits, which frees the queue's mutex
//
// If a comes before 3, the hold is gone and nobody waits. If it comes after 3, b sees the flag, and
// c cannot happen before 4.
class Registry {
 public:
  void Register(void* object, const LockableTraits& traits) {
    Lockable lockable{traits, {}};
    if (!traits.scratch) lockable.holds.reserve(2);
    Shard& shard = ShardOf(object);
    const std::lock_guard lock(shard.mutex);
    ThrowUnless(shard.objects.try_emplace(object, std::move(lockable)).second, kInternalError);
  }

  bool Unregister(const void* object, KindFn kind) {
    const LockObjectEntry entry{object, Access::kWrite};
    const Request request{{&entry, 1}, CurrentLockOwner(), kind};
    const auto remove = [&] {
      const auto node = ShardOf(object).objects.extract(object);
      request.owner->holds -= uint32_t(node.mapped().holds.size());
    };
    if (!object || InTurn(request, remove) != kSuccess) return false;
    WakeWaiters();
    return true;
  }

  bool Contains(const void* object, KindFn kind) {
    const std::lock_guard lock(ShardOf(object).mutex);
    const Lockable* lockable = Find(object);
    return lockable && lockable->traits.kind == kind;
  }

  Status Lock(const Request& request) {
    return InTurn(request, [&] { Grant(request); });
  }

  void Unlock(std::span<const LockObjectEntry> entries, Status outcome) {
    LockOwner* owner = CurrentLockOwner();
    for (const LockObjectEntry& entry : entries) {
      if (!entry.object) continue;
      const Hold hold{owner, entry.access};
      std::unique_lock lock(ShardOf(entry.object).mutex);
      Lockable* lockable = Find(entry.object);
      if (lockable && entry.access != Access::kRead && lockable->traits.afterWrite &&
          std::ranges::count(lockable->holds, hold) == 1) {
        lock.unlock();  // the hold keeps the record alive
        lockable->traits.afterWrite(const_cast<void*>(entry.object), outcome);
        lock.lock();
      }
      if (lockable) Drop(*lockable, entry.access, *owner);
    }
    WakeWaiters();
  }

 private:
  struct alignas(64) Shard {
    std::mutex mutex;
    AddressMap<Lockable> objects;
  };

  // Holds the shards of a request, which lets its list be granted whole.
  class ShardsLock {
   public:
    ShardsLock(Registry& registry, const Request& request)
        : registry_(registry), request_(request) {
      for (Shard* shard = nullptr; (shard = After(shard));) shard->mutex.lock();
    }
    ~ShardsLock() {
      for (Shard* shard = nullptr; (shard = After(shard));) shard->mutex.unlock();
    }

   private:
    // Each once, and in one order for all threads.
    Shard* After(const Shard* previous) const {
      Shard* next = nullptr;
      for (const LockObjectEntry& entry : request_.entries) {
        if (!entry.object) continue;
        Shard* shard = &registry_.ShardOf(entry.object);
        if ((!previous || shard > previous) && (!next || shard < next)) next = shard;
      }
      return next;
    }

    Registry& registry_;
    const Request& request_;
  };

  Shard& ShardOf(const void* object) {
    return shards_[reinterpret_cast<uintptr_t>(object) % std::size(shards_)];
  }

  // Under the mutex of the object's shard.
  Lockable* Find(const void* object) {
    if (!object) return nullptr;
    AddressMap<Lockable>& objects = ShardOf(object).objects;
    const auto found = objects.find(object);
    return found == objects.end() ? nullptr : &found->second;
  }

  // Runs `act` as soon as nothing blocks the request, or returns the reason why that will never be.
  Status InTurn(const Request& request, FunctionRef<void()> act) {
    if (!anyoneWaits_) {
      if (const auto status = Attempt(request, /*blocked=*/false, act)) return *status;
    }
    std::unique_lock lock(queueMutex_);
    waiters_.push_back(&request);
    anyoneWaits_ = true;  // before the attempt, so that whoever unlocks after it wakes us
    const Status outcome = StatusOf([&] {
      for (;; changed_.wait(lock)) {
        if (const auto status = Attempt(request, MustQueue(request), act)) return *status;
        std::vector<const Request*> visited;
        if (WaitsFor(request, request.owner, visited)) return kGeneralFailure;
      }
    });
    std::erase(waiters_, &request);
    anyoneWaits_ = !waiters_.empty();
    changed_.notify_all();
    return outcome;
  }

  // Nothing if the request has to wait.
  std::optional<Status> Attempt(const Request& request, bool blocked, FunctionRef<void()> act) {
    const ShardsLock lock(*this, request);
    for (const LockObjectEntry& entry : request.entries) {
      if (!entry.object) continue;
      const KindFn kind = request.kind ? request.kind : entry.kind;
      const Lockable* lockable = Find(entry.object);
      if (!lockable || lockable->traits.kind != kind) return kind ? kind() : kInternalError;
      for (const Hold& hold : lockable->holds) blocked |= Blocks(hold, entry, request);
    }
    if (blocked) return std::nullopt;
    act();
    return kSuccess;
  }

  std::vector<Hold> HoldsOn(const void* object) {
    const std::lock_guard lock(ShardOf(object).mutex);
    const Lockable* lockable = Find(object);
    return lockable ? lockable->holds : std::vector<Hold>();
  }

  static bool Blocks(const Hold& hold, const LockObjectEntry& entry, const Request& request) {
    return hold.owner != request.owner && Conflict(hold.access, entry.access);
  }

  // Earlier requests go first, or a stream of readers would starve a writer. An owner that holds
  // something may pass them, as they might be waiting for it.
  bool MustQueue(const Request& request) const {
    if (request.owner->holds > 0) return false;
    return std::any_of(waiters_.begin(), std::ranges::find(waiters_, &request),
                       [&](const Request* earlier) { return Conflict(*earlier, request); });
  }

  // Whether the request waits for a hold of `owner`, directly or through other waiters.
  bool WaitsFor(const Request& request, const LockOwner* owner,
                std::vector<const Request*>& visited) {
    if (std::ranges::count(visited, &request) > 0) return false;
    visited.push_back(&request);
    for (const LockObjectEntry& entry : request.entries) {
      for (const Hold& hold : HoldsOn(entry.object)) {
        if (!Blocks(hold, entry, request)) continue;
        const auto leadsToOwner = [&](const Request* next) {
          return next->owner == hold.owner && WaitsFor(*next, owner, visited);
        };
        if (hold.owner == owner || std::ranges::any_of(waiters_, leadsToOwner)) return true;
      }
    }
    return false;
  }

  void Grant(const Request& request) {
    size_t granted = 0;
    try {
      for (const LockObjectEntry& entry : request.entries) {
        if (Lockable* lockable = Find(entry.object); lockable && !lockable->traits.scratch) {
          const Hold hold{request.owner, entry.access};
          if (entry.access != Access::kRead && lockable->traits.beforeWrite &&
              std::ranges::count(lockable->holds, hold) == 0) {
            lockable->traits.beforeWrite(const_cast<void*>(entry.object));
          }
          lockable->holds.push_back(hold);
          ++request.owner->holds;
        }
        ++granted;
      }
    } catch (...) {
      for (const LockObjectEntry& entry : request.entries.first(granted)) {
        if (Lockable* lockable = Find(entry.object)) Drop(*lockable, entry.access, *request.owner);
      }
      throw;
    }
  }

  static void Drop(Lockable& lockable, Access access, LockOwner& owner) {
    const auto hold = std::ranges::find(lockable.holds, Hold{&owner, access});
    if (hold == lockable.holds.end()) return;
    *hold = lockable.holds.back();
    lockable.holds.pop_back();
    --owner.holds;
  }

  void WakeWaiters() {
    if (!anyoneWaits_) return;
    const std::lock_guard lock(queueMutex_);
    changed_.notify_all();
  }

  Shard shards_[1021];  // a prime, as addresses share their low bits
  std::atomic<bool> anyoneWaits_ = false;
  std::mutex queueMutex_;
  std::condition_variable changed_;
  std::vector<const Request*> waiters_;  // oldest first
};

Status ImageKind() { return kNotAnImage; }

Status Lock(const LockObjectEntry* entries, uint32_t count, KindFn kind) {
  if (count == 0) return kSuccess;
  if (!entries) return kNullPointer;
  const Request request{{entries, count}, CurrentLockOwner(), kind};
  return StatusOf([&] { return Immortal<Registry>().Lock(request); });
}

}  // namespace

KindFn GetImageThreadSafeObjectId() { return ImageKind; }

Status LockObjects(const LockObjectEntry* entries, uint32_t count) {
  return Lock(entries, count, nullptr);
}

Status UnlockObjects(const LockObjectEntry* entries, uint32_t count, Status outcome) {
  if (count == 0) return kSuccess;
  if (!entries) return kNullPointer;
  Immortal<Registry>().Unlock({entries, count}, outcome);
  return kSuccess;
}

Status LockImages(const ImageLockEntry* entries, uint32_t count) {
  return Lock(entries, count, ImageKind);
}

Status UnlockImages(const ImageLockEntry* entries, uint32_t count) {
  return UnlockObjects(entries, count);
}

Status RegisterLockable(void* object, const LockableTraits& traits) {
  if (!object || !traits.kind) return kNullPointer;
  return StatusOf([&] { Immortal<Registry>().Register(object, traits); });
}

bool UnregisterLockable(const void* object, KindFn kind) {
  bool removed = false;
  (void)StatusOf([&] { removed = Immortal<Registry>().Unregister(object, kind); });
  return removed;
}

bool IsLockable(const void* object, KindFn kind) {
  return Immortal<Registry>().Contains(object, kind);
}

LockOwner* CurrentLockOwner() { return actingFor ? actingFor : &thisThread; }

LockOwner* ExchangeLockOwner(LockOwner* owner) { return std::exchange(actingFor, owner); }
