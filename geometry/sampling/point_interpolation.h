// Profiles with values inserted between their samples.
#pragma once

#include <span>
#include <vector>

#include "frame/objects/typed_array.h"
#include "platform/services/images/images.h"

enum class ProfileInterpolation : uint32_t {
  kLinear = 0,       // needs 2 samples
  kQuadratic = 1,    // needs 3
  kCubicSpline = 2,  // needs 5
};

// The pixels of a grey image at these points. Throws kOutsideImage unless all lie inside it.
std::vector<float> PixelsAt(const GRImage_struct* image, std::span<const Point_struct> points);

// Of the natural cubic spline through 2 or more samples that lie 1 apart.
std::vector<float> SplineSecondDerivatives(std::span<const float> samples);

// The samples with `inserted` values between each two: (n - 1) * (inserted + 1) + 1 in all.
// An unknown method is kBadEdgeInterpolation.
Status InterpolateSamples1D(std::span<const float> samples, TypedArray1D<float>& values,
                            uint32_t inserted, ProfileInterpolation method);

// The same for the pixels of a grey image at `points`, which must all lie inside it.
Status InterpolatePointsImpl(const GRImage_struct* image, std::span<const Point_struct> points,
                             uint32_t inserted, ProfileInterpolation method,
                             TypedArray1D<float>& values);
