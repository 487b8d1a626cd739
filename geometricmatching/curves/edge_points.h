// Strength, direction and exact place of an edge at a pixel of a U8 image.
#pragma once

#include <optional>

#include "geometricmatching/curves/model_curve.h"
#include "platform/kernels/kernel.h"

namespace GeometricMatching {

using GreyPlane = Plane<const uint8_t>;

// The squared gradient from the pixels `distance` to either side, which must exist.
KERNEL_INLINE int32_t CentralDifferenceMagnitude(GreyPlane pixels, Point_struct at,
                                                 int distance = 2) {
  const uint8_t* p = &pixels(at.x, at.y);
  const int dx = p[distance] - p[-distance];
  const int dy = p[distance * pixels.step] - p[-distance * pixels.step];
  return dx * dx + dy * dy;
}

// Of at least one point, each truncated to a pixel; the pixels 2 to either side must exist.
EdgeStrengths ComputeEdgeStrength(GreyPlane pixels, std::span<const PointDouble> points);

// Where the edge crosses the gradient through that pixel, or the pixel itself if that is more than
// a pixel away. Without `checkBorder` the pixels up to 3 away must exist; with it any point will
// do, and those in the two outer rows and columns stay.
PointDouble LocateEdgeAlongGradient(GreyPlane pixels, Point_struct at, bool checkBorder);
// The same from the pixel nearest to a point of a curve. The one that its fraction is cut to may be
// too far from the edge.
inline PointDouble LocateEdgeNear(GreyPlane pixels, PointDouble point) {
  return LocateEdgeAlongGradient(pixels, {int(point.x + 0.5), int(point.y + 0.5)},
                                 /*checkBorder=*/true);
}

// Moves whole pixels to where LocateEdgeAlongGradient puts them, three times as fast.
void MoveOntoEdge(GreyPlane pixels, std::span<PointDouble> points, bool checkBorder);

// Whole degrees, 0 to 360, at the truncated point: 0 when it grows brighter upwards, 90 to the
// left. Nothing on the outermost pixels and beyond.
std::optional<int32_t> SobelGradientAtPoint(GreyPlane pixels, PointDouble point);

// A curve of at least one pixel, with its strengths; the pixels up to 3 away must exist.
ModelCurve CurveOfPixels(GreyPlane pixels, std::span<const Point_struct> chain, bool closed,
                         bool subpixel);

}  // namespace GeometricMatching
