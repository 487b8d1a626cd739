// Kernel values: of one vector with many, and of the vectors of a training problem with each other.
// An infinite value is thrown as kSvmBadOption.
#pragma once

#include <list>
#include <utility>

#include "classification/engines/feature_blocks.h"
#include "classification/engines/svm/options.h"

namespace Classification {

// K(x, v) for the vectors from `begin` to `end`, under the rules of FeatureBlocks::Distances.
void EvaluateKernel(const SVMKernelOptions& options, const FeatureBlocks& vectors, Features x,
                    size_t begin, size_t end, double* out);

// Columns are worked out as far as they are asked for, and those used last are kept within the
// options' cache size, but at least two.
class KernelMatrix {
 public:
  using Swap = std::pair<size_t, size_t>;  // the lower position first

  // The vectors outlive it. With `spreadColumns`, long columns are worked out on all cores.
  KernelMatrix(std::vector<Features> vectors, FeatureRanges ranges, const SVMKernelOptions& options,
               bool spreadColumns);

  size_t size() const { return vectors_.size(); }
  // This and the columns are padded to whole blocks.
  const double* diagonal() const { return diagonal_.data(); }
  // It stays valid while one other column is asked for.
  const double* Column(size_t i, size_t length);
  void SwapPositions(std::span<const Swap> swaps);

 private:
  struct CachedColumn {
    std::vector<double> entries;
    size_t valid = 0;
  };
  using Cache = std::list<CachedColumn>;

  void Grow(CachedColumn& column, size_t length);

  SVMKernelOptions options_;
  bool spreadColumns_;
  std::vector<Features> vectors_;
  FeatureBlocks blocks_;
  std::vector<double> diagonal_;
  Cache used_, unused_;  // `used_` in the order of use; the others hold no entries
  std::vector<Cache::iterator> columns_;
  size_t freeEntries_;
};

}  // namespace Classification
