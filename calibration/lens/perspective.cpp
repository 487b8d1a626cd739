/*
 * Fits the perspective that links pixels to places on a plane, either to all pairs or by RANSAC so
 * that outliers are passed over. The robust fit swaps in another solver for the same equations.
 * `CheckSpread` rejects points that no such fit can use.
 */
#include "calibration/lens/perspective.h"

#include "calibration/numeric/ransac.h"
#include "calibration/numeric/scatter.h"

namespace Calibration {

PerspectiveMapping EstimateProjection(std::span<const PointDouble> pixels,
                                      std::span<const PointDouble> plane) {
  PerspectiveMapping mapping;
  ThrowIfError(EstimateProjectionFromPointPairs(pixels, plane, mapping));
  return mapping;
}

PerspectiveMapping EstimateProjectionRobust(std::span<const PointDouble> pixels,
                                            std::span<const PointDouble> plane,
                                            double inlierThreshold, double minInlierPercent) {
  constexpr size_t kFewestPairs = 8;
  if (pixels.size() <= kFewestPairs) return EstimateProjection(pixels, plane);
  // Keeps samples and inliers to at least eight pairs' worth. Ten pairs need 80 %; from 16 on, the
  // sample stays at 50 %.
  const double leastPercent = 100.0 * kFewestPairs / double(pixels.size());
  const RansacOptions options = {.samplePercent = std::max(50.0, leastPercent),
                                 .inlierThreshold = inlierThreshold,
                                 .minInlierPercent = std::max(minInlierPercent, leastPercent)};
  const auto solve = [&](ConstMatrixView a, std::span<const double> b, std::span<double> x) {
    RansacLeastSquaresFit({a, b}, LeastSquaresAlgorithm::kSVD, options, x);
  };
  return EstimateProjectionWith(solve, pixels, plane);
}

void CheckSpread(const PointPairList& pairs) {
  for (const Points* points : {&pairs.pixels, &pairs.real}) {
    // Comes before the scatter, whose sums a NaN would spoil.
    ThrowUnless(std::ranges::all_of(*points, IsFinitePoint), kCalibrationCoordinateNotFinite);
    ThrowUnless(CentredScatter(*points).SpansPlane(), kCalibrationTooFewPoints);
  }
}

}  // namespace Calibration
