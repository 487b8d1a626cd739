#pragma once

#include "platform/services/runtime/threads.h"

// Runs one step of a C function under the host's thread tag.
template <class Body>
Status AsHost(Body body) {
  GW_SetThreadCore();
  const Status status = StatusOf(body);
  SetThreadCore(ThreadTag::kC);
  return status;
}
