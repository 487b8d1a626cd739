// The pixels along a contour that is a list of points.
#pragma once

#include <vector>

#include "platform/services/regions/roi.h"

// The sides from each point to the next, not clipped to any image. A polygon and the two kinds of
// path have each point of the list once, but a polygon not the last, which is its first; the sides
// of any other kind keep both ends. Throws; kOutOfMemory beyond 2^24 pixels.
std::vector<Point_struct> BuildContourPathPoints(const ROIContour_struct* contour);

// Whether the side that ends at this corner leaves its last pixel to the side that follows.
inline bool SideYieldsItsEnd(uint32_t kind, bool lastCorner) {
  const bool path = kind == OVRA_CONTOUR_CLOSED_PATH || kind == OVRA_CONTOUR_OPEN_PATH;
  return kind == OVRA_CONTOUR_POLYGON || (path && !lastCorner);
}
