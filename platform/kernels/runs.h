#pragma once

#include <bit>
#include <cstdint>
#include <cstring>
#include <span>
#include <type_traits>

// The first column from `x` on that does not hold `value`, or the row's width. For integer pixels;
// it takes eight bytes at a time.
template <class T>
int EndOfRun(std::span<const T> row, int x, T value) {
  using Bits = std::make_unsigned_t<T>;
  constexpr int kLanes = sizeof(uint64_t) / sizeof(T);
  const uint64_t pattern = UINT64_MAX / Bits(~Bits{0}) * Bits(value);
  const int width = int(row.size());
  for (; x <= width - kLanes; x += kLanes) {
    uint64_t word;
    std::memcpy(&word, &row[x], sizeof(word));
    if (word != pattern) return x + std::countr_zero(word ^ pattern) / int(8 * sizeof(T));
  }
  while (x < width && row[x] == value) ++x;
  return x;
}
