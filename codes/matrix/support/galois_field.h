// The three finite fields of the two-dimensional codes.
#pragma once

#include <array>
#include <cstdint>

// GF(2^8) or GF(p), by tables that the compiler builds. Elements are 0 to size() - 1.
class bcrCGaloisField {
 public:
  static constexpr int kLargestSize = 929;

  static const bcrCGaloisField& DataMatrix();  // GF(2^8) modulo 0x12D, generator 2
  static const bcrCGaloisField& QR();          // GF(2^8) modulo 0x11D, generator 2
  static const bcrCGaloisField& PDF417();      // GF(929), generator 3

  int size() const { return size_; }

  int Add(int a, int b) const { return binary_ ? a ^ b : a + b - (a + b >= size_ ? size_ : 0); }
  int Subtract(int a, int b) const { return binary_ ? a ^ b : a - b + (a < b ? size_ : 0); }
  int Multiply(int a, int b) const { return power_[log_[a] + log_[b]]; }
  // `b` is not 0.
  int Divide(int a, int b) const { return power_[log_[a] + size_ - 1 - log_[b]]; }
  // The sum of `count` times `a`, for a count below size().
  int Times(int count, int a) const { return Multiply(binary_ ? count & 1 : count, a); }
  // The generator to a power of 0 to size() - 1.
  int Power(int exponent) const { return power_[exponent]; }

 private:
  // `polynomial` is 0 for a prime field.
  constexpr bcrCGaloisField(int size, int polynomial, int generator);

  int size_;
  bool binary_;
  // The powers run twice round and are followed by zeros, into which the logarithm of 0 points:
  // a product needs neither a remainder nor a branch.
  std::array<uint16_t, kLargestSize> log_{};
  std::array<uint16_t, 4 * kLargestSize> power_{};
};
