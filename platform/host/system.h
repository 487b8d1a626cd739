// Small facts of the machine, and run-time functions whose results must not depend on it.
#pragma once

#include <bit>
#include <cstdint>
#include <string>

constexpr bool IsLittleEndian() { return std::endian::native == std::endian::little; }
// Between the machine's byte order and the named one, in either direction.
constexpr uint32_t GetLittleEndianLong(uint32_t value) {
  return IsLittleEndian() ? value : __builtin_bswap32(value);
}
constexpr uint32_t GetBigEndianLong(uint32_t value) {
  return IsLittleEndian() ? __builtin_bswap32(value) : value;
}

constexpr bool IsIntVersionAtLeast(uint32_t version, uint32_t least) { return version >= least; }

// Logical processors on line, at least 1. The process may be confined to fewer.
int OnlineProcessorCount();
// The twelve characters by which the processor names its maker; empty when it does not tell.
std::string ProcessorVendor();

// A process-wide switch, on at the start, that callers may set and read. No result depends on it:
// kernels choose their instructions by themselves.
bool UseIPP();
void SetUseIPP(bool on);
constexpr bool UseSSE2() { return true; }
constexpr uint32_t GetInstructionSetFlag() { return 1; }

// Nothing needs preparing on this system.
constexpr int32_t CoInitializeIfNecessary() { return 0; }

// One sequence for each thread, from 0 to kCRandMax; a new thread's seed is 1. Fitted and decoded
// results depend on these very numbers.
inline constexpr int kCRandMax = 0x7FFF;
int CRand();
void CSrand(uint32_t seed);

// The number at the start of a text, with a decimal point whatever the locale; 0 without one.
double CAtof(const char* text);
