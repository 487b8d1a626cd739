// The pixels along a polyline, and along the curves that a binary image shows.
#pragma once

#include <span>
#include <tuple>

#include "frame/objects/typed_array.h"
#include "platform/services/images/images.h"

// Every vertex is listed once; fewer than two give no pixels. `count` may be null.
Status GetPointsOnLineImpl(std::span<const Point_struct> vertices,
                           TypedArray1D<Point_struct>& points, uint32_t* count = nullptr);

struct ContourPoint {
  double x, y;
  double curvature;                     // 1 / pixels; positive where the walk turns clockwise
  double xDisplacement, yDisplacement;  // towards the smoothed curve
};

struct ContourSegment {
  uint32_t pointCount = 0;
  uint32_t isOpen = 0;  // 1 when the ends are no neighbours
  double valueSum = 0;  // of the image's pixels along the segment
  TypedArray1D<ContourPoint> points;

  auto Arrays() { return std::tie(points); }
};

// Follows the thin curves of a U8 image: first those with an end, then the loops. The outermost
// rows and columns, single pixels and corners between a row and a column are left out. A failure
// leaves no segments. `count` may be null.
Status GetPointsOnContourImpl(const GRImage_struct* image, TypedArray1D<ContourSegment>& segments,
                              uint32_t* count = nullptr);
