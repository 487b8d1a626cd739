/*
 * Keeps sessions for two kinds of holder: a host gets a number in the one registry here, while
 * SessionForCaller wraps the session in its own object, paired with DestroyThreadSafeObject.
 */
#include "classification/sessions/handles.h"

namespace Classification {
namespace {

// Initialised at compile time, so other static initialisers cannot run before it exists.
constinit SessionRegistry<SessionObject, kClassifierTooManySessions> hostSessions;

}  // namespace

ClassificationSessionHandle* FindSession(const uint32_t* number) {
  return hostSessions.FindOrNull(number);
}

CallerResult<ClassificationSessionHandle> SessionForCaller(std::unique_ptr<Session> session) {
  return AdoptForCaller<DestroyThreadSafeObject>(
      SessionObject::Create(ClassificationSessionHandle{std::move(session)}));
}

uint32_t SessionForHost(std::unique_ptr<Session> session) {
  return hostSessions.Create(ClassificationSessionHandle{std::move(session)});
}

void DisposeHostSession(uint32_t* number) { hostSessions.Destroy(number); }

}  // namespace Classification
