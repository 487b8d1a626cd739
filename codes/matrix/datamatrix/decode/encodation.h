// The six encodations of ECC 200: ASCII, C40, Text, X12, EDIFACT and Base 256.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>

// Gives nothing if a field reaches beyond the data or a pair holds no three values.
std::optional<std::string> DecodeDataMatrixText(std::span<const uint8_t> dataCodewords,
                                                bool gs1Mode);
