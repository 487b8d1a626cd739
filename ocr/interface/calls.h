// What the exports of text reading add to the frame.
#pragma once

#include "frame/calls/export.h"
#include "ocr/session/session.h"
#include "platform/services/runtime/errors.h"

namespace Ocr {

// Under which most functions that have only an ordinal report.
inline constexpr uint32_t kOrdinalId = 40181;

inline Step Given(const Session* set) { return Require(set, kOcrNoCharacterSet); }
inline Step Using(const Session* set) { return Hold(set, SessionObject::Kind, Access::kRead); }
inline Step Changing(const Session* set) { return Hold(set, SessionObject::Kind, Access::kWrite); }

// CCall for an ordinal: it leaves the thread's tag as it is.
inline int OrdinalCall(Steps steps, EngineCall engine, const char* name = __builtin_FUNCTION()) {
  return QBX_ProcessError(RunLocked(steps, engine), kOrdinalId, name);
}

// The sessions of the graphical environment.
inline constinit SessionRegistry<SessionObject, kOcrTooManySessions> hostSessions;

// Null for a number that names none, which the steps above refuse.
inline Session* SessionOf(const uint32_t* number) { return hostSessions.FindOrNull(number); }

}  // namespace Ocr
