// Classifies by the nearest sample, the vote of the k nearest, or the nearest class mean.
#pragma once

#include "classification/engines/engine.h"
#include "classification/engines/feature_blocks.h"
#include "ovra/classifier_training.h"

namespace Classification {

using KNNOptions = NearestNeighborOptions_struct;
inline constexpr KNNOptions kDefaultKNNOptions{
    .method = OVRA_NEAREST_SAMPLE, .metric = OVRA_METRIC_SUM, .k = 3};

class KNN final : public Engine {
 public:
  static constexpr EngineType kType = EngineType::kNearestNeighbor;

  // To be loaded.
  KNN() = default;
  // Trains, and gives the set's first range the metric of the options.
  KNN(TrainingSet& set, const KNNOptions& options);

  const KNNOptions& options() const { return options_; }
  // Between the means of all classes of the table, row by row, in the units of the results.
  std::vector<float> ClassDistanceTable(const TrainingSet& set) const;

  EngineType type() const override { return kType; }
  std::shared_ptr<Engine> Clone() const override { return std::make_shared<KNN>(*this); }
  void Classify(Features features, bool wantNeighbours,
                ClassificationResult& result) const override;
  void Exchange(PropertyExchange& exchange, TrainingSet& set, bool& compacted) override;
  void Bind(const TrainingSet& set) override;

 private:
  // Features that are searched together.
  struct Part {
    FeatureBlocks vectors;
    DistanceMetric metric;
    double weight;
  };
  // The searched vectors lie class by class.
  struct Group {
    uint32_t classIndex, end;
  };

  bool Votes() const { return options_.method == OVRA_K_NEAREST_SAMPLES; }
  double Reported(double distance) const;
  std::span<const double> ComputeDistances(const Part& part, Features features,
                                           ClassificationResult& result) const;
  void FindNearest(std::span<const double> distances, size_t count,
                   ClassificationResult& result) const;
  void Search(const Part& part, Features features, bool wantNeighbours,
              ClassificationResult& result) const;
  void ListNeighbours(size_t count, ClassificationResult& result) const;
  void PickBestOfSums(ClassificationResult& result) const;
  void VoteOverParts(Features features, ClassificationResult& result) const;

  KNNOptions options_ = kDefaultKNNOptions;
  std::vector<Part> parts_;
  std::vector<Group> groups_;
  std::vector<uint32_t> indices_;  // of the searched samples, or classes
  double maximumClassDistance_ = 0;
  std::optional<double> colourNormaliser_;
};

}  // namespace Classification
