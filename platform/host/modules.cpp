/*
 * Loads a module by its full path, from the folder of the code that asks, and looks up one
 * function in it.
 */
#include "platform/host/modules.h"

#include <dlfcn.h>
#include <link.h>

#include <climits>
#include <filesystem>

namespace {

// Of the library, or of the program that its code is linked into.
std::filesystem::path OwnFolder() {
  Dl_info symbol;
  link_map* object = nullptr;
  dladdr1(reinterpret_cast<void*>(OwnFolder), &symbol, reinterpret_cast<void**>(&object),
          RTLD_DL_LINKMAP);
  char folder[PATH_MAX];
  // The program itself has an empty name in the link map; its folder comes from the link in /proc
  // instead.
  if (object && object->l_name[0] && dlinfo(object, RTLD_DI_ORIGIN, folder) == 0) return folder;
  std::error_code ignored;
  return std::filesystem::read_symlink("/proc/self/exe", ignored).parent_path();
}

}  // namespace

void* FindModuleFunction(const char* file, const char* function) {
  void* module = dlopen((OwnFolder() / file).c_str(), RTLD_NOW | RTLD_LOCAL);
  return module ? dlsym(module, function) : nullptr;
}
