// The pixels of disparity images.
#pragma once

#include "platform/services/images/pixel_types.h"

namespace Stereo {

inline constexpr int kUnitsPerPixel = 16;

template <class Body>
void ForDisparityType(uint32_t type, Body&& body) {
  ForPixelType<PixelI16, PixelFloat32>(type, body);
}
inline void CheckDisparityType(const GRImage_struct* image) {
  ThrowUnless(IsOneOf<PixelI16, PixelFloat32>(image->type), kTypeNotSupported);
}

// The two forms in which an image holds the caller's invalid value.
template <class T>
T Truncated(double value) {
  if constexpr (std::is_integral_v<T>) return Wrapped<T>(value);
  return T(value);
}
template <class T>
T Rounded(float value) {
  return Truncated<T>(std::is_integral_v<T> ? value + std::copysign(0.5, value) : value);
}

// Tells the pixels without a disparity: those in either form, or near the value itself.
template <class T>
class Holes {
 public:
  Holes(float invalid, float tolerance)
      : invalid_(invalid),
        tolerance_(tolerance),
        rounded_(Rounded<T>(invalid)),
        truncated_(Truncated<T>(invalid)) {}

  KERNEL_INLINE bool operator()(T pixel) const {
    return (std::abs(pixel - invalid_) <= tolerance_) | (pixel == rounded_) |
           (pixel == truncated_) | ((pixel != pixel) & (invalid_ != invalid_));
  }

 private:
  float invalid_, tolerance_;
  T rounded_, truncated_;
};

}  // namespace Stereo
