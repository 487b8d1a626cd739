// The threads that share the work of those which call the library.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

#include "platform/function_ref.h"

// Each thread that the library starts calls it first. Signals belong to the application, which may
// wait for them in a thread of its own.
void BlockSignals();

// The threads never end, nor must the object.
class Workers {
 public:
  // Starts up to `wanted` threads. The system may refuse any of them, by a limit or for want of
  // memory.
  explicit Workers(uint32_t wanted);
  Workers(const Workers&) = delete;

  uint32_t count() const { return count_; }
  // For a child of fork, which has none of them.
  void Forget() { count_ = 0; }
  // How many may work at a time. Those beyond finish the loops that they are in.
  void Limit(uint32_t most);

  // Calls run(0) to run(parts - 1), on this thread and on the workers that are free, and waits.
  // They round as this thread does.
  void Run(size_t parts, FunctionRef<void(size_t)> run);

 private:
  class Loop;
  // Where a loop is shown to the workers. It outlives the loop, so they may look at any time.
  struct alignas(64) Place {
    std::atomic<Loop*> loop = nullptr;   // until no part is left
    std::atomic<uint32_t> visitors = 0;  // workers that may use the loop
    std::atomic<bool> isTaken = false;
  };

  Place* TakePlace();
  void Serve();
  bool Help(size_t thread);

  uint32_t count_ = 0;
  std::atomic<uint32_t> started_ = 0, most_;
  std::atomic<uint32_t> callers_ = 0;  // threads other than the workers that are in a loop
  alignas(64) std::atomic<uint32_t> posts_ = 0;  // grows when there may be work
  Place places_[64];                             // loops beyond these get no help
};
