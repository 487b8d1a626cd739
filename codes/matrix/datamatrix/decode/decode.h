// From the modules of an upright Data Matrix symbol to its data.
//
// `modules` holds a byte for each module, row by row from the top, not 0 where it is dark. The
// solid finder is the left column and the bottom row. What is no symbol gives nothing.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>

#include "codes/matrix/datamatrix/decode/sizes.h"

struct DataMatrixContent {
  std::string text;  // any bytes
  bool binaryData = false;
  int ecc = 200;  // or 0, 50, 80, 100, 140
  // Below ECC 200 the first two both estimate the wrong modules, and there are no erasures.
  int correctedBits = 0, correctedCodewords = 0, erasuresCorrected = 0;
  int erasedCodewords = 0;  // also those that were rightly 0, and so needed no correction
};

// `doubtful` is empty or marks unreliable modules, whose codewords are erased if a block cannot be
// corrected otherwise. In `gs1Mode` a leading FNC1 gives "]d2" and later ones the group
// separator; otherwise FNC1 is dropped, as are ECI and structured-append headers.
std::optional<DataMatrixContent> DecodeDataMatrixECC200(const DataMatrixSymbolGeometry& size,
                                                        std::span<const uint8_t> modules,
                                                        std::span<const uint8_t> doubtful = {},
                                                        bool gs1Mode = false);

// As any level above 140: the symbol's header tells.
constexpr int kDetectECCLevel = 190;

// `side` passes IsECC000140Size. `requestedLevel` is 0, 50, 80, 100, 140 or kDetectECCLevel.
std::optional<DataMatrixContent> DecodeDataMatrixECC000140(int side,
                                                           std::span<const uint8_t> modules,
                                                           int requestedLevel = kDetectECCLevel);
