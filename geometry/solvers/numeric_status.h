// Most solvers report with the kNumeric codes, which reach the callers of the exports as they are.
#pragma once

#include "platform/services/runtime/status.h"

// StatusOf for the routines that report exhausted memory as kNumericOutOfMemory.
template <class Body>
Status NumericStatusOf(Body&& body) noexcept {
  const Status status = StatusOf(body);
  return status == kOutOfMemory ? kNumericOutOfMemory : status;
}
