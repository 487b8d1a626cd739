// The options of a support-vector machine; ovra/classifier_training.h explains them.
#pragma once

#include <string>
#include <vector>

#include "ovra/classifier_training.h"

namespace Classification {

// Found by name and not by index, so SVM::RenameClasses has to rewrite className.
struct SVMClassWeight {
  std::string className;
  double weight = 1;
};

// Aggregate initialisers fill the members by position, so their order matters; nu comes before
// shrinking and cost here.
struct SVMOptions {
  uint32_t svmType = OVRA_SVM_ONE_CLASS;
  double tolerance = 0.001;
  int32_t maxIterations = 100000;
  // A one-class machine starts with alphas that sum to nu times the vectors: 0.1 of 80 gives 8.
  double nu = 0.1;
  uint32_t shrinking = 1;
  double cost = 1;
  std::vector<SVMClassWeight> classWeights;
};

using SVMKernelOptions = SVMKernelOptions_struct;
inline constexpr SVMKernelOptions kDefaultSVMKernelOptions{.kernelType = OVRA_KERNEL_RADIAL_BASIS,
                                                           .degree = 1,
                                                           .gamma = 3,
                                                           .coefficient = 0,
                                                           .sigma = 1,
                                                           .cacheSize = 10};

}  // namespace Classification
