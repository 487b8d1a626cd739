// Where the parallel lines of a rake lie.
#pragma once

#include "ovra/rakes.h"
#include "platform/services/regions/raster.h"
#include "platform/services/regions/roi.h"

struct RakeFrame {
  double extent;     // across the lines; negative for a reversed rectangle
  double spacing;    // of the lines
  PointDouble step;  // from one line to the next
  RasterLine first;
  double rotation;  // of the region: radians, clockwise on the screen

  // Throws kBadRegion for none, and kCountTooLarge as CheckedPathCount does.
  uint32_t LineCount() const;
  // Each coordinate is raised by a half and truncated.
  RasterLine Line(uint32_t index) const;
};

// For a first contour that is a plain or rotated rectangle, or a closed polygon of four corners;
// otherwise throws kBadRegion. `direction` is a RakeDirection_enum.
RakeFrame ComputeRakeFrame(const ROI_struct* roi, uint32_t direction, double spacing);

// Truncates. Throws kBadRegion below 1 and kCountTooLarge above 2^20.
uint32_t CheckedPathCount(double count);

inline SearchLine SearchLineOf(const RasterLine& line) {
  return {{float(line.start.x), float(line.start.y)}, {float(line.end.x), float(line.end.y)}};
}
