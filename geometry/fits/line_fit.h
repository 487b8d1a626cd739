// Straight lines fitted to points by their perpendicular distances; ovra/fits.h describes options
// and results. The fits fail with kTooFewPoints below 2 points, and with kNoLineFound when the
// points have no main direction or one of them is not finite. A failure empties `usedPoints` and
// writes nothing else.
#pragma once

#include <span>

#include "frame/objects/typed_array.h"
#include "ovra/fits.h"

inline constexpr LineFitOptions kDefaultLineFitOptions{
    .minimumScore = 900, .pixelRadius = 3, .maxIterations = 0};

struct LineFit {
  LineFloat segment;
  LineEquation equation;
  double error;
  bool valid;          // the score reached the minimum
  uint32_t keptCount;  // the points that the line rests on
};

// Searches for a line that many points support, fits those, and drops the worst of them until the
// score is reached. Edges of a part ask for `onlyOutliers`: a part is a pixel or two out of shape,
// so what does not stand out then comes back, whatever the score, unless the side ends in a bend.
Status FitLineImpl(std::span<const PointFloat> points, const LineFitOptions& options, LineFit& fit,
                   TypedArray1D<int32_t>* usedPoints = nullptr, bool onlyOutliers = false);

// The same without the search. `normaliser` is the sum of squared distances that scores 0, and with
// `maxIterations` 0 no point is dropped.
Status FitLineToAllPoints(std::span<const PointFloat> points, float minimumScore,
                          int32_t maxIterations, float normaliser, LineFit& fit,
                          TypedArray1D<int32_t>* usedPoints = nullptr);

// For callers to whom points without a line are no failure; any other is thrown.
inline bool HasFoundLine(Status status) {
  if (status != kTooFewPoints && status != kNoLineFound) ThrowIfError(status);
  return status == kSuccess;
}
