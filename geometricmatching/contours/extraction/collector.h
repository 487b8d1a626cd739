// Makes one contour of the curves that were traced in a region.
#pragma once

#include <tuple>

#include "frame/objects/typed_array.h"
#include "geometricmatching/contours/extraction/joining.h"

namespace GeometricMatching {

// What to look for; ovra/contours.h describes the fields.
struct ContourSearch {
  uint32_t direction;
  CurveParameters parameters;
  std::span<const ConnectionConstraint> constraints;
  uint32_t selection;
};

// GW_CurveDetail as the engines see it.
struct CurveDetail {
  TypedArray1D<PointDouble> points;
  double sideDistance, length, strength;
  uint32_t closed;
  double startAngle, endAngle;
  int32_t startGradient, endGradient;
  PointDouble startDirection, endDirection;

  auto Arrays() { return std::tie(points); }
};

// Fill `curves`, none of them empty, then take the steps in this order. All throw their failures.
class ContourCollector {
 public:
  // The steps need a U8 image.
  ContourCollector(const GRImage_struct* image, const ROI_struct* roi, const ContourSearch& search);

  const SearchPath& path() const { return path_; }

  void RemoveOverlaps();
  // Only those that have the nearest point to one of `points`.
  void KeepCurvesNearPoints(std::span<const PointDouble> points);
  std::vector<ConnectionScore> ConnectionScores() const;
  // At any time.
  void GatherCurveDetails(TypedArray1D<CurveDetail>& details) const;
  // Returns the index of the selected curve.
  uint32_t ConnectAndSelect();

  std::vector<ModelCurve> curves;

 private:
  CurveNetwork NetworkOf(std::vector<ModelCurve> list) const;
  void UpdateEdgeStrengths();

  const GRImage_struct* image_;
  uint32_t selection_;
  ConnectionRules rules_;
  SearchPath path_;
  std::shared_ptr<const ROIContourRegion> region_;
};

}  // namespace GeometricMatching
