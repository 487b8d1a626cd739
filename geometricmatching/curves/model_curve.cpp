/*
 * Measures, splits and joins chains of edge points, and links each straight segment with a twin
 * that runs the other way. Segments hold addresses into their curve, and twins are matched by
 * their index in its two lists, so neither the points nor the lists may change once segments are
 * in use. Splitting and joining build curves without segments and therefore belong before that
 * stage.
 */
#include "geometricmatching/curves/model_curve.h"

#include <algorithm>
#include <numbers>

#include "platform/services/runtime/status.h"

namespace GeometricMatching {
namespace {

// Works by address, so the segment must be the element in the curve's list and not a copy of it.
size_t IndexOf(const PolylineSegmentData& segment) {
  return &segment -
         (segment.reversed ? segment.curve->reversedSegments : segment.curve->segments).data();
}

// Of the places [first, last) counted from that end.
PointDouble MeanFromEnd(std::span<const PointDouble> points, CurveEnd end, size_t first,
                        size_t last) {
  // An empty range divides zero by zero and gives NaN, which OutwardDirection passes on for a
  // single point.
  PointDouble sum{};
  for (size_t i = first; i < last; ++i) sum = sum + FromEnd(points, end, i);
  return sum / double(last - first);
}

void AppendBridged(std::vector<PointDouble>& points, std::span<const PointDouble> more) {
  // The start is copied because push_back may move the list.
  const PointDouble start = points.back(), gap = more.front() - start;
  const double length = PointLength(gap);
  // Stops while the last gap is still 1 or more and below 2: from 10 to 14.5 it adds 11, 12 and
  // 13. Ends nearer than 2 get no bridge, so a length of 0 is never divided by.
  for (double j = 1; j + 1 <= length; ++j) points.push_back(start + j * gap / length);
  points.insert(points.end(), more.begin(), more.end());
}

}  // namespace

PolylineSegmentData::PolylineSegmentData(ModelCurve& owner, const PointDouble& from,
                                         const PointDouble& to)
    : curve(&owner),
      start(&from),
      end(&to),
      length(PointLength(to - from)),
      angle(FeatureAngle(to - from)) {}

double FeatureAngle(PointDouble vector) {
  const double angle = std::atan2(vector.y, vector.x);
  if (std::abs(angle) < 0x1p-13) return 0;
  // atan2 can return pi itself, which would give one direction two values.
  return angle >= std::numbers::pi ? -std::numbers::pi : angle;
}

const PolylineSegmentData& GetReversedSegment(const PolylineSegmentData& segment) {
  ModelCurve& curve = *segment.curve;
  // Twins are made once, for all segments at that moment; a segment added later would have none.
  if (curve.reversedSegments.empty()) {
    curve.reversedSegments.reserve(curve.segments.size());
    for (const PolylineSegmentData& forward : curve.segments)
      curve.reversedSegments.emplace_back(curve, *forward.end, *forward.start).reversed = true;
  }
  return (segment.reversed ? curve.segments : curve.reversedSegments)[IndexOf(segment)];
}

bool& UsedMark(const PolylineSegmentData& segment) {
  // The mark is kept in the forward segment, so the field of a twin stays unused.
  return segment.curve->segments[IndexOf(segment)].used;
}

std::vector<PointFloat> ToFloats(std::span<const PointDouble> points) {
  std::vector<PointFloat> floats(points.size());
  std::ranges::transform(points, floats.begin(), ToFloat);
  return floats;
}

double PolylineLength(std::span<const PointDouble> points) {
  double length = 0;
  for (size_t i = 1; i < points.size(); ++i) length += PointLength(points[i] - points[i - 1]);
  return length;
}

double SampledCurveLength(const ModelCurve& curve) {
  const std::vector<PointDouble>& points = curve.points;
  if (points.empty()) return 0;
  // For 10 points the step is 4: the loop measures 0 to 4 and 4 to 8, and the return adds 8 to 9,
  // or 8 to 0 on a closed curve.
  const size_t step = std::clamp<size_t>(points.size() / 32, 4, 8);
  double length = 0;
  size_t i = 0;
  for (; i + step < points.size(); i += step) length += PointLength(points[i + step] - points[i]);
  return length + PointLength((curve.closed ? points.front() : points.back()) - points[i]);
}

PointDouble MeanAtEnd(std::span<const PointDouble> points, CurveEnd end, size_t count) {
  ThrowUnless(count > 0 && !points.empty(), kTooFewPoints);
  return MeanFromEnd(points, end, 0, std::min(count, points.size()));
}

PointDouble OutwardDirection(std::span<const PointDouble> points, CurveEnd end, size_t count) {
  ThrowUnless(count > 0 && !points.empty(), kTooFewPoints);
  return FromEnd(points, end) - MeanFromEnd(points, end, 1, std::min(count + 1, points.size()));
}

ModelCurve SplitModelCurveAt(ModelCurve& curve, size_t index) {
  const auto cut = curve.points.begin() + index;
  ModelCurve rest{{cut, curve.points.end()}};
  // A closed curve A B C D cut at 2 becomes C D A B. The points before the cut must be copied
  // before the resize drops them.
  if (curve.closed) rest.points.insert(rest.points.end(), curve.points.begin(), cut);
  curve.points.resize(curve.closed ? 0 : index);
  return rest;
}

ModelCurve JoinModelCurves(ModelCurve a, CurveEnd endOfA, ModelCurve b, CurveEnd endOfB) {
  // Equal ends would meet head to head, so b is turned round. If a is joined at its first point,
  // the swap then puts b in front, and a is never reversed.
  if (endOfA == endOfB) std::ranges::reverse(b.points);
  if (endOfA == CurveEnd::kFirst) std::swap(a.points, b.points);
  AppendBridged(a.points, b.points);
  return {std::move(a.points)};
}

}  // namespace GeometricMatching
