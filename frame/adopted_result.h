#pragma once

#include "frame/results.h"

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
