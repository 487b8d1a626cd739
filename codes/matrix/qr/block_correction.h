// Error correction of one block of a QR or Micro QR symbol.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "codes/matrix/support/reed_solomon.h"

// `block` holds the data codewords and then `checkCount` check codewords. `version` counts from 1;
// `level` is 0 to 3 for M, L, H, Q. Gives nothing if the block cannot be corrected without the
// check codewords that the smallest versions keep for telling a wrong read.
inline std::optional<CodewordCorrections> CorrectQRBlock(int version, int level,
                                                         std::span<uint16_t> block,
                                                         int checkCount) {
  constexpr int kReserves[3][4] = {{2, 3, 1, 1}, {0, 2, 0, 0}, {0, 1, 0, 0}};
  const int reserve = version <= 3 ? kReserves[version - 1][level] : 0;
  const auto corrections = bcrCReedSolomon::QR(checkCount).Decode(block);
  if (corrections && corrections->errors > 0 && 2 * corrections->errors + reserve > checkCount) {
    return std::nullopt;
  }
  return corrections;
}
