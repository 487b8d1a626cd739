// A polynomial in x and y, fitted to the pixels of a U8, I16 or U16 image by least squares.
// Failures are thrown.
#pragma once

#include <array>
#include <vector>

#include "ovra/flat_field.h"

class PolynomialFit {
 public:
  static constexpr int kMaxOrder = 9;

  // `samples` is null for all pixels, or a U8 image of the source's size that is not 0 on them.
  // ovra/flat_field.h tells how the parameters and the image's edge are treated.
  PolynomialFit(const GRImage_struct* source, const GRImage_struct* samples,
                const FlatFieldModelParameters_struct& parameters);

  // Rounded and limited, into a part of an integer image of the source's size.
  void Draw(GRImage_struct* image, const RectBounds& bounds) const;

  // Of 1, u, v, u^2, u v, v^2 and so on, with u and v in 1000 pixels from the centre.
  std::vector<double> Coefficients() const;

 private:
  int width_, height_, order_;
  // [power of y][power of x], for coordinates between -1 and 1.
  std::array<std::array<double, kMaxOrder + 1>, kMaxOrder + 1> powers_{};
};
