#include "platform/host/runtime_calls.h"

#include <dlfcn.h>

#include <cstdio>
#include <cstdlib>
#include <string>

#include "platform/host/runtime_module.h"

void FatalHostError(std::string_view text) {
  std::fprintf(stderr, "Fatal Error\n%.*s\n", int(text.size()), text.data());
  std::fflush(stderr);
  std::_Exit(1);
}

// No address is kept: a look-up costs no more than making sure that a kept one is not of a module
// that was unloaded, and any number of run-times can share the process.
void* FindHostFunction(const char* name) {
  void* module = FindGWRuntimeModule();
  return module ? dlsym(module, name) : nullptr;
}

void* ResolveHostFunction(const char* name) {
  if (void* function = FindHostFunction(name)) return function;
  FatalHostError(FindGWRuntimeModule()
                     ? "glyphworkv.lib could not locate \"" + std::string(name) + "\"."
                     : "glyphworkv.lib was not called from a Glyphwork process.");
}

// The bare numbers are fixed by the host's interface.

Status HostRegisterSession(const HostSession& entry, const HostRegistration& how,
                           uint32_t* refnum) {
  return CallHost("GWRTRegisterSession", how.name, entry.session, entry.component, entry.kind,
                  refnum, 2, how.libraryPattern, 1, how.libraryPath, how.closeFunction);
}

Status HostRegisterSessionKind(const HostSession& entry, const HostRegistration& how,
                               uint32_t* refnum) {
  return CallHost("GWRTRegisterSessionKind", how.name, entry.session, entry.component, entry.kind,
                  20, refnum, 2, how.libraryPattern, 1, how.libraryPath, 0, how.closeFunction, 0, 0,
                  0);
}

Status HostRemoveSession(const HostSession& entry) {
  return CallHost("GWRTRemoveSession", entry.session, entry.component, entry.kind, 1);
}

Status HostRemoveSessionKind(const HostSession& entry) {
  return CallHost("GWRTRemoveSessionKind", entry.session, entry.component, entry.kind, 20, 1);
}
