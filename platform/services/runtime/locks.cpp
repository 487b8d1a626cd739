#include "platform/services/runtime/locks.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <span>
#include <utility>
#include <vector>

#include "platform/services/runtime/address_map.h"

struct LockOwner {
  uint32_t holds = 0;  // of all objects; guarded by the registry's mutex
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

// One mutex guards everything, which is what lets a list be granted whole and a deadlock be seen.
// It is held for a few hash lookups at a time.
class Registry {
 public:
  void Register(void* object, const LockableTraits& traits) {
    Lockable lockable{traits, {}};
    if (!traits.scratch) lockable.holds.reserve(2);
    const std::lock_guard lock(mutex_);
    ThrowUnless(objects_.try_emplace(object, std::move(lockable)).second, kInternalError);
  }

  bool Unregister(const void* object, KindFn kind) {
    const LockObjectEntry entry{object, Access::kWrite};
    const Request request{{&entry, 1}, CurrentLockOwner(), kind};
    std::unique_lock lock(mutex_);
    if (!object || AwaitTurn(request, lock) != kSuccess) return false;
    const auto node = objects_.extract(object);
    request.owner->holds -= uint32_t(node.mapped().holds.size());
    WakeWaiters();
    lock.unlock();
    return true;
  }

  bool Contains(const void* object, KindFn kind) {
    const std::lock_guard lock(mutex_);
    const Lockable* lockable = Find(object);
    return lockable && lockable->traits.kind == kind;
  }

  Status Lock(const Request& request) {
    std::unique_lock lock(mutex_);
    const Status status = AwaitTurn(request, lock);
    if (status == kSuccess) Grant(request);
    return status;
  }

  void Unlock(std::span<const LockObjectEntry> entries, Status outcome) {
    LockOwner* owner = CurrentLockOwner();
    std::unique_lock lock(mutex_);
    for (const LockObjectEntry& entry : entries) {
      const Hold hold{owner, entry.access};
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
  Lockable* Find(const void* object) {
    const auto found = objects_.find(object);
    return found == objects_.end() ? nullptr : &found->second;
  }

  // Returns when the request can be granted, or with the reason why it never will.
  Status AwaitTurn(const Request& request, std::unique_lock<std::mutex>& lock) {
    bool blocked;
    Status status = Examine(request, blocked);
    if (status != kSuccess || !blocked) return status;
    waiters_.push_back(&request);
    status = StatusOf([&] {
      while (blocked) {
        std::vector<const Request*> visited;
        ThrowUnless(!WaitsFor(request, request.owner, visited), kGeneralFailure);
        changed_.wait(lock);
        ThrowIfError(Examine(request, blocked));
      }
    });
    std::erase(waiters_, &request);
    WakeWaiters();
    return status;
  }

  Status Examine(const Request& request, bool& blocked) {
    blocked = MustQueue(request);
    for (const LockObjectEntry& entry : request.entries) {
      if (!entry.object) continue;
      const KindFn kind = request.kind ? request.kind : entry.kind;
      const Lockable* lockable = Find(entry.object);
      if (!lockable || lockable->traits.kind != kind) return kind ? kind() : kInternalError;
      for (const Hold& hold : lockable->holds) blocked |= Blocks(hold, entry, request);
    }
    return kSuccess;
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
      const Lockable* lockable = Find(entry.object);
      if (!lockable) continue;
      for (const Hold& hold : lockable->holds) {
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
    if (!waiters_.empty()) changed_.notify_all();
  }

  std::mutex mutex_;
  std::condition_variable changed_;
  AddressMap<Lockable> objects_;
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
