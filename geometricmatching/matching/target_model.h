// The image that is searched, as features and edges.
#pragma once

#include "geometricmatching/features/target_features.h"
#include "geometricmatching/scoring/edge_marks.h"
#include "geometricmatching/scoring/pose_scores.h"

namespace GeometricMatching {

// The edge image and the edge points are made when first read or by LocateEdges, which one thread
// does before others use them. Under a calibration that SearchesCorrectedImage, all counts in the
// corrected image's pixels, and the edge points are there from the start.
class TargetModelData : public IndexedFeatures {
 public:
  // A U8 image, which must outlive this; `roi` may be null. Failures are thrown.
  TargetModelData(const GRImage_struct* image, const CurveOptions& options, const ROI_struct* roi,
                  const ExtractionOptionsTable& table, bool useCalibration, bool smoothCurves);

  const GRImage_struct* searchImage;
  ImageCalibrationView calibration;

  // 255 on the points of the curves, 0 elsewhere.
  GreyPlane EdgeImage() const;
  // The points of the curves to a fraction of a pixel, without directions.
  const EdgePointIndex& EdgePoints() const;
  void LocateEdges() const { (void)EdgeImage(), (void)EdgePoints(); }

 private:
  std::vector<PointDouble> LocateEdgePoints() const;
  void AdaptToCalibration();

  mutable std::optional<EdgeMarks> edgeImage_;
  mutable std::optional<EdgePointIndex> edgePoints_;
};

}  // namespace GeometricMatching
