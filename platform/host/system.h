// Small facts of the machine, and run-time functions whose results must not depend on it.
#pragma once

#include <bit>
#include <cstdint>

constexpr bool IsLittleEndian() { return std::endian::native == std::endian::little; }
// Between the machine's byte order and big-endian, in either direction.
constexpr uint32_t GetBigEndianLong(uint32_t value) {
  return IsLittleEndian() ? __builtin_bswap32(value) : value;
}

// Logical processors on line, at least 1. The process may be confined to fewer.
int OnlineProcessorCount();

constexpr uint32_t GetInstructionSetFlag() { return 1; }

// One sequence for each thread, from 0 to kCRandMax; every thread starts from the seed 1.
// Results depend on these very numbers.
inline constexpr int kCRandMax = 0x7FFF;
int CRand();
