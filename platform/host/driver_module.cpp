#include "platform/host/driver_module.h"

#include <dlfcn.h>

#include <atomic>

namespace {

std::atomic<void*> driver = nullptr;  // never unloaded

}  // namespace

void SetDriverModule(void* module) { driver = module; }

void* FindDriverFunction(const char* name) {
  void* module = driver;
  if (!module && (module = dlopen("libovra.so", RTLD_NOW | RTLD_LOCAL))) driver = module;
  return module ? dlsym(module, name) : nullptr;
}

std::string DriverErrorText(Status code) {
  char text[1024] = {};  // the driver takes no size; its texts have at most 256 bytes
  if (CallDriver("imgShowError", uint32_t(code), +text) != kSuccess) return {};
  text[sizeof text - 1] = '\0';
  return text;
}
