// Edge searches along a line that is turned about a point. Angles are radians, clockwise on the
// screen. Failures are thrown.
#pragma once

#include "gauging/straightedge/methods.h"

struct AngleWindow {
  double low, high;
};

// For one thread.
class AngledSearch {
 public:
  // An odd rake direction runs the lines backwards.
  AngledSearch(const GRImage_struct* image, const ROI_struct* roi, const EdgeSearchSettings& band,
               const StraightEdgeSearch& request)
      : search(band),
        image_(image),
        roi_(roi),
        backwards_(request.direction % 2 == 1),
        measureNoise_(request.measureNoise) {}

  struct Line {
    SearchLine clipped;         // to the region
    double offset, realOffset;  // from the start of the whole line to that of the clipped one
  };
  // Leaves its results in `search`.
  Line SearchBandAtAngle(double angle, PointFloat centre, double halfLength);

  // The angle at which the edge is strongest, climbing from `angle` in ever finer steps until they
  // are half of `tolerance` degrees or less. The edge receives that strength if it is greater.
  double RefineCandidateAngle(EdgeInfo& edge, double angle, AngleWindow window, double tolerance);

  EdgeSearch search;

 private:
  double StrengthAt(const EdgeInfo& edge, double angle);

  const GRImage_struct* image_;
  const ROI_struct* roi_;
  bool backwards_, measureNoise_;
};
