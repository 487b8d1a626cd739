// Data Matrix symbols of ECC 000-140, which no public encoder writes.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "codes/matrix/datamatrix/decode/convolutional.h"
#include "codes/matrix/datamatrix/decode/ecc000140.h"
#include "codes/matrix/datamatrix/decode/sizes.h"

// The side x side modules, 1 for dark, of `text` in the 8-bit format. The text must fit.
inline std::vector<uint8_t> OldDataMatrixModules(std::string_view text, int level, int side) {
  constexpr int kByteFormat = 5;
  const auto lowestFirst = [](std::vector<uint8_t>& bits, size_t value, int count) {
    for (int i = 0; i < count; ++i) bits.push_back(value >> i & 1);
  };
  std::vector<uint8_t> data, stream;
  const int formatAndCrc = kByteFormat << 16 | ECC000140Crc(kByteFormat, text);
  for (int i = 20; i >= 0; --i) data.push_back(formatAndCrc >> i & 1);
  lowestFirst(data, text.size(), 9);
  for (const char byte : text) lowestFirst(data, uint8_t(byte), 8);

  const auto placement = ECC000140StreamModules(side);
  data.resize(placement.size());
  if (level == 0) {
    lowestFirst(stream, kECC000Header, kECC000HeaderBits);
    stream.insert(stream.end(), data.begin(), data.end());
  }
  for (const bcrCCoderECC050140& coder : kConvolutionalCoders) {
    if (coder.level != level) continue;
    lowestFirst(stream, coder.header, kProtectedHeaderBits);
    for (uint32_t history = 0, at = 0; stream.size() < placement.size();) {
      history = coder.Advance(history, 0);
      for (int bit = 0; bit < coder.inputBits; ++bit) history |= data[at++] << bit;
      lowestFirst(stream, coder.Output(history), coder.outputBits);
    }
  }

  std::vector<uint8_t> modules(side * side);
  for (int i = 0; i < side; ++i) {
    modules[i] = modules[i * side + side - 1] = i % 2 == 0;
    modules[i * side] = modules[(side - 1) * side + i] = 1;
  }
  for (int i = 0; i < int(placement.size()); ++i)
    modules[placement[i]] = stream[i] != MasterRandomBit(i);
  return modules;
}
