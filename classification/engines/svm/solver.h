// The dual problem of a support-vector machine, solved two variables at a time.
#pragma once

#include "classification/engines/svm/kernel_matrix.h"

namespace Classification {

struct DecisionFunction {
  std::vector<double> coefficients;  // one for each vector, with the sign of its label
  double rho = 0, objective = 0;
};

// The first `positiveCount` vectors of the matrix, which is reordered, have the label +1 and the
// others -1. The costs are their bounds under OVRA_SVM_C. Throws kSvmNotConverged.
DecisionFunction Solve(KernelMatrix& matrix, size_t positiveCount, const SVMOptions& options,
                       double positiveCost, double negativeCost);

}  // namespace Classification
