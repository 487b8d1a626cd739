// The image that is searched, as features and edges.
#pragma once

#include "geometricmatching/features/angle_index.h"
#include "geometricmatching/features/feature_extraction.h"
#include "geometricmatching/scoring/edge_marks.h"
#include "geometricmatching/scoring/pose_scores.h"
#include "geometricmatching/scoring/position_index.h"

namespace GeometricMatching {

// It serves one call on one thread: the edge image and the indexes are made when first read. Under
// a calibration that SearchesCorrectedImage, all of it counts in the corrected image's pixels.
class TargetModelData {
 public:
  // A U8 image, which must outlive this; `roi` may be null. Failures are thrown.
  TargetModelData(const GRImage_struct* image, const CurveOptions& options, const ROI_struct* roi,
                  const ExtractionOptionsTable& table, bool useCalibration, bool smoothCurves);

  FeatureContainers features;
  const GRImage_struct* searchImage;
  ImageCalibrationView calibration;
  bool verified = false;  // a relation of some template's feature has been confirmed

  // 255 on the points of the curves, 0 elsewhere.
  GreyPlane EdgeImage() const;
  // The points of the curves to a fraction of a pixel, without directions.
  const EdgePointIndex& EdgePoints() const;

  // Appends the features of that kind whose location lies in the box.
  void CollectInBox(FeatureKind kind, const SearchBox& box, FeatureList& found) const;
  // Appends the lines within 11 degrees, or the parallel lines or their pairs within 22, of `angle`
  // turned as the region is; all of them if it has no angle.
  void CollectByProjectedAngle(FeatureKind kind, const MatchRegion& region, double angle,
                               FeatureList& found) const;

 private:
  struct LocatedFeature {
    PointDouble at;
    const Feature* feature;
  };
  template <class Index>
  using IndexPerKind = std::array<std::optional<Index>, size_t(FeatureKind::kClosedCurve) + 1>;

  std::vector<PointDouble> LocateEdgePoints() const;
  void AdaptToCalibration();

  TemplateSize size_;
  mutable std::optional<EdgeMarks> edgeImage_;
  mutable std::optional<EdgePointIndex> edgePoints_;
  mutable IndexPerKind<PositionIndex<LocatedFeature>> byPosition_;
  mutable IndexPerKind<AngleIndex<Feature>> byAngle_;
};

}  // namespace GeometricMatching
