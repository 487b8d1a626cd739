// Sessions and other learnt objects that callers hold between calls.
//
//   using TrackerObject = ThreadSafeObject<Tracker, kNotATrackingSession>;
//   Tracker* tracker = TrackerObject::Create(options);
//   CCall(id, {Hold(tracker, TrackerObject::Kind, Access::kWrite)}, [&] { tracker->Step(); });
//   DestroyThreadSafeObject(tracker);
#pragma once

#include <array>
#include <memory>
#include <mutex>
#include <utility>

#include "platform/services/runtime/thread_safe_objects.h"

// Makes a T lockable. The handle is the T's address; any other pointer is refused with kWrongKind.
template <class T, Status kWrongKind>
class ThreadSafeObject final : IThreadSafeObject {
 public:
  using Object = T;

  static Status Kind() { return kWrongKind; }

  // The object lives until DestroyThreadSafeObject.
  template <class... Arguments>
  static T* Create(Arguments&&... arguments) {
    auto owner =
        std::make_unique<ThreadSafeObject>(std::in_place, std::forward<Arguments>(arguments)...);
    ThrowIfError(AddThreadSafeObject(&owner->object_, owner.get(), Kind));
    return &owner.release()->object_;
  }

  template <class... Arguments>
  explicit ThreadSafeObject(std::in_place_t, Arguments&&... arguments)
      : object_(std::forward<Arguments>(arguments)...) {}

 private:
  uint32_t GetNameLength() const override { return 0; }
  const char* GetName() const override { return ""; }
  void Destroy() override { delete this; }

  T object_;
};

// The numbers, 1 to 256, by which the graphical environment names the sessions of one class of
// ThreadSafeObject. It neither owns nor locks them. Define it `constinit`: it is then there before
// every constructor and after every destructor.
//
//   *number = sessions.Create(options);
//   Tracker* tracker = sessions.FindOrNull(number);  // which a step of the call holds
//   sessions.Destroy(number);
template <class Wrapper, Status kTooManySessions>
class SessionRegistry {
 public:
  using Session = typename Wrapper::Object;
  static constexpr uint32_t kCapacity = 256;

  // The number that was released last, else the lowest that was never used.
  uint32_t Register(Session* session) {
    const std::lock_guard lock(mutex_);
    ThrowUnless(session, kNullPointer);
    ThrowUnless(releasedCount_ > 0 || issued_ < kCapacity, kTooManySessions);
    const uint32_t id = releasedCount_ > 0 ? released_[--releasedCount_] : ++issued_;
    sessions_[id] = session;
    return id;
  }

  // Null for an unknown number, which Hold refuses with the class's code.
  Session* FindOrNull(uint32_t id) const {
    const std::lock_guard lock(mutex_);
    return id <= kCapacity ? sessions_[id] : nullptr;
  }
  Session* Find(uint32_t id) const {
    Session* session = FindOrNull(id);
    ThrowUnless(session, Wrapper::Kind());
    return session;
  }
  // For the argument of a call, which may be null.
  Session* FindOrNull(const uint32_t* id) const { return id ? FindOrNull(*id) : nullptr; }

  // Creates a session and returns its number.
  template <class... Arguments>
  uint32_t Create(Arguments&&... arguments) {
    Session* session = Wrapper::Create(std::forward<Arguments>(arguments)...);
    try {
      return Register(session);
    } catch (...) {
      (void)DestroyThreadSafeObject(session);
      throw;
    }
  }
  // Destroys the session that the argument names, and sets that to 0.
  void Destroy(uint32_t* id) {
    Session* session = FindOrNull(id) ? Unregister(*id) : nullptr;
    ThrowUnless(session, Wrapper::Kind());
    ThrowIfError(DestroyThreadSafeObject(session));
  }

  // Sets `id` to 0 and returns the session that it named, if any.
  Session* Unregister(uint32_t& id) {
    const std::lock_guard lock(mutex_);
    Session* session = id <= kCapacity ? std::exchange(sessions_[id], nullptr) : nullptr;
    if (session) released_[releasedCount_++] = id;
    id = 0;
    return session;
  }

 private:
  mutable std::mutex mutex_;
  std::array<Session*, kCapacity + 1> sessions_{};
  std::array<uint32_t, kCapacity> released_{};
  uint32_t releasedCount_ = 0, issued_ = 0;
};
