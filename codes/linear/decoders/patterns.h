// The widths of characters, and the search for the nearest one.
#pragma once

#include <array>
#include <cstdlib>
#include <span>
#include <string_view>

#include "platform/kernels/numbers.h"

namespace barcode {

// Code 39 and Code 93, by value.
inline constexpr std::string_view kAlphanumerics = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ-. $/+%";

// Padded with zeros to a vector register, so that a distance takes few instructions.
struct Pattern {
  // A decimal digit for each element: 2331112.
  consteval Pattern(uint64_t digits) {
    size_t count = 0;
    for (uint64_t rest = digits; rest > 0; rest /= 10) ++count;
    for (; count > 0; digits /= 10) widths[--count] = digits % 10;
  }
  Pattern(const int* units, size_t count, size_t stride = 1) {
    for (size_t i = 0; i < count; ++i) widths[i] = Saturate<uint8_t>(units[i * stride]);
  }

  std::array<uint8_t, 16> widths{};
};

inline int Distance(const Pattern& a, const Pattern& b) {
  int sum = 0;
  LANES_ROLLED
  for (size_t i = 0; i < a.widths.size(); ++i) sum += std::abs(a.widths[i] - b.widths[i]);
  return sum;
}

inline constexpr int kNoMatch = -1;

// The first of the nearest rows, whose distance is added to `mismatches`. kNoMatch takes a distance
// of 20, which elements that are only narrow or wide cannot have.
inline int MatchCharacter(const Pattern& measured, std::span<const Pattern> table,
                          int& mismatches) {
  int best = kNoMatch, least = 20;
  for (int row = 0; row < std::ssize(table) && least > 0; ++row) {
    const int distance = Distance(measured, table[row]);
    if (distance < least) best = row, least = distance;
  }
  mismatches += least;
  return best;
}

}  // namespace barcode
