/*
 * Reads the grey levels along a path of points, then derives their extremes, mean, deviation and
 * bounds. The line version clips the line first and walks the points that remain, so the reads,
 * which check no bounds, stay inside the image.
 */
#include "operators/statistics/line_profile.h"

#include <cfloat>

#include "operators/statistics/moments.h"
#include "platform/services/images/colour.h"
#include "platform/services/images/pixel_types.h"

namespace {

RectBounds BoundsOfPath(std::span<const Point_struct> path) {
  Point_struct low{INT32_MAX, INT32_MAX}, high{INT32_MIN, INT32_MIN};
  for (const auto [x, y] : path) {
    low = {std::min(low.x, x), std::min(low.y, y)};
    high = {std::max(high.x, x), std::max(high.y, y)};
  }
  // Right and bottom lie one past the last pixel: the single point (3, 5) gives 3, 5, 4, 6.
  return {low.x, low.y, high.x + 1, high.y + 1};
}

}  // namespace

void ProfileAlong(const GRImage_struct* image, std::span<const Point_struct> path,
                  ProfileReport& report) {
  report.values.Resize(path.size());
  report.count = uint32_t(path.size());
  const std::span<float> values(report.values);
  const auto read = [&]<class P>(P) {
    const auto pixels = PixelsOf<P>(image);
    for (size_t i = 0; i < path.size(); ++i) values[i] = LevelOf(pixels(path[i].x, path[i].y));
  };
  if (!path.empty()) ForGreyOrColourType(image->type, read);

  // Finite starting values replace the infinities of Moments, so an empty path reports FLT_MAX and
  // -FLT_MAX.
  Moments moments{.minimum = FLT_MAX, .maximum = -FLT_MAX};
  for (const float value : values) moments.Add(value);
  report.bounds = BoundsOfPath(path);
  report.minimum = moments.minimum;
  report.maximum = moments.maximum;
  report.mean = float(moments.Mean());
  report.stdDev = float(moments.Deviation());
}

Status LineProfileImpl(const GRImage_struct* image, RasterLine line, ProfileReport& report) {
  return StatusOf([&] {
    if (!ClipLine(image, line)) {
      report = {};
      throw kOutsideImage;
    }
    ProfileAlong(image, BuildBresenham(line), report);
    // A NaN pixel makes both mean and deviation NaN; the deviation alone is replaced here.
    if (std::isnan(report.stdDev)) report.stdDev = 0;
  });
}
