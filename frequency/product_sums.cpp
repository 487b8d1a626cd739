#include "frequency/product_sums.h"

#include <bit>
#include <cmath>
#include <vector>

#include "frame/parallel.h"
#include "frequency/fft_plan.h"
#include "frequency/tiles.h"
#include "platform/services/runtime/large_lists.h"

using namespace Fourier;

namespace {

constexpr int kColumns = kPixelsPerBatch<uint8_t>;

// Columns are cut into pieces that overlap by the pattern's height. Longer ones do less work twice
// and take more memory; only speed depends on them.
int PieceLength(int patternHeight) {
  constexpr int kShortest = 256, kTall = 512;
  const int64_t least = int64_t{patternHeight} * (patternHeight < kTall ? 4 : 2);
  ThrowUnless(least <= 1 << 30, kOutOfMemory);
  return int(std::bit_ceil(uint32_t(std::max<int64_t>(least, kShortest))));
}

int WholeBatches(int columns) { return DivideRoundingUp(columns, kColumns) * kColumns; }

// The frequencies 0 to length / 2 of each column; the others are their conjugates.
struct Spectra {
  Spectra(int length, int columns)
      : width(WholeBatches(columns)), re(size_t(length / 2 + 1) * width), im(re.size()) {}

  int width;
  LargeVector<double> re, im;
};

// Two columns share a lane, as the real and the imaginary parts of Z = A + i B: then
// 2 A = Z[v] + conj Z[-v] and 2 i B = Z[v] - conj Z[-v].
KERNEL void StoreFrequencies(const Batch* column, const int* positions, int length, double* re,
                             double* im, int step) {
  for (int v = 0; v <= length / 2; ++v, re += step, im += step) {
    const Batch &z = column[positions[v]], &opposite = column[positions[v ? length - v : 0]];
    FOR_LANES(lane) {
      const Value a = (z[lane] + Conj(opposite[lane])) * 0.5;
      const Value b = TimesI(Conj(opposite[lane]) - z[lane]) * 0.5;
      re[lane] = a.re, im[lane] = a.im;
      re[kLanes + lane] = b.re, im[kLanes + lane] = b.im;
    }
  }
}

KERNEL void LoadFrequencies(const double* re, const double* im, int step, int length,
                            Batch* column) {
  for (int v = 0; v <= length / 2; ++v, re += step, im += step) {
    Batch &z = column[v], &opposite = column[v ? length - v : 0];
    FOR_LANES(lane) {
      const Value a{re[lane], im[lane]}, b{re[kLanes + lane], im[kLanes + lane]};
      opposite.Set(lane, Conj(a) + TimesI(Conj(b)));
      z.Set(lane, a + TimesI(b));
    }
  }
}

// Calls body(column, left) for each batch of columns, on all cores. `column` has room for a piece.
template <class Body>
void ForEachBatch(int width, const FFTPlan& plan, const Body& body) {
  constexpr size_t kCostOfElement = 4 * sizeof(Batch);  // as bytes moved
  ParallelRowsApart(DivideRoundingUp(width, kColumns), plan.length() * kCostOfElement,
                    [&](int begin, int end) {
                      std::vector<Batch> column(plan.length() + plan.scratchSize());
                      for (int i = begin; i < end; ++i) body(column.data(), i * kColumns);
                    });
}

void TransformColumns(Plane<const uint8_t> pixels, const FFTPlan& plan, Spectra& spectra) {
  const int length = plan.length();
  ForEachBatch(pixels.width, plan, [&](Batch* column, int left) {
    for (int y = 0; y < pixels.height; ++y)
      LoadPixels(&pixels(left, y), pixels.width - left, column[y]);
    std::fill(column + pixels.height, column + length, Batch{});
    plan.Transform(column, /*scratch=*/column + length);
    StoreFrequencies(column, plan.positions(), length, &spectra.re[left], &spectra.im[left],
                     spectra.width);
  });
}

// The transform of a spectrum's conjugate is the real sequence, times the length.
void TransformBack(const Spectra& conjugates, const FFTPlan& plan, Plane<double> sums) {
  const int length = plan.length();
  ForEachBatch(sums.width, plan, [&](Batch* column, int left) {
    LoadFrequencies(&conjugates.re[left], &conjugates.im[left], conjugates.width, length, column);
    plan.Transform(column, /*scratch=*/column + length);
    const int count = std::min(kColumns, sums.width - left);
    for (int y = 0; y < sums.height; ++y) {
      const double* const values = column[plan.positions()[y]].parts;
      for (int x = 0; x < count; ++x) sums(left + x, y) = std::nearbyint(values[x] / length);
    }
  });
}

// At one frequency, the conjugates of the sums take the place of the image's first columns: sum of
// conj image(x + i) * pattern(i).
KERNEL void SumRow(double* imageRe, double* imageIm, int width, const double* patternRe,
                   const double* patternIm, int patternWidth) {
  for (int left = 0; left < width; left += kColumns) {
    double sumRe[kColumns] = {}, sumIm[kColumns] = {};
    for (int i = 0; i < patternWidth; ++i) {
      const double *const a = imageRe + left + i, *const b = imageIm + left + i;
      const double c = patternRe[i], d = patternIm[i];
      LANES_ROLLED for (int x = 0; x < kColumns; ++x) {
        sumRe[x] += a[x] * c + b[x] * d;
        sumIm[x] += a[x] * d - b[x] * c;
      }
    }
    LANES_ROLLED for (int x = 0; x < kColumns; ++x) imageRe[left + x] = sumRe[x];
    LANES_ROLLED for (int x = 0; x < kColumns; ++x) imageIm[left + x] = sumIm[x];
  }
}

}  // namespace

void SumProducts(Plane<const uint8_t> pixels, Plane<const uint8_t> pattern, Plane<double> sums) {
  const auto plan = AcquireFFTPlan(PieceLength(pattern.height));
  const int length = plan->length(), width = WholeBatches(sums.width);
  Spectra ofPattern(length, pattern.width), ofImage(length, width + pattern.width);
  TransformColumns(pattern, *plan, ofPattern);
  for (int top = 0, height; top < sums.height; top += height) {
    height = std::min(length - pattern.height + 1, sums.height - top);
    TransformColumns(pixels.rows(top, top + height + pattern.height - 1), *plan, ofImage);
    const size_t cost = size_t(width) * pattern.width;
    ParallelRows(length / 2 + 1, cost, [&](int begin, int end) {
      for (size_t v = begin; v < size_t(end); ++v) {
        SumRow(&ofImage.re[v * ofImage.width], &ofImage.im[v * ofImage.width], width,
               &ofPattern.re[v * ofPattern.width], &ofPattern.im[v * ofPattern.width],
               pattern.width);
      }
    });
    TransformBack(ofImage, *plan, sums.rows(top, top + height));
  }
}
