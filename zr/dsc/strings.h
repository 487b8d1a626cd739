#pragma once

#include <cstdint>

namespace zr::dsc {

// -1, 0 or 1; null is the empty text. Only A to Z are folded, whatever the locale.
constexpr int CompareIgnoringCase(const char* a, const char* b) {
  const auto folded = [](uint8_t c) { return c >= 'A' && c <= 'Z' ? c - 'A' + 'a' : int{c}; };
  if (!a) a = "";
  if (!b) b = "";
  while (*a && folded(*a) == folded(*b)) ++a, ++b;
  return (folded(*a) > folded(*b)) - (folded(*a) < folded(*b));
}

}  // namespace zr::dsc
