#pragma once

#include <cstdint>

#include "ovra/regions.h"

// The polar grid on which an annulus becomes a rectangle: columns follow the arc, about a pixel
// apart on the mean radius, and rows follow the radius.
struct AnnulusUnwrapGeometry {
  // Orientation 1 starts at the inner radius and runs counter-clockwise from the start angle;
  // 0 starts a pixel inside the outer radius and runs clockwise from the end angle. Throws
  // kBadOrientation, or kBadRegion for a grid without columns or rows.
  AnnulusUnwrapGeometry(const Annulus& annulus, uint32_t orientation);

  bool outwards;  // orientation 1
  int32_t columns, rows;
  double startAngle, endAngle;  // degrees; the end is the larger number
  // Radians from the x axis towards the image's y axis, so here the start is the larger number.
  double startRadians, endRadians;
  double arc, step;  // radians of all columns and of one
  int32_t radialStep;
  double firstRadius;
  PointDouble centre;
};
