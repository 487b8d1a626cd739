/*
 * Copies curves into the records that callers receive, and reads C records back into curves. The
 * host forms keep points as doubles, while the C form rounds them to float. Lengths are computed
 * from the points during conversion, not taken from the curve.
 */
#include "geometricmatching/curves/curve_records.h"

#include "frame/objects/host_array.h"

namespace GeometricMatching {
namespace {

// Segments share their end points, so only starts are added in the loop and the last end after it:
// 3 segments give 4 vertices and 4 indices. A curve without segments gets none.
void FillCurveData(const ModelCurve& curve, CurveData& data) {
  data.points.Assign(curve.points);
  data.closed = curve.closed;
  data.vertices.Reset();
  data.vertexIndices.Reset();
  data.segments.Reset();
  const auto addVertex = [&](const PointDouble* vertex) {
    data.vertices.Append(*vertex);
    // The index is a pointer difference, so the segments must point into the points of this same
    // curve, not into a copy.
    data.vertexIndices.Append(vertex - curve.points.data());
  };
  for (const PolylineSegmentData& segment : curve.segments) {
    addVertex(segment.start);
    data.segments.Append({segment.length, segment.angle});
  }
  if (!curve.segments.empty()) addVertex(curve.segments.back().end);
}

}  // namespace

void GetCurveRecords(std::span<const ModelCurve> curves, TypedArray1D<CurveRecord>& records) {
  records.Resize(curves.size());
  for (CurveRecord* record = records.data(); const ModelCurve& curve : curves) {
    record->points.Assign(curve.points);
    record->closed = curve.closed;
    record->length = SampledCurveLength(curve);
    record++->strength = curve.strength;
  }
}

void GetEdgeContourResults(std::span<const ModelCurve> curves, TypedArray1D<CurveData>& records) {
  records.Resize(curves.size());
  for (size_t i = 0; i < curves.size(); ++i) FillCurveData(curves[i], records[i]);
}

CallerResult<ExtractedCurve_struct> ConvertCurvesToC(std::span<const ModelCurve> curves) {
  auto records = NewResult<ExtractedCurve_struct, &ExtractedCurve_struct::points>(curves.size());
  for (ExtractedCurve_struct* record = records.get(); const ModelCurve& curve : curves) {
    const uint32_t count = Lumeno::CheckedCount(curve.points.size());
    CallerResult<PointFloat> points = NewResult<PointFloat>(count);
    std::ranges::transform(curve.points, points.get(), ToFloat);
    // Ownership of the points passes to the record at release(); until then the local result holds
    // them.
    const auto [minimum, maximum, mean] = curve.strength;
    *record++ = {points.release(), count,   curve.closed, SampledCurveLength(curve),
                 minimum,          maximum, mean};
  }
  return records;
}

// The stored length is not read back, and the segments stay empty.
std::vector<ModelCurve> CurvesFromCRecords(std::span<const ExtractedCurve_struct> records) {
  std::vector<ModelCurve> curves;
  for (const ExtractedCurve_struct& record : records) {
    ModelCurve& curve = curves.emplace_back();
    for (const PointFloat p : CallerElements(record.points, record.pointCount))
      curve.points.push_back(ToDouble(p));
    curve.closed = record.closed;
    curve.strength = {record.minimumEdgeStrength, record.maximumEdgeStrength,
                      record.meanEdgeStrength};
  }
  return curves;
}

}  // namespace GeometricMatching
