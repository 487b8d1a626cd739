#include "frame/parallel.h"

#include <atomic>

#include "platform/host/float_mode.h"
#include "platform/host/runtime_module.h"
#include "platform/services/runtime/encoding.h"
#include "platform/services/runtime/locks.h"

namespace {

// All that makes a thread behave like another one.
struct ThreadState {
  ThreadTag tag = GetThreadCore();
  StringEncoding encoding = GetEncoding();
  // A worker finds a process-wide module by itself, and only if it needs one.
  void* module = tag == ThreadTag::kHost ? GetGWRTThreadModule() : nullptr;
  FloatMode floatMode = GetFloatMode();
  LockOwner* lockOwner = CurrentLockOwner();

  // Returns the state that this thread had, which every part puts back at its end: loops of the
  // services run on the same threads and install none.
  ThreadState Install() const {
    const ThreadState own{GetThreadCore(), GetEncoding(), SetGWRTEngineHandle(module),
                          GetFloatMode(), ExchangeLockOwner(lockOwner)};
    SetThreadCore(tag);
    SetEncoding(encoding);
    SetFloatMode(floatMode);
    return own;
  }
};

// A loop's body as the workers run it.
class OVRAAbstractForObject {
 public:
  explicit OVRAAbstractForObject(FunctionRef<void(size_t, size_t)> body) : body_(body) {}

  void operator()(size_t begin, size_t end) const {
    if (status() != kSuccess) return;
    const ThreadState own = caller_.Install();
    const Status outcome = StatusOf([&] { body_(begin, end); });
    if (outcome != kSuccess) status_.store(outcome, std::memory_order_relaxed);
    own.Install();
  }

  Status status() const { return status_.load(std::memory_order_relaxed); }

 private:
  FunctionRef<void(size_t, size_t)> body_;
  ThreadState caller_;
  mutable std::atomic<Status> status_ = kSuccess;
};

}  // namespace

Status ParallelFor(size_t count, FunctionRef<void(size_t, size_t)> body, size_t partsPerCore) {
  if (count == 0) return kSuccess;
  return StatusOf([&] {
    const CoreCountHold hold = LockNumCoresForDuration();
    const OVRAAbstractForObject part(body);
    RunOnCores(count, (count - 1) / (partsPerCore * GetNumCores()) + 1, part);
    return part.status();
  });
}
