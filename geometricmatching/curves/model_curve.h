// A chain of edge points, and what is measured on it and made of it.
#pragma once

#include <span>
#include <vector>

#include "geometry/points.h"

namespace GeometricMatching {

struct ModelCurve;

// A straight piece of a curve. It points into the curve, which must not move or change from then.
struct PolylineSegmentData {
  PolylineSegmentData(ModelCurve& owner, const PointDouble& from, const PointDouble& to);

  ModelCurve* curve;
  const PointDouble *start, *end;
  double length;
  double angle;           // FeatureAngle from start to end
  bool reversed = false;  // one of the curve's `reversedSegments`
  bool used = false;      // reach it through UsedMark
};

struct EdgeStrengths {
  double minimum = 0, maximum = 0, mean = 0;
};

struct ModelCurve {
  std::vector<PointDouble> points;
  bool closed = false;
  EdgeStrengths strength = {};
  // Extraction leaves both empty; the second belongs to GetReversedSegment.
  std::vector<PolylineSegmentData> segments = {}, reversedSegments = {};
};

// Radians in [-pi, pi), clockwise on the screen; nearer to 0 than 2^-13 it is exactly 0.
double FeatureAngle(PointDouble vector);

// The twin that runs the other way, whose twin is `segment` again. The curve's segments must be
// complete; the first call for a curve writes to it.
const PolylineSegmentData& GetReversedSegment(const PolylineSegmentData& segment);
// One mark for a segment and its twin.
bool& UsedMark(const PolylineSegmentData& segment);

inline void EraseEmptyCurves(std::vector<ModelCurve>& curves) {
  std::erase_if(curves, [](const ModelCurve& curve) { return curve.points.empty(); });
}

std::vector<PointFloat> ToFloats(std::span<const PointDouble> points);

// From point to point, without a closing step.
double PolylineLength(std::span<const PointDouble> points);
// Over every 4th to 8th point, which evens out the steps of the pixels.
double SampledCurveLength(const ModelCurve& curve);

enum class CurveEnd : uint8_t { kFirst, kLast };
constexpr CurveEnd Opposite(CurveEnd end) { return CurveEnd(!bool(end)); }

// The point `index` places from that end.
inline PointDouble FromEnd(std::span<const PointDouble> points, CurveEnd end, size_t index = 0) {
  return points[end == CurveEnd::kFirst ? index : points.size() - 1 - index];
}
// The mean of the `count` points at that end, or of all. kTooFewPoints is thrown for none.
PointDouble MeanAtEnd(std::span<const PointDouble> points, CurveEnd end, size_t count);
// The end point less the mean of the `count` points next to it; NaN for a single point.
PointDouble OutwardDirection(std::span<const PointDouble> points, CurveEnd end, size_t count);

// An open curve that starts at point `index`. An open `curve` keeps the points before that; a
// closed one gives these too and is left empty. The new curve has no strengths.
ModelCurve SplitModelCurveAt(ModelCurve& curve, size_t index);

// An open curve of both, without strengths, in which points one pixel apart bridge the two ends.
// `a` keeps its direction.
ModelCurve JoinModelCurves(ModelCurve a, CurveEnd endOfA, ModelCurve b, CurveEnd endOfB);

}  // namespace GeometricMatching
