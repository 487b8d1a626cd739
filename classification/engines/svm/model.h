// What a support-vector machine has learnt: one decision function for one class, or one for each
// pair of classes, in the order (0, 1), (0, 2) ... (1, 2) ... Only classes with samples count.
#pragma once

#include "classification/engines/svm/options.h"
#include "classification/engines/training_set.h"

namespace Classification {

struct SVMModel {
  // For each class, normalised.
  std::vector<std::vector<std::vector<double>>> supportVectors;
  // A row has an entry for every support vector, class after class. See RowOf.
  std::vector<std::vector<double>> coefficients;
  // Of each decision function: what is taken off its sum, the width of its margin, and the length
  // of its normal.
  std::vector<double> pairRho, pairWidth, pairNorm;
  double scoreScale = 0;  // the distance that scores 0: `largest` of Score in distance_metrics.h

  // The row in which the vectors of one class have their coefficients against another.
  static size_t RowOf(size_t own, size_t other) { return other - (other > own); }
  static float PairScore(double width) { return float(float(width) * kFullScore * 0.5); }

  size_t classCount() const { return supportVectors.size(); }
  size_t PairIndex(size_t i, size_t j) const { return i * (2 * classCount() - i - 3) / 2 + j - 1; }
  // Where each class begins in a row, and at last the row's length.
  std::vector<size_t> ClassStarts() const;
  bool IsFinite() const;
  // Whether all counts agree with each other and with these.
  bool Fits(size_t classes, size_t features) const;
  // Class i becomes class renamings[i].newIndex.
  SVMModel Renumbered(std::span<const ClassRenaming> renamings) const;
};

// Brings colour and texture features to about 0 to 1, and leaves others as they are.
class FeatureNormaliser {
 public:
  FeatureNormaliser() = default;
  explicit FeatureNormaliser(const TrainingSet& set);

  void Apply(Features features, double* out) const;

 private:
  SessionType type_ = SessionType::kCustom;
  std::vector<double> means_, deviations_;
};

// Checks the options. Pairs of classes are spread over the cores. Throws.
SVMModel TrainModel(const TrainingSet& set, const SVMOptions& options,
                    const SVMKernelOptions& kernel);

}  // namespace Classification
