#include "platform/services/runtime/workers.h"

#include <pthread.h>
#include <sched.h>
#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <cfenv>
#include <chrono>
#include <iterator>
#include <thread>
#include <utility>

namespace {

constexpr size_t kStackBytes = size_t{4} << 20;

// The loops of an inspection follow one another closely, and many last no longer than a sleeping
// thread takes to wake. Returns whether the condition holds.
template <class Condition>
bool AwaitBriefly(const Condition& holds) {
  using Clock = std::chrono::steady_clock;
  const auto latest = Clock::now() + std::chrono::microseconds(200);
  while (!holds()) {
    if (Clock::now() > latest) return false;
    std::this_thread::yield();
  }
  return true;
}

// The thread that called first may be bound to one processor; the workers use all of the process.
// It is asked for only if needed and may fail, as services are often forbidden to.
void UseAllProcessors() {
  cpu_set_t own, all;
  if (sched_getaffinity(0, sizeof own, &own) == 0 &&
      sched_getaffinity(getpid(), sizeof all, &all) == 0 && !CPU_EQUAL(&own, &all))
    sched_setaffinity(0, sizeof all, &all);
}

// A loop that begins within a part of another one keeps no further core busy.
thread_local bool isInLoop = false;

std::fenv_t FloatEnvironment() {
  std::fenv_t environment;
  std::fegetenv(&environment);
  return environment;
}

}  // namespace

// Faults go to the thread that has them, and the ticks of a profiler to the one that runs.
void BlockSignals() {
  sigset_t signals;
  sigfillset(&signals);
  for (int itsOwn : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGTRAP, SIGSYS, SIGPROF})
    sigdelset(&signals, itsOwn);
  pthread_sigmask(SIG_BLOCK, &signals, nullptr);
}

// Lives on the stack of the thread that called. Each thread begins in a section of its own, the
// same in every loop, as its cache may still hold those rows of the picture; then it helps in the
// others.
class Workers::Loop {
 public:
  Loop(size_t parts, size_t threads, FunctionRef<void(size_t)> run)
      : parts_(parts), sections_(std::min({parts, threads, std::size(next_)})), run_(run) {
    for (size_t section = 0; section < sections_; ++section) next_[section] = StartOf(section);
  }

  const std::fenv_t& floatEnvironment() const { return floatEnvironment_; }
  bool HasParts() const {
    for (size_t section = 0; section < sections_; ++section)
      if (HasParts(section)) return true;
    return false;
  }
  // Until no part is left. The caller is thread 0.
  void Work(size_t thread) {
    for (size_t i = 0; i < sections_; ++i) {
      const size_t section = (thread + i) % sections_, end = StartOf(section + 1);
      while (HasParts(section)) {
        const size_t part = next_[section].fetch_add(1, std::memory_order_relaxed);
        if (part < end) run_(part);
      }
    }
  }

 private:
  size_t StartOf(size_t section) const { return section * parts_ / sections_; }
  bool HasParts(size_t section) const {
    return next_[section].load(std::memory_order_relaxed) < StartOf(section + 1);
  }

  const size_t parts_, sections_;
  const FunctionRef<void(size_t)> run_;
  const std::fenv_t floatEnvironment_ = FloatEnvironment();
  std::atomic<size_t> next_[64];  // of each section; more threads than these share them
};

Workers::Workers(uint32_t wanted) : most_(wanted) {
  pthread_attr_t attributes;
  if (pthread_attr_init(&attributes) != 0) return;
  pthread_attr_setdetachstate(&attributes, PTHREAD_CREATE_DETACHED);
  pthread_attr_setstacksize(&attributes, kStackBytes);
  const auto serve = [](void* self) -> void* {
    static_cast<Workers*>(self)->Serve();
    return nullptr;
  };
  pthread_t thread;
  while (count_ < wanted && pthread_create(&thread, &attributes, serve, this) == 0) ++count_;
  pthread_attr_destroy(&attributes);
}

void Workers::Limit(uint32_t most) {
  most_ = most;
  most_.notify_all();
  ++posts_;  // or one that may no longer work could be woken in place of another
  posts_.notify_all();
}

Workers::Place* Workers::TakePlace() {
  for (Place& place : places_)
    if (!place.isTaken.load(std::memory_order_relaxed) && !place.isTaken.exchange(true))
      return &place;
  return nullptr;
}

void Workers::Run(size_t parts, FunctionRef<void(size_t)> run) {
  Loop loop(parts, most_ + 1, run);
  Place* const place = count_ > 0 ? TakePlace() : nullptr;
  if (!place) return loop.Work(0);
  const bool isOutermost = !std::exchange(isInLoop, true);
  if (isOutermost) ++callers_;
  place->loop = &loop;
  ++posts_;
  posts_.notify_one();  // which wakes the others
  loop.Work(0);

  // A worker counts as a visitor before it looks for the loop, so it is seen here or finds none.
  place->loop = nullptr;
  if (!AwaitBriefly([&] { return place->visitors == 0; }))
    while (const uint32_t visitors = place->visitors) place->visitors.wait(visitors);
  place->isTaken = false;
  if (isOutermost) {
    --callers_;
    isInLoop = false;
  }
}

// Works for the loop with the fewest helpers, so that all who call get their share. Returns false
// if there was none.
bool Workers::Help(size_t thread) {
  Place* found = nullptr;
  uint32_t fewest = UINT32_MAX;
  for (Place& place : places_) {
    if (!place.loop.load(std::memory_order_relaxed)) continue;
    const uint32_t visitors = place.visitors.load(std::memory_order_relaxed);
    if (visitors < fewest) {
      fewest = visitors;
      found = &place;
    }
  }
  if (!found) return false;
  if (callers_ > most_) {
    // Each core has a caller, whose cache holds its picture: help would only delay them.
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
    return true;
  }

  ++found->visitors;
  if (Loop* const loop = found->loop) {
    if (loop->HasParts()) posts_.notify_all();
    std::fesetenv(&loop->floatEnvironment());
    loop->Work(thread);
    found->loop = nullptr;
  }
  if (--found->visitors == 0) found->visitors.notify_one();
  return true;
}

void Workers::Serve() {
  UseAllProcessors();
  BlockSignals();
  isInLoop = true;
  const uint32_t number = started_++;
  for (;;) {
    const uint32_t seen = posts_, most = most_;
    if (number >= most) {
      most_.wait(most);
    } else if (!Help(number + 1) && !AwaitBriefly([&] { return posts_ != seen; })) {
      posts_.wait(seen);
    }
  }
}
