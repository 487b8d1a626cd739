// Curves in the forms in which callers receive them.
#pragma once

#include <tuple>

#include "frame/objects/typed_array.h"
#include "geometricmatching/curves/model_curve.h"
#include "ovra/curves.h"

namespace GeometricMatching {

// GW_ExtractedCurve as the engines see it.
struct CurveRecord {
  TypedArray1D<PointDouble> points;
  uint32_t closed;
  double length;
  EdgeStrengths strength;

  auto Arrays() { return std::tie(points); }
};

// GW_CurveData as the engines see it.
struct CurveData {
  struct Segment {
    double length, angle;
  };

  TypedArray1D<PointDouble> points, vertices;
  TypedArray1D<uint64_t> vertexIndices;
  TypedArray1D<Segment> segments;
  uint8_t closed;

  auto Arrays() { return std::tie(points, vertices, vertexIndices, segments); }
};

void GetCurveRecords(std::span<const ModelCurve> curves, TypedArray1D<CurveRecord>& records);
void GetEdgeContourResults(std::span<const ModelCurve> curves, TypedArray1D<CurveData>& records);

CallerResult<ExtractedCurve_struct> ConvertCurvesToC(std::span<const ModelCurve> curves);
// Null points count as none.
std::vector<ModelCurve> CurvesFromCRecords(std::span<const ExtractedCurve_struct> records);

}  // namespace GeometricMatching
