// Both directions work on strips of columns and on bands of kLanes rows, one batch wide. The first
// pass leaves its results transposed, so that the second one runs in place on contiguous memory.
// The spectrum of a real image is symmetric: only its rows 0 to height / 2 are computed.
#include "frequency/image_fft.h"

#include <algorithm>
#include <memory>
#include <utility>
#include <vector>

#include "frame/parallel.h"
#include "frequency/complex_image.h"
#include "frequency/fft_plan.h"
#include "frequency/tiles.h"
#include "platform/services/images/pixel_buffer.h"
#include "platform/services/images/pixel_types.h"

namespace Fourier {
namespace {

constexpr int kRowsAhead = 16;  // of a strip, to prefetch

// Uninitialised memory for one call.
class Batches {
 public:
  explicit Batches(size_t count) {
    if (count * sizeof(Batch) < kLargestReused) {
      reused_ = std::make_unique_for_overwrite<Batch[]>(count);
    } else {
      mapped_ = PixelBuffer(count * sizeof(Batch));
    }
  }
  Batch* get() const { return reused_ ? reused_.get() : reinterpret_cast<Batch*>(mapped_.data()); }

 private:
  // The heap keeps a freed block up to about this size. Larger ones are mapped as those of images
  // are, since huge pages are much cheaper.
  static constexpr size_t kLargestReused = size_t{31} << 20;

  std::unique_ptr<Batch[]> reused_;
  PixelBuffer mapped_;
};

// What the two passes over an image of pixels T share.
template <class T>
struct Passes {
  static constexpr int kStripWidth = kPixelsPerBatch<T>;

  Passes(int imageWidth, int imageHeight)
      : width(imageWidth),
        height(imageHeight),
        rowPlan(AcquireFFTPlan(width)),
        columnPlan(AcquireFFTPlan(height)) {}

  const int width, height;
  const std::shared_ptr<const FFTPlan> rowPlan, columnPlan;
  const int rows = kIsReal<T> ? height / 2 + 1 : height;  // of the spectrum, to be transformed
  const int bands = DivideRoundingUp(rows, kLanes), strips = DivideRoundingUp(width, kStripWidth);
  const size_t paddedWidth = size_t(strips) * kStripWidth;

