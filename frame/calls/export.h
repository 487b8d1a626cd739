// The frame around exported functions: tag the thread, check, lock, run the engine, unlock,
// report. An export lists its steps in the order in which they are checked; the first failure is
// the one reported, and no exception gets out.
//
//   extern "C" int ovraInverse(GRImage_struct* destination, const GRImage_struct* source) {
//     return CCall(id, {Read(source), Write(destination)},
//                  [&] { return InverseImpl(source, destination); });
//   }
//
// The arguments of the steps are evaluated before any is checked, so a check that reads through a
// caller's pointer belongs in the engine call, as ThrowUnless(holds, code).
#pragma once

#include <initializer_list>
#include <type_traits>
#include <utility>

#include "frame/calls/results.h"
#include "gw/types.h"
#include "platform/function_ref.h"
#include "platform/services/images/images.h"
#include "platform/services/runtime/locks.h"

struct Step {
  enum Role : uint8_t { kCheck, kObject, kImage, kReference, kEvenAfterError };
  enum IfAbsent : uint8_t { kFail, kSkip, kInPlace };

  Role role;
  IfAbsent ifAbsent = kFail;
  Access access = Access::kRead;
  Status failure = kSuccess;
  const void* argument = nullptr;
  KindFn kind = nullptr;
};
using Steps = std::initializer_list<Step>;

constexpr Step::Role RoleOf(const GRImage_struct*) { return Step::kImage; }
constexpr Step::Role RoleOf(const GW_GRImage_struct*) { return Step::kReference; }

// An image, or a host reference to one, that must exist: kNotAnImage otherwise.
Step Read(const auto* image) {
  return {RoleOf(image), Step::kFail, Access::kRead, kSuccess, image};
}
Step Write(const auto* image) {
  return {RoleOf(image), Step::kFail, Access::kWrite, kSuccess, image};
}
// The same, but a null image, or a reference that is empty or stale, is passed on as null.
Step ReadIfGiven(const auto* image) {
  return {RoleOf(image), Step::kSkip, Access::kRead, kSuccess, image};
}
Step WriteIfGiven(const auto* image) {
  return {RoleOf(image), Step::kSkip, Access::kWrite, kSuccess, image};
}
// A host destination; an empty one is set to the first image of the list, a stale one fails.
inline Step WriteOrInPlace(GW_GRImage_struct* destination) {
  return {Step::kReference, Step::kInPlace, Access::kWrite, kSuccess, destination};
}
// A session or other thread-safe object; anything else fails with the kind's own code.
inline Step Hold(const void* object, KindFn kind, Access access) {
  return {Step::kObject, Step::kFail, access, kSuccess, object, kind};
}
inline Step Require(bool holds, Status code) {
  return {.role = Step::kCheck, .failure = holds ? kSuccess : code};
}
Step NotNull(const auto*... pointers) { return Require((pointers && ...), kNullPointer); }
// First in the list of a host call that runs although an error came in, such as one that closes.
inline Step EvenAfterError() { return {Step::kEvenAfterError}; }

// An engine call as the frame sees it. The callable takes the first images of the list, as many as
// it has parameters, and returns a status or nothing; it may throw.
class EngineCall {
 public:
  static constexpr size_t kMaxObjects = 12;

  template <class Engine>
  EngineCall(const Engine& engine)
      : engine_(&engine), run_([](const void* self, GRImage_struct* const* images) {
          return Invoke(*static_cast<const Engine*>(self), images);
        }) {}

  Status operator()(GRImage_struct* const* images) const { return run_(engine_, images); }

 private:
  template <class Engine, class... Images>
  static Status Invoke(const Engine& engine, GRImage_struct* const* rest, Images... images) {
    if constexpr (!std::is_invocable_v<const Engine&, Images...>) {
      static_assert(sizeof...(images) < kMaxObjects, "an engine call takes only images");
      if constexpr (sizeof...(images) < kMaxObjects)
        return Invoke(engine, rest + 1, images..., *rest);
    } else if constexpr (std::is_void_v<decltype(engine(images...))>) {
      return engine(images...), kSuccess;
    } else {
      return engine(images...);
    }
  }

  const void* engine_;
  Status (*run_)(const void*, GRImage_struct* const*);
};

// Checks, locks, runs and unlocks: the frame without tag and report, for exports of their own kind.
Status RunLocked(Steps steps, EngineCall engine) noexcept;

// A C function that returns 1 or 0. Reports go by `name`; related functions may share an `id`.
int CCall(uint32_t id, Steps steps, EngineCall engine,
          const char* name = __builtin_FUNCTION()) noexcept;

// A C function that returns a pointer, null on failure. The engine call returns a CallerResult.
template <class Engine>
auto* CCallReturning(uint32_t id, Steps steps, const Engine& engine,
                     const char* name = __builtin_FUNCTION()) noexcept {
  decltype(engine()) result;
  const auto keepResult = [&] { result = engine(); };
  return CCall(id, steps, keepResult, name) ? result.release() : nullptr;
}

// A function of the graphical environment.
void GWCall(uint32_t id, GW_Error_struct* error, Steps steps, EngineCall engine,
            const char* name = __builtin_FUNCTION()) noexcept;

// Holds one image for a scope, inside a call that holds its other objects by other means.
class ScopedImageObjectLock {
 public:
  explicit ScopedImageObjectLock(const GRImage_struct* image, Access access = Access::kRead)
      : entry_{image, access} {
    ThrowIfError(LockImages(&entry_, 1));
  }
  ~ScopedImageObjectLock() { (void)UnlockImages(&entry_, 1); }
  ScopedImageObjectLock(const ScopedImageObjectLock&) = delete;

 private:
  ImageLockEntry entry_;
};
