// Brings one image onto the grid of another through a projective mapping of four corners. The
// region to fill is a quadrilateral, clipped to the destination and cut into rows by
// CalculateEdges. All functions throw their failures.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "geometry/fits/projection.h"
#include "platform/services/images/images.h"
#include "platform/services/regions/raster.h"

// G of the result maps each of `from` to its counterpart in `to`. Corners that allow no such
// mapping, as when two coincide, give kNoSolution or kCalibrationTooFewPoints.
PerspectiveMapping ComputeWarpMatrix(std::span<const PointFloat, 4> from,
                                     std::span<const PointFloat, 4> to);

// The last point repeats the first, unless there is none.
using ClosedPolygon = std::vector<PointDouble>;

ClosedPolygon MakeClosedQuadrilateral(PointFloat a, PointFloat b, PointFloat c, PointFloat d);

// The part of `subject` inside or on `clip`, which is convex and runs clockwise on the screen. Both
// are closed. Neighbours that agree to 1e-4 of their coordinates become one point.
ClosedPolygon ClipPolygonToConvexPolygonD(std::span<const PointDouble> subject,
                                          std::span<const PointDouble> clip);

// As a fill, leaves the pixels outside the spans as they are. Within them it is a
// value like any other.
inline constexpr float kKeepOutsideSpans = -1;

struct ProjectiveWarpRecord {
  const GRImage_struct* source;
  ProjectiveMatrix matrix;         // from the destination to the source
  std::span<const RowSpan> spans;  // one for each row of the destination from `firstRow` on
  int32_t firstRow;
  uint32_t interpolation;  // 0 (nearest pixel) or 1 (bilinear)
  float fill;              // outside the spans, and where a span leads outside the source's pixels
};

// Two different images, each U8, I16 or float. The destination keeps its size.
void WarpImageProjective(GRImage_struct* destination, const ProjectiveWarpRecord& warp);
