// Calls into the run-time of the graphical environment. They are made only on its behalf, so a
// process without it, or a run-time without the function, is beyond help: the process ends.
#pragma once

#include <cstdint>
#include <string_view>

#include "gw/types.h"
#include "platform/services/runtime/status.h"

// Writes the text to standard error and exits with code 1. Destructors do not run, as other
// threads still do.
[[noreturn]] void FatalHostError(std::string_view text);

// A function of this thread's run-time; null when there is none or it lacks the function.
void* FindHostFunction(const char* name);
// The same, but never null.
void* ResolveHostFunction(const char* name);

// The arguments' types must match the function's parameters exactly.
template <class... Arguments>
Status CallHost(const char* name, Arguments... arguments) {
  return reinterpret_cast<Status (*)(Arguments...)>(ResolveHostFunction(name))(arguments...);
}

inline Status HostDisposeHandle(GWHandle handle) { return CallHost("GWRTDisposeHandle", handle); }

// The host names a session by a refnum, and files it under two strings, component and kind.
// `*session` becomes null for a refnum that names none.
inline Status HostCookieToSession(uint32_t refnum, void** session) {
  return CallHost("GWRTCookieToSession", refnum, session);
}

// All handles are strings.
struct HostSession {
  void* session;
  GWHandle component, kind;
};
struct HostRegistration {
  GWHandle name;  // empty
  // When the host disposes of the refnum, it calls the export `closeFunction` of this library.
  GWHandle libraryPattern, libraryPath, closeFunction;
};

// Only newer run-times have the forms that end in "Kind". Removing a session does not close it.
Status HostRegisterSession(const HostSession& entry, const HostRegistration& how, uint32_t* refnum);
Status HostRegisterSessionKind(const HostSession& entry, const HostRegistration& how,
                               uint32_t* refnum);
Status HostRemoveSession(const HostSession& entry);
Status HostRemoveSessionKind(const HostSession& entry);
