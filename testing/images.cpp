#include "testing/images.h"

#include <random>

#include "platform/services/runtime/threads.h"

TestImage::TestImage(uint32_t type, int width, int height, int border) {
  ThrowIfError(NewImage(&image_, type, width, height, border));
}

TestImage::TestImage(const TestImage& other) : TestImage(other->type) {
  ThrowIfError(DuplicateImage(other, image_));
}

TestImage::~TestImage() { (void)DisposeImage(image_); }

TestImage RandomImage(uint32_t type, int width, int height, uint32_t seed) {
  TestImage image(type, width, height);
  std::mt19937_64 random(seed);
  const auto real = [&] { return float(int(random() % 2'000'000) - 1'000'000) / 1000; };
  const auto fill = [&]<class P>(P, auto next) {
    for (int y = 0; y < height; ++y) {
      for (auto& pixel : WritablePixelsOf<P>(image).line(y)) pixel = ValueOf<P>(next());
    }
  };
  if (type == OVRA_IMAGE_FLOAT) {
    fill(PixelFloat32{}, real);
  } else if (type == OVRA_IMAGE_COMPLEX) {
    fill(PixelComplex{}, [&] { return Complex_struct{real(), real()}; });
  } else {
    ForPixelSize(type, [&](auto bits) { fill(bits, [&] { return random(); }); });
  }
  return image;
}

TestImage Drawn(std::initializer_list<std::string_view> rows, uint8_t ink) {
  return GeneratedImage<PixelU8>(int(rows.begin()->size()), int(rows.size()), [&](int x, int y) {
    const char mark = rows.begin()[y].at(x);
    return mark == '.' ? 0 : mark >= '0' && mark <= '9' ? mark - '0' : ink;
  });
}

ScopedCores::ScopedCores(uint32_t cores) { SetNumCores(cores); }
ScopedCores::~ScopedCores() { SetNumCores(0); }
