// The host's relocatable blocks; gw/types.h describes their layout.
#pragma once

#include <cstddef>
#include <span>
#include <string_view>

#include "gw/types.h"
#include "platform/services/runtime/status.h"

// Zero-filled; null when memory is short.
GWHandle NewHandle(size_t bytes);
// Keeps the leading bytes; a failure changes nothing.
Status ResizeHandle(GWHandle handle, size_t bytes);
// Null is allowed.
void DisposeHandle(GWHandle handle);

template <class T>
inline constexpr size_t kHostDataOffset = alignof(T) > 4 ? 8 : 4;

inline uint32_t HostCount(GWHandle handle) {
  return handle && *handle ? *reinterpret_cast<const uint32_t*>(*handle) : 0;
}

// The elements of a one-dimensional host array, valid until it is resized.
template <class T>
std::span<T> HostElements(GWHandle handle) {
  const uint32_t count = HostCount(handle);
  return {count ? reinterpret_cast<T*>(*handle + kHostDataOffset<T>) : nullptr, count};
}

inline std::string_view HostString(GWHandle handle) {
  const auto characters = HostElements<const char>(handle);
  return {characters.data(), characters.size()};
}
