// The one-dimensional discrete Fourier transform of any length, in double precision.
#pragma once

#include <cstddef>
#include <memory>
#include <vector>

#include "frequency/batch.h"

namespace Fourier {
struct FFTStage;
}

// All that depends on the length alone. A plan never changes, so any number of threads may use it.
class FFTPlan {
 public:
  explicit FFTPlan(int length);  // at least 1
  ~FFTPlan();

  int length() const { return int(positions_.size()); }
  size_t scratchSize() const { return scratchSize_; }  // in batches; may be 0

  // X[k] = sum of x[j] exp(-2 pi i j k / length), unscaled, in every lane and in place. X[k] is
  // left in data[positions()[k]]: callers copy the result anyway, and sort it for free on the way.
  // The inverse is the conjugate of the transform of the conjugate, divided by the length.
  void Transform(Fourier::Batch* data, Fourier::Batch* scratch) const;
  const int* positions() const { return positions_.data(); }

 private:
  std::vector<Fourier::FFTStage> stages_;  // one for each factor of the length
  std::vector<int> positions_;
  size_t scratchSize_ = 0;
};

// The plan of that length, built where none is kept. This takes a lock, and a transform none.
std::shared_ptr<const FFTPlan> AcquireFFTPlan(int length);

// For shut-down. A plan that is in use lives until its transform has ended.
void ClearFFTPlanCache();
