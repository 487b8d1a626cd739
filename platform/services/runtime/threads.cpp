#include "platform/services/runtime/threads.h"

#include <tbb/global_control.h>
#include <tbb/info.h>
#include <tbb/parallel_for.h>
#include <tbb/task_arena.h>

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <mutex>
#include <optional>
#include <thread>
#include <vector>

#include "platform/services/runtime/address_map.h"
#include "platform/services/runtime/encoding.h"

namespace {

thread_local ThreadTag threadTag = ThreadTag::kC;
thread_local uint32_t holdsOfThisThread = 0;

class CoreCountLock {
 public:
  uint32_t count() const { return count_; }

  void Hold() {
    std::unique_lock lock(mutex_);
    // A change whose turn has come goes first, or loops in quick succession would starve it.
    changed_.wait(lock, [&] { return holds_ > 0 || waitingChanges_ == 0; });
    ++holds_;
  }
  void Release() {
    const std::lock_guard lock(mutex_);
    if (--holds_ == 0) changed_.notify_all();
  }

  uint32_t Set(uint32_t requested) {
    std::unique_lock lock(mutex_);
    ++waitingChanges_;
    changed_.wait(lock, [&] { return holds_ == 0; });
    --waitingChanges_;
    changed_.notify_all();
    limit_.reset();
    count_ = all_;
    if (requested > 0 && requested < all_) {
      limit_.emplace(tbb::global_control::max_allowed_parallelism, requested);
      count_ = requested;
    }
    return count_;
  }

 private:
  const uint32_t all_ = GetProcessorCount();
  std::atomic<uint32_t> count_ = all_;
  std::mutex mutex_;
  std::condition_variable changed_;
  uint32_t holds_ = 0, waitingChanges_ = 0;
  std::optional<tbb::global_control> limit_;
};

// Marks a worker as being inside a loop, whose caller has the hold.
struct InsideLoop {
  InsideLoop() { ++holdsOfThisThread; }
  ~InsideLoop() { --holdsOfThisThread; }
};

#ifdef __SANITIZE_THREAD__
// The sanitizer cannot see how the prebuilt scheduler synchronises; plain threads show it.
void RunParts(size_t parts, FunctionRef<void(size_t)> run) {
  std::atomic<size_t> next = 0;
  std::vector<std::jthread> workers(GetNumCores());
  for (std::jthread& worker : workers) {
    worker = std::jthread([&] {
      for (size_t part; (part = next.fetch_add(1, std::memory_order_relaxed)) < parts;) run(part);
    });
  }
}
#else
void RunParts(size_t parts, FunctionRef<void(size_t)> run) {
  // Cancelling a task of the application that called us must not drop our parts, and they round
  // as this thread does now.
  using Context = tbb::task_group_context;
  Context context(Context::isolated, Context::default_traits | Context::fp_settings);
  // While it waits, this thread must not take up another task of the application: a call made
  // there would count as the owner of our locks.
  tbb::this_task_arena::isolate(
      [&] { tbb::parallel_for(size_t{0}, parts, run, tbb::simple_partitioner(), context); });
}
#endif

}  // namespace

void SetThreadCore(ThreadTag tag) {
  threadTag = tag;
  if (tag == ThreadTag::kC) SetEncoding(StringEncoding::kSingleByte);
}

ThreadTag GetThreadCore() { return threadTag; }

uint32_t GetProcessorCount() { return std::max(tbb::info::default_concurrency(), 1); }

void EnsureTBBInitialized() { Immortal<CoreCountLock>(); }

uint32_t GetNumCores(WorkClass) { return Immortal<CoreCountLock>().count(); }

uint32_t SetNumCores(uint32_t requested) {
  if (holdsOfThisThread > 0) return 0;  // it would wait for itself
  uint32_t inForce = 0;
  (void)StatusOf([&] { inForce = Immortal<CoreCountLock>().Set(requested); });
  return inForce;
}

CoreCountHold LockNumCoresForDuration() {
  if (holdsOfThisThread++ == 0) Immortal<CoreCountLock>().Hold();
  return {};
}

CoreCountHold::~CoreCountHold() {
  if (--holdsOfThisThread == 0) Immortal<CoreCountLock>().Release();
}

void RunOnCores(size_t count, size_t grain, FunctionRef<void(size_t, size_t)> body) {
  if (count == 0) return;
  const CoreCountHold hold = LockNumCoresForDuration();
  const size_t parts = (count - 1) / std::max<size_t>(grain, 1) + 1;
  if (parts == 1 || GetNumCores() == 1) return body(0, count);
  const auto start = [&](size_t part) {
    return part * (count / parts) + std::min(part, count % parts);
  };
  RunParts(parts, [&](size_t part) {
    const InsideLoop inside;
    body(start(part), start(part + 1));
  });
}
