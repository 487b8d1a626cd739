// Sums over vectors. The second vector of a product is at least as long as the first.
#pragma once

#include <cstdint>
#include <span>

// Exact for every input.
int64_t DotProductI16To64(std::span<const int16_t> a, std::span<const int16_t> b);
int64_t SumI16(std::span<const int16_t> values);

// Exact products, added in double precision in an order that is the same on every processor.
double DotProductF32(std::span<const float> a, std::span<const float> b);
