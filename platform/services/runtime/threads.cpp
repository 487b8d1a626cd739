#include "platform/services/runtime/threads.h"

#include <pthread.h>
#include <sched.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <mutex>
#include <utility>

#include "platform/host/system.h"
#include "platform/services/runtime/address_map.h"
#include "platform/services/runtime/encoding.h"
#include "platform/services/runtime/workers.h"

namespace {

uint32_t UsableProcessors() {
  cpu_set_t usable;  // those of the process: the thread that calls may be bound to fewer
  const bool known = sched_getaffinity(getpid(), sizeof usable, &usable) == 0;
  return known ? CPU_COUNT(&usable) : OnlineProcessorCount();
}

thread_local ThreadTag threadTag = ThreadTag::kC;

// The number of cores that a thread goes by while it holds it.
struct HeldCoreCount {
  uint32_t holds = 0, cores = 0;
  bool era = false;  // it changes with the number
};
thread_local HeldCoreCount held;

class CoreCountLock {
 public:
  CoreCountLock();
  uint32_t count() const { return count_; }
  Workers& workers() { return workers_; }

  HeldCoreCount Hold() {
    const std::lock_guard lock(mutex_);
    ++holds_[era_];
    return {1, count_, era_};
  }
  void Release(bool era) {
    const std::lock_guard lock(mutex_);
    if (--holds_[era] == 0) released_.notify_all();
  }

  void ForgetWorkers() {
    workers_.Forget();
    count_ = 1;
  }

  // Who holds the old number is waited for; who comes meanwhile gets the new one, or loops that
  // overlap would keep this waiting for ever.
  uint32_t Set(uint32_t requested) {
    const std::lock_guard oneAtATime(changing_);
    std::unique_lock lock(mutex_);
    const uint32_t all = workers_.count() + 1;
    const uint32_t count = requested > 0 ? std::min(requested, all) : all;
    count_ = count;
    workers_.Limit(count - 1);
    const bool before = std::exchange(era_, !era_);
    released_.wait(lock, [&] { return holds_[before] == 0; });
    return count;
  }

 private:
  Workers workers_{UsableProcessors() - 1};
  std::atomic<uint32_t> count_ = workers_.count() + 1;
  std::mutex changing_, mutex_;
  std::condition_variable released_;
  uint32_t holds_[2] = {};
  bool era_ = false;
};

CoreCountLock::CoreCountLock() {
  pthread_atfork(nullptr, nullptr, [] { Immortal<CoreCountLock>().ForgetWorkers(); });
}

// Lets a worker go by the number that the loop's caller holds.
class InsideLoop {
 public:
  explicit InsideLoop(const HeldCoreCount& caller) : own_(std::exchange(held, caller)) {}
  ~InsideLoop() { held = own_; }
  InsideLoop(const InsideLoop&) = delete;

 private:
  const HeldCoreCount own_;
};

}  // namespace

void SetThreadCore(ThreadTag tag) {
  threadTag = tag;
  if (tag == ThreadTag::kC) SetEncoding(StringEncoding::kSingleByte);
}

ThreadTag GetThreadCore() { return threadTag; }

uint32_t GetNumCores() { return held.holds > 0 ? held.cores : Immortal<CoreCountLock>().count(); }

uint32_t SetNumCores(uint32_t requested) {
  if (held.holds > 0) return 0;  // it would wait for itself
  return Immortal<CoreCountLock>().Set(requested);
}

CoreCountHold LockNumCoresForDuration() {
  if (held.holds > 0) {
    ++held.holds;
  } else {
    held = Immortal<CoreCountLock>().Hold();
  }
  return {};
}

CoreCountHold::~CoreCountHold() {
  if (--held.holds == 0) Immortal<CoreCountLock>().Release(held.era);
}

void RunOnCores(size_t count, size_t grain, FunctionRef<void(size_t, size_t)> body) {
  if (count == 0) return;
  const CoreCountHold hold = LockNumCoresForDuration();
  const size_t parts = (count - 1) / std::max<size_t>(grain, 1) + 1;
  if (parts == 1 || GetNumCores() == 1) return body(0, count);
  const auto start = [&](size_t part) {
    return part * (count / parts) + std::min(part, count % parts);
  };
  Immortal<CoreCountLock>().workers().Run(parts, [&, caller = held](size_t part) {
    const InsideLoop inside(caller);
    body(start(part), start(part + 1));
  });
}
