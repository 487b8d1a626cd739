// The acquisition driver: a shared library that is loaded by the first call that needs it.
#pragma once

#include <cstdint>
#include <string>

#include "platform/services/runtime/status.h"

// A dlopen handle that serves as the driver from now on; after null, the file is looked for again.
void SetDriverModule(void* module);

// Null when the driver or this function is missing; it is then looked for again next time.
void* FindDriverFunction(const char* name);

// Calls a function of the driver, whose parameters the arguments' types must match exactly. A
// missing function or an exception out of it is kAcquisitionDriverFailed; the driver's own status
// passes unchanged. A processor fault inside the driver is not caught.
template <class... Arguments>
Status CallDriver(const char* name, Arguments... arguments) noexcept {
  try {
    const auto function = reinterpret_cast<uint32_t (*)(Arguments...)>(FindDriverFunction(name));
    return function ? Status(function(arguments...)) : kAcquisitionDriverFailed;
  } catch (...) {
    return kAcquisitionDriverFailed;
  }
}

// Empty when the driver cannot tell.
std::string DriverErrorText(Status code);
