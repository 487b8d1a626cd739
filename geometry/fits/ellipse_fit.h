// Ellipses fitted to points; ovra/fits.h describes options and results. The fits fail with
// kTooFewPoints below 6 points, with kPointsCollinear, and with kNoSolution when the best conic is
// a parabola or two parallels, or a point is not finite. A failure writes no geometry.
#pragma once

#include <span>

#include "frame/objects/typed_array.h"
#include "ovra/fits.h"

inline constexpr FitEllipseOptions kDefaultEllipseFitOptions{
    .rejectOutliers = 0, .minimumScore = 500, .pixelRadius = 3, .maxIterations = 500};

struct EllipseFit : FittedEllipse {
  double error;
  bool valid;          // the score reached the minimum
  uint32_t keptCount;  // the points that the ellipse rests on
};

// The least-squares ellipse of all points. The major axis starts at its left end.
Status FitEllipseImpl(std::span<const PointFloat> points, FittedEllipse& ellipse);

// The same with a score, or among outliers; only the latter writes `usedPoints`. That search takes
// 5 points but finds nothing below 17. Finding nothing is a success that keeps no point and leaves
// the geometry, the error and `usedPoints` alone. `onlyOutliers` is that of a line.
Status FitEllipseDispatch(std::span<const PointFloat> points, const FitEllipseOptions& options,
                          EllipseFit& fit, TypedArray1D<int32_t>* usedPoints = nullptr,
                          bool onlyOutliers = false);
