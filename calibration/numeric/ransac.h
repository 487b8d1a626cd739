// Linear fits that pass over a few wrong observations.
#pragma once

#include "geometry/solvers/least_squares.h"

namespace Calibration {

struct RansacOptions {
  double samplePercent;     // of the rows, in each trial
  double inlierThreshold;   // on the absolute residual; 0 takes the rows near the mean residual
  double minInlierPercent;  // what a trial needs to count
};

// Reweights towards the least absolute residuals, `rounds` times at most. Throws kNoSolution.
void GeneralLeastSquaresFit(const LinearModel& model, LeastSquaresAlgorithm algorithm, int rounds,
                            double tolerance, std::span<double> solution);

// The best of up to 25 trials, refitted to the rows that agree with it; the fit of all rows when no
// trial counts. The same input gives the same result. Throws kNoSolution.
void RansacLeastSquaresFit(const LinearModel& model, LeastSquaresAlgorithm algorithm,
                           const RansacOptions& options, std::span<double> solution);

}  // namespace Calibration
