#pragma once

#include <concepts>
#include <utility>

#include "zr/dsc/exception.h"

namespace zr::dsc {

// Throws OutOfRange unless the type holds the value. It always names this same place, whichever
// line that is by now.
template <std::integral To>
constexpr To NumericCast(std::integral auto value) {
  if (!std::in_range<To>(value)) throw exception::OutOfRange("zr/dsc/NumericCast", 67);
  return To(value);
}

}  // namespace zr::dsc
