// Vectors laid out to be compared with one other vector all at once: feature by feature, in blocks
// of neighbouring vectors. Each sum keeps the order of its features.
#pragma once

#include <vector>

#include "classification/engines/distance_metrics.h"

namespace Classification {

class FeatureBlocks {
 public:
  static constexpr size_t kLanes = 16;  // vectors in a block

  static constexpr size_t Padded(size_t count) { return (count + kLanes - 1) / kLanes * kLanes; }

  FeatureBlocks() = default;
  // Keeps the features of the ranges.
  FeatureBlocks(std::span<const Features> vectors, FeatureRanges ranges);

  size_t size() const { return size_; }
  size_t featureCount() const { return indices_.size(); }
  void Swap(size_t a, size_t b);

  // These write out[begin] to out[end - 1]; both are multiples of kLanes, and `end` is at most
  // Padded(size()). kL2 gives the squares of the distances.
  void Distances(DistanceMetric metric, Features x, size_t begin, size_t end, double* out) const;
  void DotProducts(Features x, size_t begin, size_t end, double* out) const;

 private:
  struct alignas(64) Row {
    double lanes[kLanes];
  };

  double& At(size_t vector, size_t feature) {
    return rows_[vector / kLanes * featureCount() + feature].lanes[vector % kLanes];
  }
  template <auto kStep>
  void Fold(Features x, size_t begin, size_t end, double* out) const;

  size_t size_ = 0;
  std::vector<uint32_t> indices_;  // of the kept features
  std::vector<Row> rows_;
};

}  // namespace Classification
