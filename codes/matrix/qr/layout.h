// Where the codewords of a QR symbol lie, and how they form blocks.
#pragma once

#include <cstdint>
#include <span>

#include "ovra/qr.h"

namespace qr {

inline constexpr int kLastVersion = 40, kLastModel1Version = 14, kLastMicroVersion = 4;

// As the format information numbers them.
enum CorrectionLevel { kLevelM, kLevelL, kLevelH, kLevelQ };

constexpr int SizeOfVersion(int version) { return 17 + 4 * version; }
constexpr int SizeOfMicroVersion(int version) { return 9 + 2 * version; }
// 0 when there is no such symbol.
constexpr int VersionOfSize(int64_t size) {
  return size >= SizeOfVersion(1) && size <= SizeOfVersion(kLastVersion) && size % 4 == 1
             ? int(size - 17) / 4
             : 0;
}
constexpr int MicroVersionOfSize(int64_t size) {
  return size >= SizeOfMicroVersion(1) && size <= SizeOfMicroVersion(kLastMicroVersion) &&
                 size % 2 == 1
             ? int(size - 9) / 2
             : 0;
}

struct DataModule {
  uint8_t row, column;
  uint8_t masks;  // bit n: data mask n, as Models 1 and 2 number them, inverts this module
};
// In reading order. `model` is not OVRA_QR_ANY_MODEL and has this version. Built at first use.
std::span<const DataModule> DataModulesOf(QRModel_enum model, int version);

// Where the data do not divide evenly, the last blocks are a codeword longer.
struct BlockLayout {
  int blocks, dataCodewords, checksPerBlock;
};
BlockLayout BlockLayoutOf(QRModel_enum model, int version, int level);

}  // namespace qr
