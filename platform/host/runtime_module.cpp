/*
 * Finds the run-time that a thread's calls should go to, from the most specific source to the
 * least: what the thread has, what the process was given, then what is already loaded.
 */
#include "platform/host/runtime_module.h"

#include <dlfcn.h>
#include <pthread.h>

#include <atomic>
#include <utility>

namespace {

std::atomic<void*> storedModule = nullptr;
std::atomic<uint32_t> storedIndex = kNoTLSIndex;
thread_local void* engineHandle = nullptr;

// The handle stays valid for as long as those who loaded the module keep it.
void* LoadedModule(const char* name) {
  // RTLD_NOLOAD still adds a reference to a module that it finds, which dlclose gives back.
  void* module = dlopen(name, RTLD_NOLOAD | RTLD_LAZY);
  if (module) dlclose(module);
  return module;
}

}  // namespace

void StoreGWRTModule(void* module) { storedModule = module; }
void StoreGWRTTLSIndex(uint32_t index) { storedIndex = index; }

void* SetGWRTEngineHandle(void* module) { return std::exchange(engineHandle, module); }

void* GetGWRTThreadModule() {
  if (engineHandle) return engineHandle;
  // Read once, so the index that is tested is also the one used if another thread stores a new
  // one.
  const uint32_t index = storedIndex;
  return index == kNoTLSIndex ? nullptr : pthread_getspecific(index);
}

void* FindGWRuntimeModule() {
  if (void* module = GetGWRTThreadModule()) return module;
  if (void* module = storedModule) return module;
  void* program = LoadedModule(nullptr);
  if (dlsym(program, "GWRTVersion") || dlsym(program, "GWRTMemoryManager")) return program;
  if (void* module = LoadedModule("libgwrt.so")) return module;
  return LoadedModule("libgwffrt.so");
}
