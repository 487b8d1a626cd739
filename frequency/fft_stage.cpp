#include "frequency/fft_stage.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <new>
#include <numbers>

#include "frequency/codelets.h"

namespace Fourier {
namespace {

// Above it the convolution is faster than the direct sum.
constexpr int kLargestDirectPrime = 61;

// exp(-2 pi i k / n), exact on the axes. Extended precision also keeps it from depending on the
// processor, by which the C library chooses its double-precision sine.
Value Root(int64_t k, int64_t n) {
  const int64_t quarters = 4 * (k % n);
  const long double angle = std::numbers::pi_v<long double> / 2 * (quarters % n) / n;
  Value root{double(std::cos(angle)), double(std::sin(angle))};
  for (int64_t turn = quarters / n; turn > 0; --turn) root = TimesI(root);
  return Conj(root);
}

template <int Radix, bool Twiddled>
KERNEL void CodeletPass(const FFTStage& stage, Batch* data, size_t count, Batch* /*scratch*/) {
  const size_t span = Twiddled ? stage.span : 1;
  Value roots[Radix];
  std::copy_n(stage.roots.data(), Radix, roots);
  for (; count > 0; --count, data += Radix * span) {
    const Value* twiddles = stage.twiddles.data();
    for (size_t k = 0; k < span; ++k, twiddles += Radix) {
      FOR_LANES(lane) {
        Value x[Radix];
        UNROLLED for (int j = 0; j < Radix; ++j) x[j] = data[k + j * span][lane];
        Codelet(x, roots);
        UNROLLED for (int j = 0; j < Radix; ++j) {
          data[k + j * span].Set(lane, Twiddled && j > 0 ? x[j] * twiddles[j] : x[j]);
        }
      }
    }
  }
}

// The rule of the odd codelets, for a length that is not known when compiling.
KERNEL void DirectTransform(const FFTStage& stage, Batch* data, Batch* scratch) {
  const int n = stage.radix;
  const size_t span = stage.span;
  const Value* roots = stage.roots.data();
  scratch[0] = data[0];
  for (int j = 1; j <= n / 2; ++j) {
    FOR_LANES(lane) {
      const Value a = data[j * span][lane], b = data[(n - j) * span][lane];
      scratch[j].Set(lane, a + b);
      scratch[n - j].Set(lane, a - b);
      data[0].Set(lane, data[0][lane] + (a + b));
    }
  }
  for (int k = 1; k <= n / 2; ++k) {
    Batch cosines = scratch[0], sines{};
    for (int j = 1, power = 0; j <= n / 2; ++j) {
      power += power + k < n ? k : k - n;  // j k mod n
      const Value root = roots[power];
      FOR_LANES(lane) {
        cosines.Set(lane, cosines[lane] + scratch[j][lane] * root.re);
        sines.Set(lane, sines[lane] + scratch[n - j][lane] * root.im);
      }
    }
    FOR_LANES(lane) {
      data[k * span].Set(lane, cosines[lane] + TimesI(sines[lane]));
      data[(n - k) * span].Set(lane, cosines[lane] - TimesI(sines[lane]));
    }
  }
}

// With the chirp c[j] = exp(-pi i j^2 / n), X[k] = c[k] * sum of x[j] c[j] conj(c[k - j]).
KERNEL void ChirpTransform(const FFTStage& stage, Batch* data, Batch* scratch) {
  const FFTPlan& plan = *stage.convolution;
  const int n = stage.radix, padded = plan.length();
  const size_t span = stage.span;
  const int* positions = plan.positions();
  Batch* const signal = scratch;
  Batch* const product = scratch + padded;

  Batch total{};  // summed plainly, frequency 0 of whole or real numbers stays whole or real
  for (int j = 0; j < n; ++j) {
    const Value chirp = stage.roots[j];
    FOR_LANES(lane) {
      signal[j].Set(lane, data[j * span][lane] * chirp);
      total.Set(lane, total[lane] + data[j * span][lane]);
    }
  }
  std::fill(signal + n, signal + padded, Batch{});
  plan.Transform(signal, nullptr);
  for (int k = 0; k < padded; ++k) {
    const Batch& from = signal[positions[k]];
    const Value factor = stage.chirpSpectrum[k];
    FOR_LANES(lane) product[k].Set(lane, Conj(from[lane] * factor));
  }
  plan.Transform(product, nullptr);
  data[0] = total;
  for (int k = 1; k < n; ++k) {
    const Batch& from = product[positions[k]];
    const Value chirp = stage.roots[k];
    FOR_LANES(lane) data[k * span].Set(lane, Conj(from[lane]) * chirp);
  }
}

KERNEL void PrimePass(const FFTStage& stage, Batch* data, size_t count, Batch* scratch) {
  const size_t radix = stage.radix, span = stage.span;
  for (; count > 0; --count, data += stage.length()) {
    for (size_t k = 0; k < span; ++k) {
      if (stage.convolution) {
        ChirpTransform(stage, data + k, scratch);
      } else {
        DirectTransform(stage, data + k, scratch);
      }
      for (size_t j = 1; k > 0 && j < radix; ++j) {
        const Value twiddle = stage.twiddles[k * radix + j];
        Batch& element = data[k + j * span];
        FOR_LANES(lane) element.Set(lane, element[lane] * twiddle);
      }
    }
  }
}

// False if the stage's radix is none of those listed.
template <int... Radices>
bool BindCodelet(FFTStage& stage) {
  const auto bind = [&](int radix, auto twiddled, auto last) {
    if (stage.radix == radix) stage.pass = stage.span > 1 ? twiddled : last;
    return stage.radix == radix;
  };
  return (bind(Radices, CodeletPass<Radices, true>, CodeletPass<Radices, false>) || ...);
}

// The first length from `least` on that is a power of two times 1, 3, 5 or 9.
int FastLength(int least) {
  int64_t best = INT32_MAX;
  for (int64_t length : {1, 3, 5, 9}) {
    while (length < least) length *= 2;
    best = std::min(best, length);
  }
  return int(best);
}

void PrepareConvolution(FFTStage& stage) {
  const int n = stage.radix;
  if (n > 1 << 29) throw std::bad_alloc();  // the padded length must be an int
  stage.convolution = std::make_unique<FFTPlan>(FastLength(2 * n - 1));
  const FFTPlan& plan = *stage.convolution;
  const int padded = plan.length();
  std::vector<Batch> chirp(padded);
  for (int64_t j = 0; j < n; ++j) {
    stage.roots.push_back(Root(j * j, 2 * n));
    chirp[j].Set(0, Conj(stage.roots[j]));
    chirp[(padded - j) % padded] = chirp[j];
  }
  plan.Transform(chirp.data(), nullptr);
  for (int k = 0; k < padded; ++k)
    stage.chirpSpectrum.push_back(chirp[plan.positions()[k]][0] * (1.0 / padded));
  stage.scratchSize = 2 * size_t(padded);
}

}  // namespace

FFTStage::FFTStage(int radixOfStage, int spanOfStage)
    : radix(radixOfStage), span(spanOfStage), pass(PrimePass) {
  for (int k = 0; k < span; ++k)
    for (int j = 0; j < radix; ++j) twiddles.push_back(Root(j * k, radix * span));
  if (radix > kLargestDirectPrime) {
    PrepareConvolution(*this);
    return;
  }
  for (int j = 0; j < radix; ++j) roots.push_back(Root(j, radix));
  if (!BindCodelet<2, 3, 4, 5, 7, 8, 11, 13>(*this)) scratchSize = radix;
}

}  // namespace Fourier
