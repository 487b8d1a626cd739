// Thread tags, the number of cores, and the one place where work is spread over them.
#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/function_ref.h"
#include "platform/services/runtime/status.h"

// Who called the library on this thread. It stays after the call.
enum class ThreadTag : uint32_t { kC = 0, kHost = 1 };

// kC also puts the thread's string encoding back to its default.
void SetThreadCore(ThreadTag tag);
// How the functions of the graphical environment begin.
inline void GW_SetThreadCore() { SetThreadCore(ThreadTag::kHost); }
ThreadTag GetThreadCore();

// At least 1. By default the logical processors that the process may use, or as many as the system
// lets it have threads when this is first needed.
uint32_t GetNumCores();
// 0 restores the default. Waits for the loops that run, whose number stays; those that begin
// meanwhile use the new one. Returns the number now in force, or 0 within a loop or a hold.
uint32_t SetNumCores(uint32_t requested);

// Keeps the number of cores fixed for this thread while it lives. Holds nest.
class [[nodiscard]] CoreCountHold {
 public:
  ~CoreCountHold();
  CoreCountHold(const CoreCountHold&) = delete;

 private:
  CoreCountHold() = default;
  friend CoreCountHold LockNumCoresForDuration();
};
CoreCountHold LockNumCoresForDuration();

// Calls body(begin, end) on disjoint parts of [0, count), each of at most `grain` items, on all
// cores, and waits. With one core there is one call, on this thread; an empty range has none.
// The body must not throw. Library code uses frame/parallel.h.
void RunOnCores(size_t count, size_t grain, FunctionRef<void(size_t, size_t)> body);

// Whether rows that move `bytesPerRow` each, or cost as much, repay waking the other cores.
inline bool IsWorthSpreading(int rows, size_t bytesPerRow) {
  return rows > 1 && size_t(rows) * bytesPerRow >= size_t{1} << 20;
}
