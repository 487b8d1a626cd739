#include "frame/calls/errors.h"

#include "platform/host/driver_module.h"
#include "platform/services/runtime/errors.h"

namespace {

// The driver's errors and its warnings differ in the sign bit.
bool IsDriverCode(Status code) {
  const uint32_t warning = uint32_t(code) & 0x7FFFFFFF;
  return warning >= 0x3FF60001 && warning <= 0x3FF60400;
}

}  // namespace

std::string ErrorText(Status code) {
  if (const char* text = FindErrorText(code)) return text;
  if (IsDriverCode(code)) {
    if (std::string text = DriverErrorText(code); !text.empty()) return text;
  }
  return FindErrorText(kUnknownError);
}
