/*
 * Measures a trained session in two ways. ComputeAccuracy asks the session about its own samples
 * and counts the answers in a confusion table. CrossValidate deals the samples into folds; for
 * each fold it empties a clone, teaches it the other folds, trains it with the options of the
 * session's engine and asks it about the fold left out. The session itself is only read.
 */
#include "classification/evaluation/accuracy.h"

#include <map>

#include "classification/sessions/training.h"
#include "platform/host/system.h"

namespace Classification {
namespace {

// The indices of the samples in each fold that has any. Every class is spread evenly.
using Folds = std::map<uint64_t, std::vector<uint32_t>>;

// Shuffles a class while dealing it, and puts neighbours of the shuffled order into the same fold.
// With 4 samples and 2 folds the quotients are 1/4, 3/4, 5/4 and 7/4, so the folds are 0, 0, 1, 1.
// With 2 samples and 4 folds they are 1 and 3, and this class adds nothing to folds 0 and 2.
Folds DealFolds(const Session& session, uint64_t foldCount) {
  Folds folds;
  for (std::vector<uint32_t>& members : session.SamplesByClass()) {
    const size_t size = members.size();
    for (size_t i = 0; i < size; ++i) {
      std::swap(members[i], members[i + CRand() % (size - i)]);
      // With a count of 0 the subtraction would wrap around. The shuffle still draws its random
      // numbers.
      if (foldCount > 0) folds[((i + 1) * foldCount - 1) / size].push_back(members[i]);
    }
  }
  return folds;
}

void TrainLike(const Session& model, std::unique_ptr<Session>& session) {
  if (model.engineType() == KNN::kType) {
    TrainKNN(session, EngineOf<KNN>(model).options());
    return;
  }
  const SVM& engine = EngineOf<SVM>(model);
  SVMOptions options = engine.options();
  // A class whose samples are all in the tested fold can be missing from the trial, and then its
  // weight is left out. The options are a copy, so the model keeps its weights.
  std::erase_if(options.classWeights,
                [&](const SVMClassWeight& entry) { return !session->FindClass(entry.className); });
  TrainSVM(session, options, engine.kernelOptions());
}

}  // namespace

AccuracyReport ComputeAccuracy(const Session& session) {
  session.CheckNotCompacted();
  const size_t side = session.classes().size();
  AccuracyReport report;
  report.confusion.resize(side * side);
  std::vector<uint32_t> answers(side);
  ClassificationResult result;
  for (const SampleRecord& sample : session.samples()) {
    session.Classify(sample.features, result);
    // A one-class table has no column for what is rejected, which counts as right.
    const size_t answer =
        result.classIndex == kOutlierClass ? sample.classIndex : result.classIndex;
    ++report.confusion[sample.classIndex * side + answer];
    ++answers[answer];
  }
  double correct = 0;
  for (size_t c = 0; c < side; ++c) {
    // A double, so that a class that was never answered gives 0 / 0 = NaN and not an integer
    // division by zero.
    const double hits = report.confusion[c * side + c];
    report.classNames.push_back(session.classes()[c].name);
    report.predictiveValues.push_back(hits / answers[c]);
    report.classRates.push_back(hits / session.classes()[c].count);
    correct += hits;
  }
  report.accuracy = float(correct) / float(session.samples().size());
  return report;
}

CrossValidation CrossValidate(const Session& session, int32_t foldCount) {
  const bool tracksDistance = session.engine().type() == KNN::kType ||
                              EngineOf<SVM>(session).options().svmType == OVRA_SVM_ONE_CLASS;
  ThrowUnless(foldCount >= 0, kInternalError);
  ThrowUnless(foldCount == 0 || !session.samples().empty(), kClassifierNoSamples);
  const Folds folds = DealFolds(session, foldCount);
  std::unique_ptr<Session> trial = session.Clone();
  trial->ReopenForEditing();

  CrossValidation outcome;
  double errors = 0, total = 0;
  ClassificationResult result;
  for (const auto& [fold, tested] : folds) {
    trial->ClearSamples();
    for (const auto& [other, members] : folds) {
      if (other == fold) continue;
      for (const uint32_t i : members) {
        const SampleRecord& sample = session.samples()[i];
        trial->AddFeatureSample(sample.features, session.ClassNameOf(sample));
      }
    }
    TrainLike(session, trial);
    for (const uint32_t i : tested) {
      const SampleRecord& sample = session.samples()[i];
      trial->Classify(sample.features, result);
      ++total;
      // By name, because the two sessions need not number their classes alike.
      if (trial->ClassName(result.classIndex) == session.ClassNameOf(sample)) continue;
      ++errors;
      if (tracksDistance)
        outcome.largestDistance =
            std::max(outcome.largestDistance, result.classDistances[0].distance);
    }
  }
  // One error among 7 samples gives 1000 - 1000 / 7, about 857.
  outcome.accuracy = kFullScore - errors * kFullScore / total;
  return outcome;
}

}  // namespace Classification
