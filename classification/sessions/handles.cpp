#include "classification/sessions/handles.h"

namespace Classification {
namespace {

constinit SessionRegistry<SessionObject, kClassifierTooManySessions> hostSessions;

ClassificationSessionHandle* NewHandle(std::unique_ptr<Session> session) {
  return SessionObject::Create(ClassificationSessionHandle{std::move(session)});
}

Status DestroyHandle(ClassificationSessionHandle* handle) {
  return DestroyThreadSafeObject(handle);
}

}  // namespace

ClassificationSessionHandle* FindSession(const uint32_t* number) {
  return number ? hostSessions.FindOrNull(*number) : nullptr;
}

CallerResult<ClassificationSessionHandle> SessionForCaller(std::unique_ptr<Session> session) {
  return AdoptForCaller<DestroyHandle>(NewHandle(std::move(session)));
}

uint32_t SessionForHost(std::unique_ptr<Session> session) {
  ClassificationSessionHandle* handle = NewHandle(std::move(session));
  try {
    return hostSessions.Register(handle);
  } catch (...) {
    (void)DestroyHandle(handle);
    throw;
  }
}

void DisposeHostSession(uint32_t* number) {
  ThrowUnless(FindSession(number), kNotAClassifierSession);
  ClassificationSessionHandle* handle = hostSessions.Unregister(*number);
  ThrowUnless(handle, kNotAClassifierSession);
  ThrowIfError(DestroyHandle(handle));
}

}  // namespace Classification
