// The objects of one class that callers hold between calls: a C caller by a pointer, the graphical
// environment by a refnum. Failures are thrown.
//
//   constexpr SessionHandles<Tracker, kNotATrackingSession> kTrackers{{"Tracker", ...}};
//   kTrackers.New({options})                        the pointer
//   kTrackers.NewForHost({options}, refnum)         the refnum
//   Tracker* tracker = kTrackers.Of(refnum, error);
//   GWCall(id, error, {kTrackers.Hold(tracker, Access::kWrite)}, [&] { tracker->Step(); });
#pragma once

#include "frame/calls/export.h"
#include "frame/objects/host_session.h"
#include "frame/objects/thread_safe_object.h"

template <class T, Status kWrongKind>
struct SessionHandles {
  using Object = ThreadSafeObject<T, kWrongKind>;

  HostSessionKind hostKind;

  // For the list of a call: whatever is no such object is refused with kWrongKind.
  static Step Hold(const T* object, Access access) { return ::Hold(object, Object::Kind, access); }
  static void Check(const T* object) {
    ThrowUnless(IsThreadSafeObject(object, Object::Kind), kWrongKind);
  }

  // ovraDispose takes it too.
  static CallerResult<T> New(T value) {
    return AdoptForCaller<DestroyThreadSafeObject>(Object::Create(std::move(value)));
  }
  // The host owns it.
  T* NewForHost(T value, uint32_t* refnum) const {
    CallerResult<T> object = New(std::move(value));
    hostKind.Register(object.get(), refnum);
    return object.release();
  }

  // As HostSessionOrNull.
  static T* Of(uint32_t refnum, const GW_Error_struct* error) {
    return static_cast<T*>(HostSessionOrNull(refnum, error));
  }
  void Close(uint32_t refnum) const {
    T* object = Of(refnum, /*error=*/nullptr);
    Check(object);
    hostKind.Close(object);
  }
};
