// Fits the sides of a rough rectangle to the edges of the image, and scores it.
#pragma once

#include <optional>

#include "geometricmatching/curves/edge_points.h"
#include "geometricmatching/detection/shape_detection.h"
#include "geometricmatching/features/linear/segment_geometry.h"
#include "geometricmatching/scoring/position_index.h"

namespace GeometricMatching {

// `edgeMap` is not 0 where a curve runs. The angle comes back counter-clockwise, in any turn, and
// the score may be negative. Nothing when two sides meet far away or nowhere.
std::optional<DetectedRectangle> RefineRectangleCandidate(GreyPlane edgeMap,
                                                          const EdgePointIndex& edgePoints,
                                                          const Quadrilateral& corners);

}  // namespace GeometricMatching
