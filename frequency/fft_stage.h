// One step of the decimation in frequency: it splits a transform into `radix` shorter ones.
#pragma once

#include <cstddef>
#include <memory>
#include <vector>

#include "frequency/batch.h"
#include "frequency/fft_plan.h"

namespace Fourier {

struct FFTStage {
  // `radix` is 4, 8 or a prime.
  FFTStage(int radix, int span);

  size_t length() const { return size_t(radix) * span; }

  // Splits each of the `count` sequences of length() elements that follow one another in `data`.
  // The transform of a sequence's part j will be its frequencies j, j + radix, j + 2 radix, ...
  void Run(Batch* data, size_t count, Batch* scratch) const { pass(*this, data, count, scratch); }

  int radix;
  int span;  // the length of a part
  void (*pass)(const FFTStage&, Batch* data, size_t count, Batch* scratch);
  size_t scratchSize = 0;
  std::vector<Value> twiddles;  // exp(-2 pi i j k / length()) at k * radix + j
  std::vector<Value> roots;     // exp(-2 pi i j / radix); for a large prime, the chirp

  // A large prime is transformed as a convolution with the conjugate of a chirp, of a length that
  // has only small factors.
  std::unique_ptr<const FFTPlan> convolution;
  std::vector<Value> chirpSpectrum;  // divided by its length
};

}  // namespace Fourier
