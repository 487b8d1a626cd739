// Which run-time of the graphical environment a thread works for. Modules are dlopen handles.
#pragma once

#include <cstdint>

inline constexpr uint32_t kNoTLSIndex = 0xFFFFFFFF;

// What the host's hooks hand over. The index is a pthread key whose value is a thread's module.
void StoreGWRTModule(void* module);
void StoreGWRTTLSIndex(uint32_t index);

// Gives a worker, which has no value under the host's key, the module of its caller. Returns what
// to pass to undo it.
void* SetGWRTEngineHandle(void* module);
// The module that is this thread's own, from either of these; null when it has none.
void* GetGWRTThreadModule();

// The thread's module, else the stored one, else the program if it is a run-time, else a loaded
// run-time library, else null. Loads nothing.
void* FindGWRuntimeModule();
