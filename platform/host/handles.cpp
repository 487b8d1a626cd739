/*
 * Makes, resizes and frees blocks that are reached through a pointer of their own, so a handle
 * stays the same when its block moves.
 */
#include "platform/host/handles.h"

#include <cstdlib>
#include <cstring>

#include "platform/services/runtime/memory.h"

GWHandle NewHandle(size_t bytes) {
  // Zeroed, so that the first resize starts from a null block.
  const auto handle = static_cast<GWHandle>(std::calloc(1, sizeof(uint8_t*)));
  if (ResizeHandle(handle, bytes) != kSuccess) {
    std::free(handle);
    return nullptr;
  }
  std::memset(*handle, 0, bytes);
  return handle;
}

Status ResizeHandle(GWHandle handle, size_t bytes) {
  return ReallocateMemory(reinterpret_cast<void**>(handle), bytes);
}

void DisposeHandle(GWHandle handle) {
  if (handle) std::free(*handle);
  std::free(handle);
}
