/*
 * Folds one vector against many, 16 at a time, to get distances or dot products. The constructor
 * copies the chosen features so that the 16 values of one feature lie side by side, block after
 * block. Fold finds the first block asked for, and FoldBlocks then carries 16 sums through the
 * features in their order.
 */
#include "classification/engines/feature_blocks.h"

namespace Classification {
namespace {

constexpr size_t kLanes = FeatureBlocks::kLanes;

KERNEL_INLINE double AddProduct(double sum, double a, double b) { return sum + a * b; }

template <auto kStep>
KERNEL void FoldBlocks(const double* rows, std::span<const uint32_t> indices, const double* x,
                       std::span<double> out) {
  for (size_t first = 0; first < out.size(); first += kLanes) {
    // The sums stay local until a block is done and are then written as 16 values, so out.size()
    // must be a multiple of kLanes.
    double sums[kLanes] = {};
    for (const uint32_t index : indices) {
      const double value = x[index];
      LANES_ROLLED for (size_t i = 0; i < kLanes; ++i) sums[i] = kStep(sums[i], value, rows[i]);
      rows += kLanes;
    }
    std::copy_n(sums, kLanes, &out[first]);
  }
}

}  // namespace

FeatureBlocks::FeatureBlocks(std::span<const Features> vectors, FeatureRanges ranges)
    : size_(vectors.size()) {
  for (const FeatureRange& range : ranges) {
    for (uint32_t i = range.first; i < range.end; ++i) indices_.push_back(i);
  }
  // 20 vectors with 3 features fill 2 blocks of 3 rows. The 12 spare lanes stay zero, and what is
  // computed for them has no meaning.
  rows_.resize(Padded(size_) / kLanes * featureCount());
  for (size_t v = 0; v < size_; ++v) {
    for (size_t f = 0; f < featureCount(); ++f) At(v, f) = vectors[v][indices_[f]];
  }
}

// Only the stored vectors trade places, so a caller that keeps its own list in their order must
// swap there too.
void FeatureBlocks::Swap(size_t a, size_t b) {
  for (size_t f = 0; f < featureCount(); ++f) std::swap(At(a, f), At(b, f));
}

template <auto kStep>
void FeatureBlocks::Fold(Features x, size_t begin, size_t end, double* out) const {
  // Blocks have no gaps, so with 3 features the vector 16 starts at the double 48. This holds only
  // for a multiple of kLanes.
  const auto* first = reinterpret_cast<const double*>(rows_.data()) + begin * featureCount();
  // The indices are those of the full vector, so x must hold all features and not just the kept
  // ones.
  FoldBlocks<kStep>(first, indices_, x.data(), {out + begin, out + end});
}

void FeatureBlocks::Distances(DistanceMetric metric, Features x, size_t begin, size_t end,
                              double* out) const {
  using enum DistanceMetric;
  switch (metric) {
    case kL1Relative:
      return Fold<Accumulate<kL1Relative>>(x, begin, end, out);
    case kLInfinity:
      return Fold<Accumulate<kLInfinity>>(x, begin, end, out);
    case kL1:
      return Fold<Accumulate<kL1>>(x, begin, end, out);
    case kL2:
      return Fold<Accumulate<kL2>>(x, begin, end, out);
    case kNone:
      return std::fill(out + begin, out + end, 0.0);
  }
}

void FeatureBlocks::DotProducts(Features x, size_t begin, size_t end, double* out) const {
  Fold<AddProduct>(x, begin, end, out);
}

}  // namespace Classification
