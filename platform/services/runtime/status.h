// The library's error codes, and the two ways in which they travel: returned and thrown.
#pragma once

#include <cstdint>
#include <type_traits>

// Any 32-bit value is a valid code: drivers and callers bring codes that have no name here.
enum [[nodiscard]] GRLIBError_enum : int32_t{
    kSuccess = 0,
#define OVRA_ERROR(name, code, text) k##name = int32_t(code),
#include "ovra/error_codes.inc"
#undef OVRA_ERROR
};

using Status = GRLIBError_enum;

inline void ThrowIfError(Status status) {
  if (status != kSuccess) [[unlikely]]
    throw status;
}

inline void ThrowUnless(bool holds, Status code) {
  if (!holds) [[unlikely]]
    throw code;
}

// Inside a handler: a thrown code as it is, kOutOfMemory for the standard library's allocation
// and length errors, kInternalError for anything else.
Status StatusOfCurrentException() noexcept;

// Runs `body`, which returns a status or nothing, and lets no exception out.
template <class Body>
Status StatusOf(Body&& body) noexcept {
  try {
    if constexpr (std::is_void_v<decltype(body())>) {
      body();
      return kSuccess;
    } else {
      return body();
    }
  } catch (...) {
    return StatusOfCurrentException();
  }
}
