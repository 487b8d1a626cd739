// Cutting a segment to a convex region. Nothing here allocates.
#pragma once

#include <span>

#include "ovra/lines.h"
#include "platform/services/regions/roi.h"

// Cuts to the first contour, if the region has one; its right and bottom sides lie inside. False,
// and no change, when no length is left. Throws kBadRegion unless the contour is a plain or rotated
// rectangle or a convex polygon.
bool ClipSegmentToROI(LineFloat& segment, const ROI_struct* roi);

struct ClipRectangle {
  PointFloat low, high;  // both lie inside
};
// False when nothing is left, or a coordinate is not finite; the segment then has no meaning.
bool ClipSegmentToRectangle(LineFloat& segment, const ClipRectangle& rectangle);

// 1 for a polygon that turns only clockwise on the screen, -1 for one that turns only the other
// way, and 0 for any other. The first corner is not repeated. Point is PointFloat or Point_struct.
template <class Point>
int TestPolygonConvexity(std::span<const Point> corners);
