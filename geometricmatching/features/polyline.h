// Cuts a curve into straight segments.
#pragma once

#include "geometricmatching/features/corner.h"

namespace GeometricMatching {

struct PolylineExtractionOptions {
  int32_t minLength = 2;  // of a segment
  int32_t tolerance = 2;  // points farther from a chord split it
  // Also merges segments whose joint is flat or a spike, and within 3 pixels of their common chord.
  bool mergeNearStraight = false;
};

// Fills the curve's segments, once, and appends the corners between them in their order.
void ExtractPolylineSegments(ModelCurve& curve, const PolylineExtractionOptions& options,
                             std::vector<Corner>& corners);

// Of two of the curve's own points, both included. They may pass the start of a closed curve, and
// go all the way round when they are the same.
std::vector<PointDouble> PointsBetween(const ModelCurve& curve, const PointDouble* from,
                                       const PointDouble* to);

}  // namespace GeometricMatching
