// Runs of RGB32 or HSL32 pixels as the planes of a mode and back. Pixels and planes are words,
// 0xAA112233 for planes 1, 2 and 3; alpha passes through.
#pragma once

#include <algorithm>

#include "platform/services/images/colour.h"
#include "platform/services/images/pixel_types.h"

KERNEL_INLINE constexpr int PlaneShift(int plane) { return 16 - 8 * plane; }
// `plane` counts from 0.
KERNEL_INLINE constexpr uint8_t PlaneOf(uint32_t word, int plane) {
  return uint8_t(word >> PlaneShift(plane));
}

inline Plane<const uint32_t> ColourWords(const GRImage_struct* image) {
  return PixelsOf<PixelBits<uint32_t>>(image);
}
inline Plane<uint32_t> WritableColourWords(GRImage_struct* image) {
  return WritablePixelsOf<PixelBits<uint32_t>>(image);
}
inline void RequireColour32(const GRImage_struct* image) {
  ThrowUnless(IsOneOf<PixelRGB32, PixelHSL32>(image->type), kTypeNotSupported);
}
// The mode whose planes are the bytes of the image's pixels.
inline int32_t NativeMode(const GRImage_struct* image) {
  return image->type == OVRA_IMAGE_HSL32 ? kColourHSL : kColourRGB;
}

// Throws kBadColorMode unless the mode is one of the first four.
void RequireByteMode(int32_t mode);

class PlaneConverter {
 public:
  static constexpr int kRun = 1024;  // the most pixels of one call

  // Throws kTypeNotSupported, then kBadColorMode.
  PlaneConverter(const GRImage_struct* image, int32_t mode);

  // Returns `buffer`, or `pixels` if those are the planes already.
  const uint32_t* ToPlanes(const uint32_t* pixels, int count, uint32_t* buffer) const;
  // Turns planes into pixels where they lie.
  void ToPixels(uint32_t* words, int count) const;

  // Calls body(planes, x, y, count) for runs that cover the rows [begin, end).
  template <class Body>
  void ForEachRun(Plane<const uint32_t> pixels, int begin, int end, const Body& body) const {
    uint32_t buffer[kRun];
    for (int y = begin; y < end; ++y) {
      for (int x = 0, count; x < pixels.width; x += count) {
        count = std::min(kRun, pixels.width - x);
        body(ToPlanes(&pixels(x, y), count, buffer), x, y, count);
      }
    }
  }
  // Moving this many bytes takes about as long as a row.
  size_t RowCost(int width) const { return size_t(width) * (mode_ == native_ ? 8 : 32); }

 private:
  int32_t native_, mode_;
};

// MapPixels over one run.
template <class Out, class Rule, class... In>
void MapRun(Out* out, int count, Rule rule, const In*... in) {
  MapPixels(Plane<Out>{out, count, count, 1}, rule, Plane<const In>{in, count, count, 1}...);
}
