/*
 * Pins down the arithmetic of the interpolators with small worked values, then uses them as the
 * reference for the batch kernels. Random images and positions are sampled both ways and must
 * agree in every bit, for widths and heights that reach the special cases. The calibrated sampler
 * is tested last, with a calibration that merely shifts, for its bounds test, its validity flag
 * and its blending.
 */
#include "geometry/sampling/sampling.h"

#include <cstring>
#include <random>

#include "geometry/sampling/calibrated_sampler.h"
#include "geometry/sampling/lerp.h"
#include "testing/calibration.h"
#include "testing/checks.h"

namespace {

template <class Out = void, class T>
auto Between(T a, T b, float fraction) {
  // One row of two pixels, sampled at x = fraction, so `b` has the weight `fraction`.
  const T pixels[] = {a, b};
  return BilinearInterpolator::Sample<Out>(Plane<const T>{pixels, 2, 2, 1},
                                           PointFloat{fraction, 0});
}

TEST(Interpolators, RoundTruncateAndLimit) {
  EXPECT_EQ(RoundHalfAway(2.5f), 3);
  // In single precision this value plus 0.5 is 1, so adding a half and truncating would give the
  // wrong answer.
  EXPECT_EQ(RoundHalfAway(0.49999997f), 0);
  EXPECT_EQ(RoundHalfAway(-0.5f), -1);
  // Halves of grey values round away from zero, 10.5 to 11 and -10.5 to -11, while colours are
  // truncated to 10.
  EXPECT_EQ(Between(uint8_t{10}, uint8_t{11}, 0.5f), 11);
  EXPECT_EQ(Between(int16_t{-10}, int16_t{-11}, 0.5f), -11);
  EXPECT_EQ(Between(RGB_struct{10, 0, 0, 0}, RGB_struct{11, 0, 0, 0}, 0.5f).blue, 10);
  const uint8_t block[] = {10, 11, 20, 21};
  // The mean is 15.5, which this function truncates.
  EXPECT_EQ(BilinearSampleU8(0.5, 0.5, block, 2), 15);
  EXPECT_EQ(BilinearSampleU8(1, 1, block, 2), 21);
  // A neighbour of weight 0 must not count, even if it is NaN.
  EXPECT_EQ(Between(7.0f, NAN, 0), 7);
  EXPECT_EQ(Between<int16_t>(40000.0f, 50000.0f, 0.5f), 32767);
  // Limits apply after blending: with -100 raised to 0 first, the result would be 60.
  EXPECT_EQ(Between<uint8_t>(int16_t{-100}, int16_t{120}, 0.5f), 10);
}

TEST(Interpolators, HuesTakeTheShortWay) {
  const auto hue = [](uint8_t value) { return HSL_struct{0, 0, value, 0}; };
  // Hues wrap at 256, so 250 and 4 are 10 apart, and halfway is 255 from either side.
  EXPECT_EQ(Between(hue(250), hue(4), 0.5f).hue, 255);
  EXPECT_EQ(Between(hue(4), hue(250), 0.5f).hue, 255);
  // The short ways run in opposite directions: 127 down from 2 to 131 on the upper edge, 126 up
  // from 255 to 125 on the lower.
  const BilinearCell besideCyan{hue(2), hue(131), hue(255), hue(125), 0.9f, 0.4f};
  EXPECT_EQ(besideCyan.Blend().hue, 132);
  EXPECT_EQ(LerpHSL32Pixel(hue(250), hue(6), 0.5, 0.5).hue, 0);
  EXPECT_EQ(LerpHSL32Pixel(hue(126), hue(130), 0.5, 0.5).hue, 128);
  // The same numbers as a colour do not wrap: the mean of 250 and 6 is 128.
  EXPECT_EQ(LerpRGB32Pixel({0, 0, 250, 9}, {0, 0, 6, 9}, 0.5, 0.5).red, 128);
}

// The pixels end with their allocation, so the sanitizer sees any read beyond them.
template <class P, class Out, class Real>
void ExpectBatchesMatchTheInterpolators(int width, int height) {
  using T = ValueOf<P>;
  const std::vector<T> pixels = AllPixels<P>(RandomImage<P>(width, height));
  const Plane<const T> image{pixels.data(), width, width, height};
  std::vector<PointOf<Real>> points{{NAN, NAN}, {INFINITY, -INFINITY}, {1e30f, 1e30f}};
  // The fixed seed repeats the same positions in each run.
  std::mt19937 random(5);
  std::uniform_real_distribution<Real> across(-1, width), down(-1, height);
  while (points.size() < 600) points.push_back({across(random), down(random)});

  const SampleBounds<Real> bounds(image);
  for (const uint32_t interpolation : {kZeroOrder, kBilinear}) {
    std::vector<Out> samples(points.size());
    // 600 positions make two full batches of 256 and a partial one of 88.
    SamplePoints(
        image, interpolation, [&](int k) { return points[k]; }, 0, 600, samples.data());
    for (size_t k = 0; k < points.size(); ++k) {
      const auto at = bounds.Nearest(points[k]);
      const Out expected = interpolation == kBilinear
                               ? BilinearInterpolator::Sample<Out>(image, at)
                               : ZeroOrderInterpolator::Sample<Out>(image, at);
      // Comparing bytes lets equal NaNs pass and tells 0 from -0.
      ASSERT_EQ(std::memcmp(&samples[k], &expected, sizeof expected), 0)
          << "type " << P::kType << " at " << at.x << ", " << at.y;
    }
  }
}

TEST(SamplePoints, AgreesWithTheInterpolatorsAndStaysInside) {
  // One column takes the scalar path, 2 by 1 has a single pair and no row below, and 13 by 9 has
  // ordinary cells too.
  for (const Point_struct size : {Point_struct{1, 1}, {1, 5}, {2, 1}, {13, 9}}) {
    ForEachType<PixelU8, PixelI16, PixelU16, PixelFloat32, PixelRGB32, PixelHSL32, PixelRGBU64>(
        [&]<class P>(P) {
          ExpectBatchesMatchTheInterpolators<P, ValueOf<P>, float>(size.x, size.y);
          ExpectBatchesMatchTheInterpolators<P, ValueOf<P>, double>(size.x, size.y);
        });
    ExpectBatchesMatchTheInterpolators<PixelFloat32, uint8_t, double>(size.x, size.y);
    ExpectBatchesMatchTheInterpolators<PixelI16, float, double>(size.x, size.y);
  }
}

TEST(CalibratedSampler, TestsBoundsOnRequestAndOnlyClearsTheFlag) {
  const auto image = ImageOf<PixelU8>({{10, 20, 30}});
  ShiftedCalibration calibration({5, 0});
  calibration.validBelowX = 7;
  const ImageCalibrationView view(calibration);
  bool valid = true;
  const CalibratedSampler tested(PixelsOf<PixelU8>(image), kBilinear, view, &valid, true);
  const CalibratedSampler untested(PixelsOf<PixelU8>(image), kZeroOrder, view, &valid, false);
  EXPECT_EQ(tested.Sample({5.5f, 0}), 15);
  EXPECT_EQ(tested.Sample({4.999f, 0}), 0);
  EXPECT_EQ(untested.Sample({4, 0}), 10);
  EXPECT_FALSE(tested.IsPointInImage({7.5f, 0}));
  // Asking whether a point is in the image leaves the flag alone; sampling the same point clears
  // it.
  EXPECT_TRUE(valid);
  EXPECT_EQ(tested.Sample({7.5f, 0}), 30);
  EXPECT_EQ(tested.Sample({8, 0}), 0);
  EXPECT_EQ(tested.Sample({5, 0}), 10);
  // The valid sample just before has not set the flag again.
  EXPECT_FALSE(valid);

  // Many at once are the same.
  const auto pointAt = [](int k) { return PointFloat{4 + 0.0234375f * float(k), 0}; };
  for (const auto* sampler : {&tested, &untested}) {
    uint8_t samples[150];
    valid = true;
    // The step is 3/128, so k = 128 lies exactly at x = 7, where validity ends. This range stops
    // short of it and the next one crosses it.
    sampler->Sample(pointAt, 3, 100, samples);
    EXPECT_TRUE(valid);
    sampler->Sample(pointAt, 100, 150, samples);
    EXPECT_FALSE(valid);
    for (int k = 3; k < 150; ++k) ASSERT_EQ(samples[k], sampler->Sample(pointAt(k))) << k;
  }
}

TEST(CalibratedSampler, BlendsColoursBetweenConvertedCorners) {
  // The whole positions -10 and -9 convert to 0.5 and 1.5, where the image gives 100 each.
  // Blending those gives 100 at -9.5, although that point converts to 1.
  const auto image = ImageOf<PixelRGB32>({{{0, 0, 0, 0}, {200, 0, 0, 0}, {0, 0, 0, 0}}});
  const ShiftedCalibration calibration({-10.5, 0});
  const CalibratedSampler sampler(PixelsOf<PixelRGB32>(image), kBilinear,
                                  ImageCalibrationView(calibration), nullptr, true);
  EXPECT_EQ(sampler.Sample({-9.5f, 0}).blue, 100);  // the point itself lies on the 200
}

}  // namespace