  // The row of the opposite frequency, or `v` itself.
  KERNEL_INLINE int Opposite(int v) const { return v == 0 ? 0 : height - v; }
};

// Calls body(i, work) once for each i below `count`, on all cores, with `workSize` batches for its
// own use.
template <class Body>
void ForEachLine(int count, const FFTPlan& plan, size_t workSize, const Body& body) {
  constexpr size_t kCostOfElement = 4 * sizeof(Batch);  // as bytes moved
  std::vector<uint8_t> done(count);
  ParallelRowsApart(count, plan.length() * kCostOfElement, [&](int begin, int end) {
    const Batches work(workSize);
    for (int i = begin; i < end; ++i)
      if (!std::exchange(done[i], true)) body(i, work.get());
  });
}

template <class T>
KERNEL void LoadStrip(Plane<const T> image, int left, Batch* column) {
  for (int y = 0; y < image.height; ++y) {
    Prefetch(&image(left, std::min(y + kRowsAhead, image.height - 1)));
    LoadPixels(&image(left, y), image.width - left, column[y]);
  }
}

// Hands a transformed strip to all bands; `out` is its place in the first one.
template <class T>
KERNEL void SpreadStrip(const Passes<T>& passes, const Batch* column, Batch* out) {
  const int* positions = passes.columnPlan->positions();
  for (int top = 0; top < passes.rows; top += kLanes, out += passes.paddedWidth) {
    if (top + kLanes < passes.rows) Prefetch(out + passes.paddedWidth, passes.kStripWidth);
    if constexpr (kIsReal<T>) {
      // Z, the transform of a + i b, gives 2 A = Z[v] + conj Z[-v], 2 i B = Z[v] - conj Z[-v].
      Batch a[kLanes], b[kLanes];
      for (int j = 0; j < kLanes; ++j) {
        const int v = std::min(top + j, passes.rows - 1);
        const Batch &z = column[positions[v]], &opposite = column[positions[passes.Opposite(v)]];
        FOR_LANES(lane) {
          a[j].Set(lane, (z[lane] + Conj(opposite[lane])) * 0.5);
          b[j].Set(lane, TimesI(Conj(opposite[lane]) - z[lane]) * 0.5);
        }
      }
      Transpose(a, out);
      Transpose(b, out + kLanes);
    } else {
      TransposeResults(column, positions, top, passes.rows, out);
    }
  }
}

// `rows` are those of one band.
KERNEL void StoreBand(const Batch* band, const int* positions, Plane<Complex_struct> rows) {
  const auto unchanged = [](Value value) { return value; };
  for (int left = 0; left < rows.width; left += kLanes) {
    Batch tile[kLanes];
    TransposeResults(band, positions, left, rows.width, tile);
    for (int j = 0; j < rows.height; ++j)
      StorePixels(tile[j], unchanged, &rows(left, j), rows.width - left);
  }
}

// F(-u, -v) = conj F(u, v).
KERNEL void MirrorRow(const Complex_struct* row, int width, Complex_struct* opposite) {
  constexpr uint64_t kSignOfImaginary = uint64_t{1} << 63;
  const auto mirror = [&](int from, int to) {
    uint64_t bits;  // as one word a pixel, the reversal vectorises
    std::memcpy(&bits, row + from, sizeof bits);
    bits ^= kSignOfImaginary;
    std::memcpy(opposite + to, &bits, sizeof bits);
  };
  mirror(0, 0);
  LANES for (int u = 1; u < width; ++u) mirror(width - u, u);
}

template <class T>
void ImageFFTForward(Plane<const T> image, Plane<Complex_struct> spectrum) {
  const Passes<T> passes(image.width, image.height);
  const FFTPlan &rowPlan = *passes.rowPlan, &columnPlan = *passes.columnPlan;
  const Batches bands(passes.bands * passes.paddedWidth);

  const size_t workSize = image.height + columnPlan.scratchSize();
  ForEachLine(passes.strips, columnPlan, workSize, [&](int strip, Batch* column) {
    const int left = strip * passes.kStripWidth;
    LoadStrip(image, left, column);
    columnPlan.Transform(column, /*scratch=*/column + image.height);
    SpreadStrip(passes, column, bands.get() + left);
  });
  ForEachLine(passes.bands, rowPlan, rowPlan.scratchSize(), [&](int index, Batch* scratch) {
    Batch* const band = bands.get() + index * passes.paddedWidth;
    const int top = index * kLanes, bottom = top + std::min(kLanes, passes.rows - top);
    rowPlan.Transform(band, scratch);
    StoreBand(band, rowPlan.positions(), spectrum.rows(top, bottom));
    for (int v = top; kIsReal<T> && v < bottom; ++v) {
      if (passes.Opposite(v) != v)
        MirrorRow(spectrum.row(v), image.width, spectrum.row(passes.Opposite(v)));
    }
  });
}

// The inverse runs as the forward transform of the conjugate, which this loads.
//
// For a real image, row v is to give the real parts and the opposite row the imaginary ones. Those
// come from the symmetric part of the one and the antisymmetric part of the other, so one transform
// of their combination replaces two.
template <class T>
KERNEL void LoadBand(const Passes<T>& passes, Plane<const Complex_struct> spectrum, int top,
                     Batch* band) {
  const int width = spectrum.width;
  for (int left = 0; left < width; left += kLanes) {
    Batch tile[kLanes];
    for (int j = 0; j < kLanes; ++j) {
      const int v = std::min(top + j, passes.rows - 1);
      const Complex_struct *row = spectrum.row(v), *opposite = spectrum.row(passes.Opposite(v));
      LoadPixels(row + left, width - left, tile[j]);
      if constexpr (kIsReal<T>) {
        Batch below, rowBack, belowBack;
        LoadPixels(opposite + left, width - left, below);
        LoadNegativeFrequencies(row, left, width, rowBack);
        LoadNegativeFrequencies(opposite, left, width, belowBack);
        FOR_LANES(lane) {
          const Value mirrored = rowBack[lane] + belowBack[lane];
          tile[j].Set(lane, (Conj(tile[j][lane] - below[lane]) + mirrored) * 0.5);
        }
      } else {
        FOR_LANES(lane) tile[j].Set(lane, Conj(tile[j][lane]));
      }
    }
    Transpose(tile, band + left);
  }
}

// Hands a transformed band to all strips, beginning with `column`.
template <class T>
KERNEL void SpreadBand(const Passes<T>& passes, const Batch* band, int top, Batch* column) {
  const int* positions = passes.rowPlan->positions();
  const int count = std::min(kLanes, passes.rows - top);
  for (int left = 0; left < passes.width; left += passes.kStripWidth, column += passes.height) {
    if (left + passes.kStripWidth < passes.width) {
      Prefetch(column + passes.height + top, count);
      if (kIsReal<T>) Prefetch(column + passes.height + passes.Opposite(top + count - 1), count);
    }
    Batch a[kLanes];
    TransposeResults(band, positions, left, passes.width, a);
    if constexpr (kIsReal<T>) {
      // Two symmetric columns travel as A + i B and come out as the real and the imaginary part.
      Batch b[kLanes];
      TransposeResults(band, positions, left + kLanes, passes.width, b);
      for (int j = 0; j < count; ++j) {
        Batch &z = column[top + j], &opposite = column[passes.Opposite(top + j)];
        if (&z == &opposite) {
          FOR_LANES(lane) z.Set(lane, {a[j][lane].re, b[j][lane].re});
          continue;
        }
        FOR_LANES(lane) {
          z.Set(lane, a[j][lane] + TimesI(b[j][lane]));
          opposite.Set(lane, Conj(a[j][lane]) + TimesI(Conj(b[j][lane])));
        }
      }
    } else {
      std::copy_n(a, count, column + top);
    }
  }
}

template <class T>
KERNEL void StoreStrip(const Batch* column, const int* positions, Plane<T> image, int left) {
  const double pixels = double(image.width) * image.height;
  // A complex result is conjugated back; unlike a negation, 0 - im leaves no -0.
  const auto scaled = [pixels](Value value) {
    return Value{value.re / pixels, (kIsReal<T> ? value.im : 0 - value.im) / pixels};
  };
  for (int y = 0; y < image.height; ++y) {
    Prefetch(&image(left, std::min(y + kRowsAhead, image.height - 1)));
    StorePixels(column[positions[y]], scaled, &image(left, y), image.width - left);
  }
}

template <class T>
void ImageFFTInverse(Plane<const Complex_struct> spectrum, Plane<T> image) {
  const Passes<T> passes(image.width, image.height);
  const FFTPlan &rowPlan = *passes.rowPlan, &columnPlan = *passes.columnPlan;
  const Batches strips(size_t(passes.strips) * image.height);

  const size_t workSize = passes.paddedWidth + rowPlan.scratchSize();
  ForEachLine(passes.bands, rowPlan, workSize, [&](int index, Batch* band) {
    LoadBand(passes, spectrum, index * kLanes, band);
    rowPlan.Transform(band, /*scratch=*/band + passes.paddedWidth);
    SpreadBand(passes, band, index * kLanes, strips.get());
  });
  ForEachLine(passes.strips, columnPlan, columnPlan.scratchSize(), [&](int strip, Batch* scratch) {
    Batch* const column = strips.get() + size_t(strip) * image.height;
    columnPlan.Transform(column, scratch);
    StoreStrip(column, columnPlan.positions(), image, strip * passes.kStripWidth);
  });
}

constexpr bool IsTransformable(uint32_t type) {
  return IsOneOf<PixelU8, PixelI16, PixelFloat32, PixelComplex>(type);
}

void CheckDestination(const GRImage_struct* source, const GRImage_struct* destination) {
  ThrowUnless(destination, kNullPointer);
  ThrowUnless(destination != source, kSourceIsDestination);
}

// Sizes the destination and calls body(P{}) for `type`.
template <class Body>
void RunTransform(const GRImage_struct* source, GRImage_struct* destination, uint32_t type,
                  const Body& body) {
  ThrowIfError(ResizeImage(destination, source->width, source->height));
  ThrowUnless(HasPixels(source), kNotAnImage);
  ForPixelType<PixelU8, PixelI16, PixelFloat32, PixelComplex>(type, body);
}

}  // namespace
}  // namespace Fourier

Status FFTImpl(const GRImage_struct* source, GRImage_struct* destination) {
  using namespace Fourier;
  return StatusOf([&] {
    ThrowUnless(IsTransformable(source->type), kTypeNotSupported);
    CheckDestination(source, destination);
    RequireComplex(destination);
    RunTransform(source, destination, source->type, [&]<class P>(P) {
      ImageFFTForward(PixelsOf<P>(source), WritablePixelsOf<PixelComplex>(destination));
    });
  });
}

Status InverseFFTImpl(const GRImage_struct* source, GRImage_struct* destination) {
  using namespace Fourier;
  return StatusOf([&] {
    RequireComplex(source);
    CheckDestination(source, destination);
    ThrowUnless(IsTransformable(destination->type), kTypeNotSupported);
    RunTransform(source, destination, destination->type, [&]<class P>(P) {
      ImageFFTInverse(PixelsOf<PixelComplex>(source), WritablePixelsOf<P>(destination));
    });
  });
}
