// The sessions of a host run-time of the older kind, for one file of a test program. They serve
// after StoreGWRTModule(ThisProgram()).
#pragma once

#include <map>

#include "gw/types.h"
#include "platform/host/runtime_module.h"
#include "platform/services/runtime/status.h"
#include "testing/stand_in.h"

// Never destroyed: a session that is still open at the end belongs to the host.
inline auto& hostSessions = *new std::map<uint32_t, void*>;

STAND_IN Status GWRTCookieToSession(uint32_t refnum, void** session) {
  return *session = hostSessions.contains(refnum) ? hostSessions[refnum] : nullptr, kSuccess;
}
STAND_IN Status GWRTRegisterSession(GWHandle, void* session, GWHandle, GWHandle, uint32_t* refnum,
                                    int, GWHandle, int, GWHandle, GWHandle) {
  static uint32_t last = 0;
  return hostSessions[*refnum = ++last] = session, kSuccess;
}
STAND_IN Status GWRTRemoveSession(void* session, GWHandle, GWHandle, int) {
  return std::erase_if(hostSessions, [&](auto& entry) { return entry.second == session; }),
         kSuccess;
}
