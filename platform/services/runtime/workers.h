// The threads that share the work of those which call the library.
#pragma once

#include <atomic>
#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <mutex>

#include "platform/function_ref.h"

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
  struct Loop;

  void Serve();
  Loop* LoopInNeed() const;

  uint32_t count_ = 0;
  std::mutex mutex_;  // guards what follows
  std::condition_variable posted_, left_;
  std::atomic<uint32_t> posts_ = 0;  // also read without the mutex
  Loop* newest_ = nullptr;
  uint32_t most_ = 0, busy_ = 0;
};
