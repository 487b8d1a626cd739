#pragma once

#include "frame/calls/results.h"

// Releases the result of a C function at the end of a scope.
template <class T>
CallerResult<T> Owned(T* result) {
  return CallerResult<T>(result);
}
