#include "platform/services/runtime/workers.h"

#include <pthread.h>
#include <sched.h>
#include <unistd.h>

#include <cfenv>
#include <chrono>
#include <thread>

namespace {

constexpr size_t kStackBytes = size_t{4} << 20;

// Loops follow one another closely, and many last no longer than a sleeping thread takes to wake.
template <class Condition>
void AwaitBriefly(const Condition& holds) {
  using Clock = std::chrono::steady_clock;
  const auto latest = Clock::now() + std::chrono::microseconds(50);
  while (!holds() && Clock::now() < latest) std::this_thread::yield();
}

std::fenv_t FloatEnvironment() {
  std::fenv_t environment;
  std::fegetenv(&environment);
  return environment;
}

}  // namespace

// Lives on the stack of the thread that called.
struct Workers::Loop {
  bool HasParts() const { return next.load(std::memory_order_relaxed) < parts; }
  void Work() {
    for (size_t part; (part = next.fetch_add(1, std::memory_order_relaxed)) < parts;) run(part);
  }

  const size_t parts;
  const FunctionRef<void(size_t)> run;
  const std::fenv_t floatEnvironment = FloatEnvironment();
  std::atomic<size_t> next = 0;
  std::atomic<uint32_t> helpers = 0;
  Loop *older = nullptr, *newer = nullptr;
};

Workers::Workers(uint32_t wanted) {
  pthread_attr_t attributes;
  if (pthread_attr_init(&attributes) != 0) return;
  pthread_attr_setdetachstate(&attributes, PTHREAD_CREATE_DETACHED);
  pthread_attr_setstacksize(&attributes, kStackBytes);
  // The thread that calls first may be bound to one processor; the workers use all of the process.
  cpu_set_t processors;
  if (sched_getaffinity(getpid(), sizeof processors, &processors) == 0)
    pthread_attr_setaffinity_np(&attributes, sizeof processors, &processors);
  const auto serve = [](void* self) -> void* {
    static_cast<Workers*>(self)->Serve();
    return nullptr;
  };
  pthread_t thread;
  while (count_ < wanted && pthread_create(&thread, &attributes, serve, this) == 0) ++count_;
  pthread_attr_destroy(&attributes);
  Limit(count_);
}

void Workers::Limit(uint32_t most) {
  if (count_ == 0) return;
  const std::lock_guard lock(mutex_);
  most_ = most;
}

void Workers::Run(size_t parts, FunctionRef<void(size_t)> run) {
  Loop loop{parts, run};
  if (count_ == 0) return loop.Work();  // in a child of fork, the mutex may be locked for ever
  {
    const std::lock_guard lock(mutex_);
    loop.older = newest_;
    if (newest_) newest_->newer = &loop;
    newest_ = &loop;
    ++posts_;
  }
  posted_.notify_one();  // which wakes the others
  loop.Work();

  const auto isLeft = [&] { return loop.helpers == 0; };
  AwaitBriefly(isLeft);
  std::unique_lock lock(mutex_);
  left_.wait(lock, isLeft);
  (loop.newer ? loop.newer->older : newest_) = loop.older;
  if (loop.older) loop.older->newer = loop.newer;
}

// The one with the fewest helpers, so that all who call get their share.
Workers::Loop* Workers::LoopInNeed() const {
  Loop* found = nullptr;
  for (Loop* loop = busy_ < most_ ? newest_ : nullptr; loop; loop = loop->older)
    if (loop->HasParts() && (!found || loop->helpers < found->helpers)) found = loop;
  return found;
}

void Workers::Serve() {
  std::unique_lock lock(mutex_);
  for (;;) {
    if (Loop* const loop = LoopInNeed()) {
      ++busy_;
      ++loop->helpers;
      lock.unlock();
      for (int woken = 0; woken < 2 && loop->HasParts(); ++woken) posted_.notify_one();
      std::fesetenv(&loop->floatEnvironment);
      loop->Work();
      lock.lock();
      --busy_;
      if (--loop->helpers == 0) left_.notify_all();
    } else {
      const auto isPosted = [&, seen = posts_.load()] { return posts_ != seen; };
      lock.unlock();
      AwaitBriefly(isPosted);
      lock.lock();
      posted_.wait(lock, isPosted);
    }
  }
}
