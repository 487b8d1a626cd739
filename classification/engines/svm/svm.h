// Classifies with a support-vector machine: as inside or outside of one class, or by the votes of
// all pairs of classes.
#pragma once

#include "classification/engines/engine.h"
#include "classification/engines/feature_blocks.h"
#include "classification/engines/svm/model.h"

namespace Classification {

class SVM final : public Engine {
 public:
  static constexpr EngineType kType = EngineType::kSupportVectorMachine;

  // To be loaded.
  SVM() = default;
  // Trains.
  SVM(const TrainingSet& set, const SVMOptions& options, const SVMKernelOptions& kernel);

  const SVMOptions& options() const { return options_; }
  const SVMKernelOptions& kernelOptions() const { return kernel_; }
  // For all classes of the table; the scores row by row, and none for a one-class machine.
  std::vector<float> PairScoreTable(const TrainingSet& set) const;
  std::vector<uint32_t> SupportVectorCounts(const TrainingSet& set) const;

  EngineType type() const override { return kType; }
  std::shared_ptr<Engine> Clone() const override { return std::make_shared<SVM>(*this); }
  void Classify(Features features, bool wantNeighbours,
                ClassificationResult& result) const override;
  void Exchange(PropertyExchange& exchange, TrainingSet& set, bool& compacted) override;
  void Bind(const TrainingSet& set) override;
  void RenameClasses(std::span<const ClassRenaming> renamings) override;

 private:
  bool IsOneClass() const { return options_.svmType == OVRA_SVM_ONE_CLASS; }
  double DistanceToBoundary(size_t pair, double decision) const;
  size_t RowStep() const { return FeatureBlocks::Padded(model_.coefficients.size()); }
  void DecideOneClass(double sum, ClassificationResult& result) const;
  void DecideByVotes(const double* sums, ClassificationResult& result) const;

  SVMOptions options_;
  SVMKernelOptions kernel_ = kDefaultSVMKernelOptions;
  SVMModel model_;

  // The model as classifying needs it.
  std::vector<uint32_t> classIndices_;  // in the table
  FeatureNormaliser normaliser_;
  FeatureBlocks supportVectors_;
  std::vector<FeatureBlocks> classRows_;  // for each class, its part of the rows of coefficients
};

}  // namespace Classification
