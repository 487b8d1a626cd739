// Non-linear least squares by Levenberg and Marquardt, for residuals that come in blocks: each
// depends on the shared parameters and on its own. The work grows linearly with the blocks.
#pragma once

#include <span>
#include <vector>

#include "geometry/solvers/matrix.h"
#include "platform/function_ref.h"

namespace Calibration {

struct BlockProblem {
  int sharedCount, ownCount;
  std::vector<int> rowCounts;  // one for each block
  // About the most residuals left out as outliers; they are chosen anew after each good step.
  double outlierPercent;
};

// Writes the residuals of a block and, unless `jacobian` is empty, their derivatives: a row for
// each, by the shared parameters and then by the block's own.
using BlockResiduals =
    FunctionRef<void(size_t block, std::span<const double> shared, std::span<const double> own,
                     std::span<double> residuals, MatrixView jacobian)>;

struct MinimiserLimits {
  int iterations;    // the evaluation of the start is the first
  double tolerance;  // of the steps, as a share of the parameters: it stops when they are smaller
  bool tightens;     // multiplies the tolerance by the cost at the start, if that is below 1
};
// `parameters` are the shared ones, then those of each block. Each step that they take lowers the
// sum of the squared residuals, without the outliers of the place that it leaves.
void LevenbergMarquardtMinimize(const BlockProblem& problem, BlockResiduals residuals,
                                const MinimiserLimits& limits, std::vector<double>& parameters);

}  // namespace Calibration
