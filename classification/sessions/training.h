// Gives a session a new engine. After a failure, which is thrown, it is as it was.
#pragma once

#include "classification/engines/nearest_neighbor.h"
#include "classification/engines/svm/svm.h"
#include "classification/sessions/session.h"

namespace Classification {

struct ClassReport {
  std::string className;
  float largestDeviation;
  uint32_t sampleCount, supportVectorCount;
};

struct TrainingReport {
  std::vector<ClassReport> classes;
  std::vector<float> pairValues;  // for each class a row; none from a one-class machine
};

TrainingReport TrainKNN(std::unique_ptr<Session>& session, const KNNOptions& options);
TrainingReport TrainSVM(std::unique_ptr<Session>& session, const SVMOptions& options,
                        const SVMKernelOptions& kernel);

// KNN or SVM. Throws kClassifierNotTrained and kClassifierBadEngine.
template <class Kind>
const Kind& EngineOf(const Session& session) {
  ThrowUnless(session.engine().type() == Kind::kType, kClassifierBadEngine);
  return static_cast<const Kind&>(session.engine());
}

}  // namespace Classification
