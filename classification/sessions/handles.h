// How callers hold sessions. The session inside a handle is looked at only under its lock:
//
//   CCall(id, {HoldSession(handle, Access::kWrite)},
//         [&] { As<ColorSession>(*handle->session).SetOptions(options); });
//
// A host call begins with  ClassificationSessionHandle* handle = FindSession(number);
#pragma once

#include <memory>

#include "classification/sessions/session.h"
#include "frame/calls/export.h"
#include "frame/objects/thread_safe_object.h"

struct ClassificationSessionHandle {
  std::unique_ptr<Classification::Session> session;  // never null; may be replaced by another kind
};

namespace Classification {

using SessionObject = ThreadSafeObject<ClassificationSessionHandle, kNotAClassifierSession>;

inline Step HoldSession(const ClassificationSessionHandle* handle, Access access) {
  return Hold(handle, SessionObject::Kind, access);
}

// Null for a number that names no session, which HoldSession refuses.
ClassificationSessionHandle* FindSession(const uint32_t* number);

CallerResult<ClassificationSessionHandle> SessionForCaller(std::unique_ptr<Session> session);
// Returns the new number.
uint32_t SessionForHost(std::unique_ptr<Session> session);
// Sets the number to 0.
void DisposeHostSession(uint32_t* number);

}  // namespace Classification
