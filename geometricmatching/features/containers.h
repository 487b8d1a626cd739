// The curves of one image and the features made of them.
#pragma once

#include <deque>

#include "geometricmatching/features/closed_curve.h"
#include "geometricmatching/features/corner.h"
#include "geometricmatching/features/linear/linear_features.h"
#include "geometricmatching/features/round_features.h"
#include "platform/services/runtime/large_lists.h"

namespace GeometricMatching {

// Its parts point at each other: it can be moved but not copied, and the curves are complete
// before the first feature is made.
struct FeatureContainers {
  FeatureContainers() = default;
  FeatureContainers(FeatureContainers&&) = default;
  FeatureContainers& operator=(FeatureContainers&&) = default;

  std::vector<ModelCurve> curves;
  std::vector<Corner> corners;
  std::vector<Line> lines;
  std::vector<Circle> circles;
  std::deque<ParallelLines> parallelLines;  // pointed at while it still grows
  LargeVector<PairOfParallelLines> pairs;
  std::vector<Rectangle> rectangles;
  std::vector<Leg> legs;
  std::vector<ConstCurve> arcs;
  std::vector<ClosedCurveFeature> closedCurves;

  FeatureList OfKind(FeatureKind kind) const;
  int32_t IndexOf(const ModelCurve* curve) const { return int32_t(curve - curves.data()); }
};

}  // namespace GeometricMatching
