// Convolution kernels: the record, the catalogue, and kernels written as text.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>
#include <vector>

#include "platform/kernels/kernel.h"

// The weights lie unmirrored, with ((columns - 1) / 2, (rows - 1) / 2) on the pixel.
struct ConvolutionKernel {
  int32_t columns = 0, rows = 0;
  std::vector<float> weights;  // row after row

  // A copy of a table; an even count of columns or rows loses its last one.
  static ConvolutionKernel OfTable(Plane<const float> table);
};

enum KernelFamily { kGradientKernels = 1, kLaplacianKernels, kSmoothingKernels, kGaussianKernels };

struct PredefinedKernel {
  int32_t size;
  float divisor;                  // the sum of the weights, or 1 where that is 0
  std::array<float, 49> weights;  // the first size x size count

  ConvolutionKernel kernel() const {
    return {size, size, {weights.begin(), weights.begin() + size * size}};
  }
};

// An entry that lasts as long as the library. `family` is a KernelFamily; ovra/filters.h lists the
// entries, but counts the families from 0. Throws kUnknownKernel.
const PredefinedKernel& LookupPredefinedKernel(int family, int size, int number);

// A line is a row; a blank, tab, comma or semicolon ends a value. The decimal sign is the
// point. What is no number reads as 0, and so does the rest of a short row.
ConvolutionKernel ParseKernelText(std::string_view text);
