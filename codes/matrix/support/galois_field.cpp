/*
 * Builds the logarithm and power tables of three finite fields at compile time, and hands out each
 * field as one shared constant.
 */
#include "codes/matrix/support/galois_field.h"

constexpr bcrCGaloisField::bcrCGaloisField(int size, int polynomial, int generator)
    : size_(size), binary_(polynomial != 0) {
  const int order = size - 1;
  // For size 256 this is 510, just past the two rounds of powers, so any product with 0 reads a
  // zero.
  log_[0] = uint16_t(2 * order);
  for (int exponent = 0, element = 1; exponent < order; ++exponent) {
    log_[element] = uint16_t(exponent);
    power_[exponent] = power_[exponent + order] = uint16_t(element);
    element *= generator;
    // With 0x12D, 128 doubles to 256, which becomes 256 ^ 301 = 45.
    if (element >= size) element = binary_ ? element ^ polynomial : element % size;
  }
}

const bcrCGaloisField& bcrCGaloisField::DataMatrix() {
  static constexpr bcrCGaloisField kField(256, 0x12D, 2);
  return kField;
}

const bcrCGaloisField& bcrCGaloisField::QR() {
  static constexpr bcrCGaloisField kField(256, 0x11D, 2);
  return kField;
}

const bcrCGaloisField& bcrCGaloisField::PDF417() {
  static constexpr bcrCGaloisField kField(929, 0, 3);
  return kField;
}
