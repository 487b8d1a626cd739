// How well a trained session tells its own samples apart. Failures are thrown.
#pragma once

#include "classification/sessions/session.h"

namespace Classification {

// For all classes of the table. A share of nothing is NaN.
struct AccuracyReport {
  float accuracy = 0;  // 0 to 1
  std::vector<std::string> classNames;
  std::vector<uint32_t> confusion;  // a row for each true class, a column for each answer
  std::vector<double> predictiveValues, classRates;
};

AccuracyReport ComputeAccuracy(const Session& session);

struct CrossValidation {
  double accuracy = 0;  // 0 to 1000; NaN without folds
  // Of a misclassified sample to the first class; 0 for a machine of several classes.
  double largestDistance = 0;
};

// Classifies each fold after a training on the others. The deal continues a random sequence of the
// calling thread. A negative count is kInternalError.
CrossValidation CrossValidate(const Session& session, int32_t foldCount);

}  // namespace Classification
