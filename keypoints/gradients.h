// Gradients from 3 x 3 pixels, in 32 bits. Beyond the plane, its edge pixels are repeated.
#pragma once

#include <algorithm>
#include <cstdint>

#include "platform/kernels/kernel.h"

namespace Detection {

// The weight of the middle one of the three differences.
inline constexpr int kPrewitt = 1, kSobel = 2;

struct Gradient {
  int32_t x, y;
};

template <int kMiddle, class T>
class GradientRow {
 public:
  KERNEL_INLINE GradientRow(Plane<const T> pixels, int y)
      : above_(pixels.row(std::max(y - 1, 0))),
        middle_(pixels.row(y)),
        below_(pixels.row(std::min(y + 1, pixels.height - 1))),
        last_(pixels.width - 1) {}

  KERNEL_INLINE Gradient At(int x) const {
    return Between(std::max(x - 1, 0), x, std::min(x + 1, last_));
  }

  // Calls store(x, gradient) for the whole row, as vector code inside a kernel.
  KERNEL_INLINE void ForEach(const auto& store) const {
    store(0, At(0));
    LANES for (int x = 1; x < last_; ++x) store(x, Between(x - 1, x, x + 1));
    store(last_, At(last_));
  }

 private:
  KERNEL_INLINE Gradient Between(int left, int x, int right) const {
    const int falling = below_[right] - above_[left], rising = above_[right] - below_[left];
    return {falling + rising + kMiddle * (middle_[right] - middle_[left]),
            falling - rising + kMiddle * (below_[x] - above_[x])};
  }

  const T *above_, *middle_, *below_;
  int last_;
};

}  // namespace Detection
