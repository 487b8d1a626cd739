// One value for each point of a path, from samples on the perpendicular through that point.
//
// `width` samples are taken, `gap` + 1 pixels apart: the point itself and pairs on either side, so
// an even width acts as the odd one below. The value is their sum or their median. RGB counts as
// the truncated mean of its colours and HSL as its lightness. Interpolation is 0, 1 or 4. Under a
// calibration that is not linear the path lies in the corrected image, and `*converted` tells
// whether the calibration held for all samples.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "calibration/view/view.h"
#include "platform/services/images/images.h"

// The value of a point with a sample outside the image. A true value of -1 is stored as the next
// lower one.
inline constexpr uint32_t kOutsideSum = 0xFFFFFFFF;
inline constexpr float kOutsideValue = -1;

// Signed numbers in two's complement, for which the samples of a float image lose their fraction.
Status ExtractPathProfileU32(const GRImage_struct* image, std::vector<uint32_t>& profile,
                             std::span<const PointFloat> path, uint32_t interpolation,
                             uint64_t width, uint32_t gap, const ImageCalibrationView& view,
                             bool* converted, bool median);
// The same with fractions.
Status ExtractPathProfileF32(const GRImage_struct* image, std::vector<float>& profile,
                             std::span<const PointFloat> path, uint32_t interpolation,
                             uint64_t width, uint32_t gap, const ImageCalibrationView& view,
                             bool* converted, bool median);
