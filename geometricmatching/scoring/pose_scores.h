// Scores of a pose that look at pixels. An edge image is not 0 on its edge points.
#pragma once

#include "calibration/view/view.h"
#include "geometricmatching/curves/edge_points.h"
#include "geometricmatching/scoring/match.h"

namespace GeometricMatching {

// Under such a calibration, poses count in the pixels of the corrected image.
inline bool SearchesCorrectedImage(const ImageCalibrationView& view) {
  return view.IsCalibrated() && !view.IsLinear();
}

// Makes the mean 0 and, unless all are equal, the sum of the squares 1.
void NormalizeSamples(std::span<float> samples);

struct TemplateSamples {
  std::vector<Point_struct> points;
  std::vector<float> values;  // normalised
};
// Up to a quarter of the pixels, evenly strewn. `mask` is empty or of their size; its 4s stay out.
TemplateSamples SampleTemplatePoints(GreyPlane pixels, GreyPlane mask);

struct Correlator {
  GreyPlane image;
  const TemplateSamples& samples;
  TemplateSize size;
  const ImageCalibrationView& view;

  // Sets the correlation score and the contrast flag.
  void Score(GeometricMatch& match) const;
  bool IsPolarityReversed(const GeometricMatch& match) const;

 private:
  double Correlation(const GeometricMatch& match, size_t step) const;
};

// How near the target's edges under the template lie to the template's.
float EdgeProximityScore(GreyPlane targetEdges, GreyPlane templateEdges,
                         const GeometricMatch& match);

struct CoverageCurve {
  std::vector<PolarPoint> points;    // about the centroid
  std::vector<uint32_t> directions;  // of the points; the score does not read them
  PolarPoint centroid;               // about the reference point
  std::vector<PointDouble> ways;     // unit vectors from the centroid to the points

  // Once the points are known. Each search would take longer for it than for the scores.
  void FindWays();
};
// How much of a template's curves lies on the target's edges, for any number of poses.
class CoverageScorer {
 public:
  // The curves know their ways, and outlive the scorer.
  CoverageScorer(GreyPlane targetEdges, std::span<const CoverageCurve> curves);

  // Sets score, edge fit score and occlusion. Returns false, without them, once it finds that the
  // occlusion is above the most that the caller can use.
  bool Score(GeometricMatch& match, double mostOcclusion = 100) const;
  float EdgeFitScore(GeometricMatch match) const { return Score(match), match.edgeFitScore; }

 private:
  GreyPlane targetEdges_;
  std::span<const CoverageCurve> curves_;
  double total_ = 0;  // points of all curves
};

}  // namespace GeometricMatching
