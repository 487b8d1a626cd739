// The grey levels along a line.
#pragma once

#include <tuple>

#include "frame/objects/typed_array.h"
#include "platform/services/images/images.h"
#include "platform/services/regions/raster.h"

struct ProfileReport {
  TypedArray1D<float> values;  // in the order of the walk
  RectBounds bounds{};         // of the pixels walked
  float minimum = 0, maximum = 0, mean = 0, stdDev = 0;
  uint32_t count = 0;

  auto Arrays() { return std::tie(values); }
};

// The line is clipped to the image; if nothing is left, the report is emptied and the status is
// kOutsideImage. An RGB pixel counts as the mean of its colours, an HSL pixel as its lightness.
// Complex images are not supported.
Status LineProfileImpl(const GRImage_struct* image, RasterLine line, ProfileReport& report);

// Fills the report for any path within the image. Without points the mean and the deviation are
// NaN, and the extremes and the bounds are reversed. Throws.
void ProfileAlong(const GRImage_struct* image, std::span<const Point_struct> path,
                  ProfileReport& report);
