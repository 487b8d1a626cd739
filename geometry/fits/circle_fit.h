// Circles fitted to points; ovra/fits.h describes options and results. The fits fail with
// kTooFewPoints below 3 points, and with kPointsCollinear when one of them is not finite, the
// centre lies beyond the range of floats or, at least where no outliers are rejected, all lie on
// one line.
#pragma once

#include <span>

#include "frame/objects/typed_array.h"
#include "ovra/fits.h"

inline constexpr CircleFitOptions kDefaultCircleFitOptions{
    .rejectOutliers = 0, .minimumScore = 500, .pixelRadius = 3, .maxIterations = 500};

struct CircleFit : CircleFitBasicReport {
  bool valid;          // the score reached the minimum
  uint32_t keptCount;  // the points that the circle rests on
};

// The least-squares circle of all points. A failure writes nothing.
Status FitCircleAlgebraic(std::span<const PointFloat> points, CircleFitBasicReport& circle);
inline constexpr auto& FitCircleImpl = FitCircleAlgebraic;

// The same with a score, or among outliers; only the latter writes `usedPoints`. When that search
// finds no circle, it succeeds with the radius 0 at the centroid, keeps no point and leaves the
// error and `usedPoints` alone. `onlyOutliers` is that of a line.
Status FitCircleCore(std::span<const PointFloat> points, const CircleFitOptions& options,
                     CircleFit& fit, TypedArray1D<int32_t>* usedPoints = nullptr,
                     bool onlyOutliers = false);
