// The stream of ECC 000-140, as far as whoever writes one needs to know it.
#pragma once

#include <cstdint>
#include <string_view>

// The seven bits that announce ECC 000, the first one lowest.
constexpr uint32_t kECC000Header = 126;
constexpr int kECC000HeaderBits = 7, kProtectedHeaderBits = 19;

// What bit `index`, below 47 x 47, of every stream is scrambled with.
bool MasterRandomBit(int index);

// The check sum of `text` in a format of 0 to 5.
uint16_t ECC000140Crc(int format, std::string_view text);
