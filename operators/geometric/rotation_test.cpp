/*
 * Compares rotations with a plain reference that computes each pixel on its own in ordinary
 * integers and doubles. PlainRotation repeats the fixed-point positions, and the two PlainBlend
 * functions repeat the rounding of the blends, so integer images have to match exactly. Exact
 * quarter turns, sizes, refusals and turning in place have tests of their own. A change to the
 * rounding in the operator needs the same change in the reference.
 */
#include "operators/geometric/rotation.h"

#include <array>
#include <bit>
#include <cmath>

#include "testing/checks.h"

namespace {

// Has a fraction and exceeds a byte, so it shows how fills are converted: 8-bit pixels get 300 -
// 256 = 44, 16-bit ones 300 and floats 300.7.
constexpr float kGreyFill = 300.7f;
// Four different bytes, so channels in the wrong order would show.
constexpr uint32_t kColourFill = 0x80402010;

TestImage Rotated(const TestImage& source, float degrees, uint32_t method, bool keepSize) {
  TestImage result(source->type);
  EXPECT_EQ(RotateImpl(source, result, degrees, kGreyFill, kColourFill, method, keepSize),
            kSuccess);
  return result;
}

// Takes the pixels as upper left, upper right, lower left, lower right, with fractions in units of
// 1 / `one`. The sum is kept times `one` squared until the end, so it is rounded once.
int64_t PlainBlend(std::array<int, 4> p, int64_t fx, int64_t fy, int64_t one, bool hue = false) {
  // Hues take the short way round 255: from 250 to 5 the difference of -245 becomes 10.
  const auto step = [&](int d) { return hue && std::abs(d) > 127 ? d - (d > 0 ? 255 : -255) : d; };
  const int64_t value = (p[0] * one + step(p[1] - p[0]) * fx) * one + step(p[2] - p[0]) * fy * one +
                        (step(p[3] - p[1]) + step(p[0] - p[2])) * fx * fy;
  // Division truncates toward zero, and one is added for a remainder above half: 2.5 gives 2, 2.6
  // gives 3, and -2.7 gives -2, since a negative remainder never adds.
  return value / (one * one) + (value % (one * one) > one * one / 2);
}

template <class T>
T PlainBlend(T a, T b, T c, T d, int fx, int fy) {
  if constexpr (std::is_integral_v<T>) {
    // Two-byte pixels drop the low 4 bits of each fraction, so 1023 of 1024 becomes 63 of 64.
    const int lost = sizeof(T) == 1 ? 0 : 4;
    return T(PlainBlend({a, b, c, d}, fx >> lost, fy >> lost, 1024 >> lost));
  } else if constexpr (std::is_same_v<T, float>) {
    return T(std::lerp(std::lerp(double{a}, double{b}, fx / 1024.),
                       std::lerp(double{c}, double{d}, fx / 1024.), fy / 1024.));
  } else {
    using Bytes = std::array<uint8_t, 4>;
    // Starts at zero and the loop sets three bytes, so the fourth, alpha, stays 0.
    Bytes result{};
    for (int i = 0; i < 3; ++i) {
      const auto byte = [&](T pixel) { return std::bit_cast<Bytes>(pixel)[i]; };
      const bool hue = std::is_same_v<T, HSL_struct> && i == 2;
      // A hue may come out negative and wraps in the byte: halfway from 2 to 250 is -1.5,
      // truncated to -1 and stored as 255.
      result[i] = uint8_t(PlainBlend({byte(a), byte(b), byte(c), byte(d)}, fx, fy, 1024, hue));
    }
    return std::bit_cast<T>(result);
  }
}

template <class P>
TestImage PlainRotation(const TestImage& source, float degrees, bool blend, int width, int height) {
  using T = ValueOf<P>;
  T fill;
  if constexpr (std::is_class_v<T>) {
    fill = std::bit_cast<T>(kColourFill);
  } else {
    // Integers go through int and then wrap to the pixel's width; converting 300.7 straight to a
    // byte would be undefined.
    fill = std::is_integral_v<T> ? T(int(kGreyFill)) : Saturate<T>(kGreyFill);
  }
  // Rounds positive values with halves down and truncates negative ones: 149.69 gives 150 and
  // -149.69 gives -149.
  const auto fixed = [](double v) { return v > 0 ? int(std::ceil(v * 512 - 0.5)) : int(v * 512); };
  const int c = fixed(std::cos(degrees / 57.29577951)), s = fixed(std::sin(degrees / 57.29577951));
  const auto in = PixelsOf<P>(source);
  const int ox = (in.width - 1) / 2 - (width - 1) / 2, oy = (in.height - 1) / 2 - (height - 1) / 2;
  const auto at = [&](int x, int y) {
    return in(std::clamp(x, 0, in.width - 1), std::clamp(y, 0, in.height - 1));
  };
  // A blend needs the cell's upper left pixel, so it rounds down. The nearest pixel is rounded
  // with halves toward zero: 512 and -512 give 0, 513 gives 1.
  const auto whole = [&](int v) { return blend ? v >> 10 : (v + (v < 0 ? -511 : 511)) / 1024; };
  return GeneratedImage<P>(width, height, [&](int x, int y) {
    const int dx = 2 * x - (width - 1), dy = 2 * y - (height - 1);
    const int u = 512 * (width - 1) + dx * c - dy * s, v = 512 * (height - 1) + dx * s + dy * c;
    const int column = whole(u) + ox, row = whole(v) + oy;
    // `blend` counts as 1 here. Position -1 is allowed when blending because its cell still
    // touches column or row 0; the clamp in `at` supplies the missing side.
    if (column < -blend || row < -blend || column >= in.width || row >= in.height) return fill;
    if (!blend) return at(column, row);
    return PlainBlend(at(column, row), at(column + 1, row), at(column, row + 1),
                      at(column + 1, row + 1), u & 1023, v & 1023);
  });
}

TEST(Rotation, AgreesWithThePlainRule) {
  ForEachType<PixelU8, PixelI16, PixelU16, PixelFloat32, PixelRGB32, PixelHSL32>([]<class P>(P) {
    // The reference adds floats in another order.
    const double tolerance = P::kType == OVRA_IMAGE_FLOAT ? 1e-4 : 0;
    for (const auto [width, height] : {Point_struct{1, 1}, {1, 9}, {7, 2}, {141, 70}}) {
      const TestImage source = RandomImage<P>(width, height);
      // With the size kept, 90, -180 and 450 are not among the exact turns, so they test the
      // mapping where sine or cosine is 0.
      for (const auto& [degrees, keepSize] : {std::pair{30.f, true},
                                              {90, true},
                                              {-180, true},
                                              {450, true},
                                              {0.3f, false},
                                              {221, false}}) {
        for (const uint32_t method : {0, 1}) {
          // The reference takes its size from this result, so a wrong size would go unnoticed
          // here; EnlargesToTheTurnedCorners checks sizes.
          const TestImage result = Rotated(source, degrees, method, keepSize);
          EXPECT_TRUE(NearPixels(
              result, PlainRotation<P>(source, degrees, method, result->width, result->height),
              tolerance))
              << "type " << P::kType << ", width " << width << ", " << degrees << ", " << method;
        }
      }
    }
  });
}

TEST(Rotation, QuarterTurnsAreExactAndCounterClockwise) {
  const TestImage source = Drawn({"123", "456"});
  EXPECT_TRUE(SamePixels(Rotated(source, 360, 1, true), source));
  EXPECT_TRUE(SamePixels(Rotated(source, 180, 1, true), Drawn({"654", "321"})));
  EXPECT_TRUE(SamePixels(Rotated(source, 450, 1, false), Drawn({"36", "25", "14"})));
  EXPECT_TRUE(SamePixels(Rotated(source, -90, 1, false), Drawn({"41", "52", "63"})));
  // Takes the fixed-point path because the size is kept. Pixel (0, 0) has doubled distances -1 and
  // -1, which lead to 512 + 512 = 1024 and 512 - 512 = 0: column 1, row 0, the digit 2, without
  // fractions.
  EXPECT_TRUE(SamePixels(Rotated(Drawn({"12", "34"}), 90, 1, true), Drawn({"24", "13"})));
}

TEST(Rotation, EnlargesToTheTurnedCorners) {
  // The first corner is truncated, not rounded outward. At 45 degrees it is the topmost and costs
  // a row; at -45 it is the leftmost and costs a column.
  for (const auto& [degrees, width, height] : {std::tuple{45.f, 142, 141}, {-45, 141, 142}}) {
    const TestImage result = Rotated(TestImage(OVRA_IMAGE_U8, 100, 100), degrees, 0, false);
    EXPECT_EQ(std::pair(result->width, result->height), std::pair(width, height));
  }
  // A source without columns still has a height to turn, so the result has pixels, and they are
  // fill: 300 wrapped to 44.
  const TestImage ofNothing = Rotated(TestImage(OVRA_IMAGE_U8, 0, 9), 45, 1, false);
  EXPECT_EQ(ofNothing.at<PixelU8>(3, 3), 44);
}

TEST(Rotation, RefusalsChangeNothing) {
  const TestImage image = Drawn({"12"});
  // The types differ here as well, but an unsupported source is reported before that comparison.
  EXPECT_EQ(RotateImpl(TestImage(OVRA_IMAGE_RGBU64), image, 5, 0, 0, 1, 1), kTypeNotSupported);
  EXPECT_EQ(RotateImpl(TestImage(OVRA_IMAGE_I16), image, 5, 0, 0, 1, 1), kTypesDiffer);
  EXPECT_EQ(RotateImpl(image, image, NAN, 0, 0, 1, 0), kBadAngleRange);
  EXPECT_TRUE(SamePixels(image, Drawn({"12"})));
}

TEST(RotationThreads, InPlaceOnAllCoresAgreesWithThePlainRule) {
  // `source` is copied before the turn overwrites `image`.
  const TestImage image = RandomImage<PixelU8>(300, 260), source = image;
  ASSERT_EQ(RotateImpl(image, image, 17, kGreyFill, 0, 1, false), kSuccess);
  EXPECT_TRUE(
      SamePixels(image, PlainRotation<PixelU8>(source, 17, true, image->width, image->height)));
}

}  // namespace
