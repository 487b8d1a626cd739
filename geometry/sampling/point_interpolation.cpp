/*
 * Inserts values between evenly spaced samples, along straight lines, parabolas or a natural cubic
 * spline. InterpolatePointsImpl reads the samples from an image and hands them to
 * InterpolateSamples1D, which picks a formula for FillIntervals to evaluate. Failures are thrown
 * inside and leave as a status.
 */
#include "geometry/sampling/point_interpolation.h"

#include "platform/services/images/pixel_types.h"
#include "platform/services/regions/rectangles.h"

namespace {

using enum ProfileInterpolation;

// Both public functions test this first. Later code relies on it for at least one interval and,
// with parabolas, for three readable samples.
size_t LeastSamples(ProfileInterpolation method) {
  switch (method) {
    case kLinear:
      return 2;
    case kQuadratic:
      return 3;
    case kCubicSpline:
      return 5;
  }
  return 0;  // of a code that is refused later
}

// valueAt(i, x) is the value at the fraction x of the way from sample i to the next.
void FillIntervals(std::span<const float> samples, TypedArray1D<float>& values, uint32_t inserted,
                   auto valueAt) {
  const size_t perInterval = size_t{inserted} + 1, intervals = samples.size() - 1;
  // Dividing keeps the test itself from overflowing, and `intervals` is at least 1 here. Five
  // samples with 3 inserted give 4 * 4 + 1 = 17 values.
  ThrowUnless(perInterval < INT32_MAX / intervals, kCountTooLarge);
  values.Resize(intervals * perInterval + 1);
  const double step = 1.0 / double(perInterval);
  float* next = values.data();
  for (size_t i = 0; i < intervals; ++i) {
    // At j = 0 the fraction is 0, which gives the sample itself. The last sample starts no
    // interval and is added after the loops.
    for (size_t j = 0; j < perInterval; ++j) *next++ = float(valueAt(i, double(j) * step));
  }
  *next = samples.back();
}

// Through three samples at 0, 1 and 2.
double Parabola(const float* v, double x) {
  // The second difference. For 0, 1, 4 it is 2, and x = 1.5 gives 1.5 + 0.75 = 2.25.
  const float curvature = v[2] - (v[1] + v[1]) + v[0];
  return v[0] + (double(v[1]) - v[0]) * x + x * (x - 1) * 0.5 * curvature;
}

}  // namespace

std::vector<float> PixelsAt(const GRImage_struct* image, std::span<const Point_struct> points) {
  std::vector<float> samples(points.size());
  ForGreyType(image->type, [&]<class P>(P) {
    const auto pixels = PixelsOf<P>(image);
    std::ranges::transform(points, samples.begin(), [&](Point_struct point) {
      ThrowUnless(IsInside(image, point), kOutsideImage);
      return float(pixels(point.x, point.y));
    });
  });
  return samples;
}

std::vector<float> SplineSecondDerivatives(std::span<const float> samples) {
  const size_t last = samples.size() - 1;
  std::vector<float> second(samples.size()), right(samples.size());
  // Solves m[i-1] / 2 + 2 m[i] + m[i+1] / 2 = 3 * curvature with both ends 0. Going forward,
  // `second` holds the factor of the next unknown; the loop back replaces it by the result.
  // Samples 0, 1, 0 give -3 in the middle.
  for (size_t i = 1; i < last; ++i) {
    const double pivot = 0.5 * second[i - 1] + 2;
    const double curvature = samples[i + 1] - 2.0 * samples[i] + samples[i - 1];
    second[i] = float(-0.5 / pivot);
    right[i] = float((3 * curvature - 0.5 * right[i - 1]) / pivot);
  }
  for (size_t i = last - 1; i > 0; --i) second[i] = second[i] * second[i + 1] + right[i];
  return second;
}

Status InterpolateSamples1D(std::span<const float> samples, TypedArray1D<float>& values,
                            uint32_t inserted, ProfileInterpolation method) {
  if (samples.size() < LeastSamples(method)) return kTooFewPoints;
  const float* v = samples.data();
  return StatusOf([&] {
    switch (method) {
      case kLinear:
        return FillIntervals(samples, values, inserted, [&](size_t i, double x) {
          return v[i] + (double(v[i + 1]) - v[i]) * x;
        });
      case kQuadratic:
        return FillIntervals(samples, values, inserted, [&](size_t i, double x) {
          // The first interval has no sample before it and uses samples 0 to 2. Later ones start
          // one sample earlier, hence 1 + x.
          return i == 0 ? Parabola(v, x) : Parabola(v + i - 1, 1 + x);
        });
      case kCubicSpline:
        const std::vector<float> second = SplineSecondDerivatives(samples);
        return FillIntervals(samples, values, inserted, [&](size_t i, double b) {
          const double a = 1 - b;
          // Both cubic terms vanish at b = 0, so the curve passes through the samples.
          const double bend = (a * a * a - a) * second[i] + (b * b * b - b) * second[i + 1];
          return bend / 6 + a * v[i] + b * v[i + 1];
        });
    }
    throw kBadEdgeInterpolation;
  });
}

Status InterpolatePointsImpl(const GRImage_struct* image, std::span<const Point_struct> points,
                             uint32_t inserted, ProfileInterpolation method,
                             TypedArray1D<float>& values) {
  // Tested before any pixel is read, so too few points are reported as such even if they lie
  // outside.
  if (points.size() < LeastSamples(method)) return kTooFewPoints;
  return StatusOf(
      [&] { return InterpolateSamples1D(PixelsAt(image, points), values, inserted, method); });
}
