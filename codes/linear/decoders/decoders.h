// From whole units to text.
#pragma once

#include <string>

#include "codes/linear/decoders/units.h"

namespace barcode {

inline constexpr double kFullConfidence = 1000;

struct Reading {
  std::string text, checkText;
  char firstCharacter = 0, secondCharacter = 0;
  double confidence = 0;
};

struct Decoding : Reading {
  int mismatches = 0;  // about the units by which the elements differ from the characters read
};

// Each takes the units of its own conversion and a new `decoding`, and leaves the confidence to the
// caller. Code 39, EAN and UPC turn units that run backwards. Failures are common and are returned.
Status DecodeCodabar(UnitWidths& units, bool validate, Decoding& decoding);
Status DecodeCode39(UnitWidths& units, bool validate, Decoding& decoding);
Status DecodeInterleaved2of5(UnitWidths& units, bool validate, Decoding& decoding);
Status DecodeMsi(UnitWidths& units, bool, Decoding& decoding);
Status DecodeCode93(UnitWidths& units, bool, Decoding& decoding);
Status DecodeCode128(UnitWidths& units, bool, Decoding& decoding);
Status DecodeEan13(UnitWidths& units, bool, Decoding& decoding);
Status DecodeEan8OrUpcA(UnitWidths& units, bool, Decoding& decoding);
Status DecodePharmacode(UnitWidths& units, bool, Decoding& decoding);
Status DecodeDataBarLimited(UnitWidths& units, bool, Decoding& decoding);

// From the first seven elements.
bool IsCode128ScanReversed(std::span<const int> modules);

inline constexpr size_t kEanSideGuard = 3, kEanCentreGuard = 5;  // elements
inline size_t EanDigitsInHalf(size_t elements) {
  return (elements - 2 * kEanSideGuard - kEanCentreGuard) / 8;
}

}  // namespace barcode
