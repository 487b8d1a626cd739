#include "geometricmatching/curves/edge_points.h"

#include <algorithm>

#include "platform/services/regions/angles.h"

namespace GeometricMatching {
namespace {

// Rounded to a grey level. Neighbours without weight are not read. Around a plane that is part of a
// larger one, positions may be negative.
int SampleBilinear(GreyPlane pixels, PointDouble at) {
  const auto floor = [](double value) { return int(value) - (value < int(value)); };
  const int x = floor(at.x), y = floor(at.y);
  const double fx = at.x - x, fy = at.y - y;
  const uint8_t* p = &pixels(x, y);
  const ptrdiff_t right = fx > 0, down = fy > 0 ? pixels.step : 0;
  return int(p[0] * (1 - fx) * (1 - fy) + p[right] * fx * (1 - fy) + p[down] * (1 - fx) * fy +
             p[down + right] * fx * fy + 0.5);
}

// Ten times the fall of the line that best fits the five values around `centre`.
double Fall(const auto* centre, ptrdiff_t step) {
  return 2 * (centre[-2 * step] - centre[2 * step]) + centre[-step] - centre[step];
}

bool LiesOn(GreyPlane pixels, PointDouble p) {
  return p.x >= 0 && p.x <= pixels.width - 1 && p.y >= 0 && p.y <= pixels.height - 1;
}

}  // namespace

EdgeStrengths ComputeEdgeStrength(GreyPlane pixels, std::span<const PointDouble> points) {
  int32_t least = INT32_MAX, most = 0;
  double sum = 0;
  for (const auto [x, y] : points) {
    const int32_t squared = CentralDifferenceMagnitude(pixels, {int(x), int(y)});
    least = std::min(least, squared);
    most = std::max(most, squared);
    sum += std::sqrt(squared);
  }
  return {std::sqrt(least), std::sqrt(most), sum / points.size()};
}

PointDouble LocateEdgeAlongGradient(GreyPlane pixels, Point_struct at, bool checkBorder) {
  const PointDouble centre = PixelCentre(at);
  const bool inner = at.x > 1 && at.x < pixels.width - 2 && at.y > 1 && at.y < pixels.height - 2;
  if (checkBorder && !inner) return centre;
  const uint8_t* pixel = &pixels(at.x, at.y);
  const PointDouble fall = {Fall(pixel, 1), Fall(pixel, pixels.step)};
  if (fall.x == 0 && fall.y == 0) return centre;

  const PointDouble downhill = fall / PointLength(fall);
  int profile[7];
  for (int k = -3; k <= 3; ++k) {
    const PointDouble p = centre + k * downhill;
    const bool own = k == 0 || (checkBorder && !LiesOn(pixels, p));
    profile[k + 3] = own ? *pixel : SampleBilinear(pixels, p);
  }
  // The vertex of the parabola through three slopes.
  const double before = Fall(profile + 2, 1), here = Fall(profile + 3, 1),
               after = Fall(profile + 4, 1);
  const double shift = (before - after) / (2 * (before - 2 * here + after));
  return std::abs(shift) <= 1 ? centre + shift * downhill : centre;
}

void MoveOntoEdge(GreyPlane pixels, std::span<PointDouble> points) {
  for (PointDouble& p : points)
    p = LocateEdgeAlongGradient(pixels, {int(p.x), int(p.y)}, /*checkBorder=*/false);
}

std::optional<int32_t> SobelGradientAtPoint(GreyPlane pixels, PointDouble point) {
  if (!(point.x >= 1 && point.y >= 1 && point.x < pixels.width - 1 && point.y < pixels.height - 1))
    return std::nullopt;
  const uint8_t* p = &pixels(int(point.x), int(point.y));
  const auto side = [p](ptrdiff_t out, ptrdiff_t along) {
    return p[out - along] + 2 * p[out] + p[out + along];
  };
  const double degrees = ToDegrees(std::atan2(side(-1, pixels.step) - side(1, pixels.step),
                                              side(-pixels.step, 1) - side(pixels.step, 1)));
  return int32_t((degrees < 0 ? degrees + 360 : degrees) + 0.5);
}

ModelCurve CurveOfPixels(GreyPlane pixels, std::span<const Point_struct> chain, bool closed,
                         bool subpixel) {
  ModelCurve curve{std::vector<PointDouble>(chain.size()), closed};
  std::ranges::transform(chain, curve.points.begin(), PixelCentre);
  curve.strength = ComputeEdgeStrength(pixels, curve.points);
  if (subpixel) MoveOntoEdge(pixels, curve.points);
  return curve;
}

}  // namespace GeometricMatching
