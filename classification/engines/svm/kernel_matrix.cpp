/*
 * Works out kernel values in two steps: dot products or squared distances come from the feature
 * blocks, and ApplyKernel then turns them into kernel values in place. KernelMatrix keeps columns
 * of such values in a cache with a fixed budget of entries. A column moves to the end of `used_`
 * when asked for, is extended only where it is not yet valid, and loses its entries when others
 * need the room.
 */
#include "classification/engines/svm/kernel_matrix.h"

#include "frame/parallel.h"

namespace Classification {
namespace {

constexpr size_t kLanes = FeatureBlocks::kLanes;
constexpr double kEntriesPerMegabyte = (1 << 20) / sizeof(double);

// Relies on the order of the kernel constants: those from Gaussian on take squared distances,
// those before it dot products.
bool UsesDistances(const SVMKernelOptions& options) {
  return options.kernelType >= OVRA_KERNEL_GAUSSIAN;
}

// Low powers in extended precision, which rounds as well as pow does and is several times faster.
double Power(double base, int32_t degree) {
  // The loop would return the base itself for degree 0 or less, so those go to pow too.
  if (degree < 1 || degree > 8) return std::pow(base, degree);
  long double product = base;
  for (int i = 1; i < degree; ++i) product *= base;
  return double(product);
}

KERNEL bool HasInfinity(std::span<const double> values) {
  int64_t found = 0;
  for (const double value : values) found |= std::abs(value) == INFINITY;
  return found;
}

// Turns dot products or squared distances into kernel values.
void ApplyKernel(const SVMKernelOptions options, std::span<double> values) {
  // The minus sign is part of the divisor: with sigma 2 and a squared distance of 8, the exponent
  // is 8 / -8 = -1. A sigma of 0 is handled apart, as a distance of 0 would give 0 / 0.
  const double divisor = -2 * options.sigma * options.sigma;
  switch (options.kernelType) {
    case OVRA_KERNEL_LINEAR:
      break;
    case OVRA_KERNEL_POLYNOMIAL:
      for (double& v : values) v = Power(options.gamma * v + options.coefficient, options.degree);
      break;
    case OVRA_KERNEL_GAUSSIAN:
      for (double& v : values) v = options.sigma == 0 ? 0 : std::exp(v / divisor);
      break;
    case OVRA_KERNEL_RADIAL_BASIS:
      for (double& v : values) v = std::exp(-(options.gamma * v));
      break;
    default:
      throw kSvmBadKernelType;
  }
  ThrowUnless(!HasInfinity(values), kSvmBadOption);
}

double SquaredLength(Features x, FeatureRanges ranges) {
  double sum = 0;
  for (const FeatureRange& range : ranges) {
    for (size_t i = range.first; i < range.end; ++i) sum += x[i] * x[i];
  }
  return sum;
}

}  // namespace

void EvaluateKernel(const SVMKernelOptions& options, const FeatureBlocks& vectors, Features x,
                    size_t begin, size_t end, double* out) {
  if (UsesDistances(options)) {
    vectors.Distances(DistanceMetric::kL2, x, begin, end, out);
  } else {
    vectors.DotProducts(x, begin, end, out);
  }
  // The output is indexed by vector position, not from `begin`. Lanes past the last vector are
  // left out, so padding cannot raise the error for infinity.
  ApplyKernel(options, {out + begin, out + std::min(end, vectors.size())});
}

KernelMatrix::KernelMatrix(std::vector<Features> vectors, FeatureRanges ranges,
                           const SVMKernelOptions& options, bool spreadColumns)
    : options_(options),
      spreadColumns_(spreadColumns),
      vectors_(std::move(vectors)),
      blocks_(vectors_, ranges),
      diagonal_(FeatureBlocks::Padded(size())),
      unused_(size()),
      freeEntries_(
          std::max(size_t(options.cacheSize * kEntriesPerMegabyte), 2 * diagonal_.size())) {
  for (auto column = unused_.begin(); column != unused_.end(); ++column) columns_.push_back(column);
  // For distance kernels the diagonal stays 0, the distance of a vector from itself, which
  // ApplyKernel turns into 1 if sigma is not 0.
  if (!UsesDistances(options)) {
    for (size_t i = 0; i < size(); ++i) diagonal_[i] = SquaredLength(vectors_[i], ranges);
  }
  ApplyKernel(options, {diagonal_.data(), size()});
}

void KernelMatrix::Grow(CachedColumn& column, size_t length) {
  if (length <= column.entries.size()) return;
  const size_t more = length - column.entries.size();
  // Takes entries from the column unused for longest. Column has already moved the growing one to
  // the back, and the budget holds two full columns, so the one asked for just before survives.
  while (freeEntries_ < more) {
    freeEntries_ += used_.front().entries.size();
    used_.front() = {};
    unused_.splice(unused_.end(), used_, used_.begin());
  }
  freeEntries_ -= more;
  // Reserving the exact length keeps the memory in step with the count in `freeEntries_`.
  column.entries.reserve(length);
  column.entries.resize(length);
}

const double* KernelMatrix::Column(size_t i, size_t length) {
  CachedColumn& column = *columns_[i];
  // Splicing keeps list iterators valid, so `columns_` needs no update when a column changes
  // lists.
  used_.splice(used_.end(), column.entries.empty() ? unused_ : used_, columns_[i]);
  if (column.valid < length || column.entries.empty()) {
    // After a swap `valid` may lie inside a block, which is then worked out again from its start.
    // The end is at least one block, so a column in `used_` has entries even for length 0.
    const size_t begin = column.valid / kLanes * kLanes;
    const size_t end = FeatureBlocks::Padded(std::max<size_t>(length, 1));
    Grow(column, end);
    const size_t blockBytes = spreadColumns_ ? kLanes * blocks_.featureCount() * sizeof(double) : 0;
    const auto evaluate = [&](size_t first, size_t last) {
      EvaluateKernel(options_, blocks_, vectors_[i], begin + first * kLanes, begin + last * kLanes,
                     column.entries.data());
    };
    ParallelRows(int((end - begin) / kLanes), blockBytes, evaluate);
    column.valid = end;
  }
  return column.entries.data();
}

void KernelMatrix::SwapPositions(std::span<const Swap> swaps) {
  for (const auto& [low, high] : swaps) {
    std::swap(vectors_[low], vectors_[high]);
    std::swap(diagonal_[low], diagonal_[high]);
    std::swap(columns_[low], columns_[high]);
    blocks_.Swap(low, high);
  }
  for (CachedColumn& column : used_) {
    for (const auto& [low, high] : swaps) {
      if (high < column.valid) {
        std::swap(column.entries[low], column.entries[high]);
      } else {
        // The entry now due at `low` was never worked out, so the column is cut there. With 8
        // valid entries, swapping 3 and 10 leaves 3 valid.
        column.valid = std::min(column.valid, low);
      }
    }
  }
}

}  // namespace Classification
