// Reed-Solomon correction of errors and erasures.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "codes/matrix/support/galois_field.h"

// What a correction changed.
struct CodewordCorrections {
  int errors = 0;     // codewords that were not flagged as erased
  int errorBits = 0;  // bits set in their error values
  int erasures = 0;   // flagged codewords that had to change
};

// A code with `checkCount` check symbols. It costs nothing to make, and correcting allocates
// nothing.
class bcrCReedSolomon {
 public:
  static bcrCReedSolomon DataMatrix(int checkCount) {
    return {bcrCGaloisField::DataMatrix(), checkCount, /*firstRoot=*/1};
  }
  static bcrCReedSolomon QR(int checkCount) {
    return {bcrCGaloisField::QR(), checkCount, /*firstRoot=*/0};
  }
  static bcrCReedSolomon PDF417(int checkCount) {
    return {bcrCGaloisField::PDF417(), checkCount, /*firstRoot=*/1};
  }

  // Corrects `word` (data first, check symbols last) if 2 x errors + erasures <= checkCount.
  // `erased` is empty or holds a flag for each symbol. Gives nothing, and leaves the word alone,
  // if it cannot be corrected, has no data, is too long for the field or holds a value outside it.
  std::optional<CodewordCorrections> Decode(std::span<uint16_t> word,
                                            std::span<const uint8_t> erased = {}) const;

 private:
  bcrCReedSolomon(const bcrCGaloisField& field, int checkCount, int firstRoot)
      : field_(field), checkCount_(checkCount), firstRoot_(firstRoot) {}

  const bcrCGaloisField& field_;
  int checkCount_;
  int firstRoot_;  // the exponent of the first of the generator polynomial's consecutive roots
};
