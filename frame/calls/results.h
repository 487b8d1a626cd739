// Results that a C caller receives and later gives to ovraDispose.
#pragma once

#include <cstring>
#include <memory>
#include <span>

#include "platform/services/runtime/memory.h"

struct ResultDisposer {
  void operator()(void* result) const { (void)DisposeObject(result); }
};

// Owns a result until the call has succeeded, and frees it as ovraDispose would.
template <class T>
using CallerResult = std::unique_ptr<T, ResultDisposer>;

// `count` zero-filled elements; never null. The listed pointer members of each element are results
// too and go with it:  NewResult<PixelArray_struct, &PixelArray_struct::elements>()
template <class T, auto... kOwnedMembers>
CallerResult<T> NewResult(size_t count = 1) {
  ThrowUnless(count <= SIZE_MAX / sizeof(T), kOutOfMemory);
  void* block;
  ThrowIfError(AllocateMemory(&block, count * sizeof(T)));
  CallerResult<T> result(static_cast<T*>(std::memset(block, 0, count * sizeof(T))));
  if constexpr (sizeof...(kOwnedMembers) > 0) {
    const DisposeProc dispose = [](void* list, void* length) {
      for (size_t i = 0; i < reinterpret_cast<size_t>(length); ++i) {
        ((void)DisposeObject(static_cast<T*>(list)[i].*kOwnedMembers), ...);
      }
      return DisposeMemory(list);
    };
    ThrowIfError(RegisterDisposeProc(block, reinterpret_cast<void*>(count), dispose));
  }
  return result;
}

template <class T>
CallerResult<T> CopyToCaller(std::span<const T> elements) {
  CallerResult<T> result = NewResult<T>(elements.size());
  if (!elements.empty()) std::memcpy(result.get(), elements.data(), elements.size_bytes());
  return result;
}

// Makes an object a result that ovraDispose gives to kDispose. A failure does so at once.
template <auto kDispose, class T>
CallerResult<T> AdoptForCaller(T* object) {
  const DisposeProc dispose = [](void* self, void*) { return kDispose(static_cast<T*>(self)); };
  if (const Status status = RegisterDisposeProc(object, nullptr, dispose)) {
    (void)kDispose(object);
    throw status;
  }
  return CallerResult<T>(object);
}

// Writes an output that the caller may have declined with a null pointer.
template <class T, class Value>
void SetIfGiven(T* output, const Value& value) {
  if (output) *output = T(value);
}
