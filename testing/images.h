// Images for tests and benchmarks.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/services/images/pixel_types.h"

// Owns a live image. It converts to what the C functions take; ref() is what the host passes.
class TestImage {
 public:
  explicit TestImage(uint32_t type = OVRA_IMAGE_U8, int width = 0, int height = 0, int border = 0);
  TestImage(const TestImage& other);
  TestImage(TestImage&& other) noexcept : image_(std::exchange(other.image_, nullptr)) {}
  TestImage& operator=(TestImage other) noexcept { return std::swap(image_, other.image_), *this; }
  ~TestImage();

  GRImage_struct* get() const { return image_; }
  GRImage_struct* operator->() const { return image_; }
  operator GRImage_struct*() const { return image_; }
  GW_GRImage_struct* ref() const { return &(reference_ = {image_}); }

  template <class P>
  ValueOf<P>& at(int x, int y) const {
    return WritablePixelsOf<P>(image_)(x, y);
  }

 private:
  GRImage_struct* image_ = nullptr;
  mutable GW_GRImage_struct reference_{};
};

// Integer channels over their whole range, floats in [-1000, 1000).
TestImage RandomImage(uint32_t type, int width, int height, uint32_t seed = 1);
template <class P>
TestImage RandomImage(int width, int height, uint32_t seed = 1) {
  return RandomImage(P::kType, width, height, seed);
}

// Pixel (x, y) is rule(x, y).
template <class P, class Rule>
TestImage GeneratedImage(int width, int height, Rule rule) {
  TestImage image(P::kType, width, height);
  const auto pixels = WritablePixelsOf<P>(image);
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) pixels(x, y) = ValueOf<P>(rule(x, y));
  }
  return image;
}

// ImageOf<PixelU8>({{1, 2}, {3, 4}})
template <class P>
TestImage ImageOf(std::initializer_list<std::initializer_list<ValueOf<P>>> rows) {
  return GeneratedImage<P>(int(rows.begin()->size()), int(rows.size()),
                           [&](int x, int y) { return rows.begin()[y].begin()[x]; });
}

// A U8 image: '.' is 0, a digit its value, anything else `ink`.
TestImage Drawn(std::initializer_list<std::string_view> rows, uint8_t ink = 1);

// The default is the most that labels and reports of particles ask for.
inline TestImage WithBorder(TestImage image, int border = 2) {
  ThrowIfError(ResizeBorder(image, border));
  return image;
}

// All pixels, row after row.
template <class P>
std::vector<ValueOf<P>> AllPixels(const GRImage_struct* image) {
  std::vector<ValueOf<P>> all;
  for (int y = 0; y < image->height; ++y) {
    for (const auto& pixel : PixelsOf<P>(image).line(y)) all.push_back(pixel);
  }
  return all;
}

template <class... Pixels, class Body>
void ForEachType(Body body) {
  (body(Pixels{}), ...);
}
template <class Body>
void ForEachGreyType(Body body) {
  ForEachType<PixelU8, PixelI16, PixelU16, PixelFloat32>(body);
}

// Sets the number of cores for a scope, after which all are used; 0 is all.
class ScopedCores {
 public:
  explicit ScopedCores(uint32_t cores);
  ~ScopedCores();
};
