/*
 * Edits complex spectra without transforming them: weighting by frequency, clearing by ellipses at
 * the corners, exchanging quadrants and conjugating. The weights and ellipses take frequency 0 to
 * be at pixel (0, 0), so low frequencies lie at the four corners and high ones in the middle. Each
 * entry point hands its filter to RunFilter, which checks the source and prepares the destination.
 * The filters then work on rows in parallel and must give the same result when the output is the
 * input.
 */
#include "frequency/spectrum_filters.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "frame/parallel.h"
#include "frequency/complex_image.h"

namespace {

// The filter is not called for an image without pixels, so it may count on at least one row and
// column.
template <class Filter>
Status RunFilter(const GRImage_struct* source, GRImage_struct* destination, const Filter& filter) {
  return StatusOf([&] {
    RequireComplex(source);
    const ComplexPixels out = PrepareComplexDestination(source, destination);
    if (!out.empty()) filter(PixelsOf<PixelComplex>(source), out);
  });
}

template <class Body>
void ForEachRow(int rows, int pixelsMoved, const Body& body) {
  // The cost is in bytes read and written: a row of 1000 pixels of 8 bytes counts as 16000.
  ParallelRows(rows, 2 * sizeof(Complex_struct) * pixelsMoved, [&](int begin, int end) {
    for (int y = begin; y < end; ++y) body(y);
  });
}

// Pixels `begin` to `end` - 1 of a row; nothing to do in place.
void CopySpan(const Complex_struct* from, Complex_struct* to, int begin, int end) {
  // std::copy may not write to the start of its own source, hence the comparison of the rows. An
  // end at or before the beginning is a valid empty span, which wide ellipses produce.
  if (from != to && begin < end) std::copy(from + begin, from + end, to + begin);
}

void ClearSpan(Complex_struct* row, int begin, int end) {
  if (begin < end) std::fill(row + begin, row + end, Complex_struct{});
}

// At most size / 2. An axis of one pixel has no frequencies to tell apart, and weakens nothing.
float Ramp(int position, int size, Frequencies weakened) {
  // Without this, the distance would be 0 and, as a factor of each product, would clear the whole
  // image.
  if (size == 1) return 1;
  // Of 8 positions, weakening the high frequencies gives 4 3 2 1 0 1 2 3, and weakening the low
  // ones 0 1 2 3 3 2 1 0.
  return float(weakened == Frequencies::kHigh ? std::abs(position - size / 2)
                                              : std::min(position, size - 1 - position));
}

void Attenuate(ConstComplexPixels in, ComplexPixels out, Frequencies weakened) {
  // An upper bound for the product of two ramps, so that no factor exceeds 1. An axis of one pixel
  // counts as 1, like its ramp.
  const float area = float(std::max(1, in.height / 2)) * float(std::max(1, in.width / 2));
  std::vector<float> columns(in.width);
  for (int x = 0; x < in.width; ++x) columns[x] = Ramp(x, in.width, weakened);
  // A single pixel is frequency 0, the lowest.
  if (in.width == 1 && in.height == 1 && weakened == Frequencies::kLow) columns[0] = 0;
  ForEachRow(in.height, in.width, [&](int y) {
    const auto weaken = [ofRow = Ramp(y, in.height, weakened) / area](const Complex_struct& pixel,
                                                                      float ofColumn) {
      const float factor = ofColumn * ofRow;
      return Complex_struct{factor * pixel.real, factor * pixel.imaginary};
    };
    MapPixels(out.rows(y, y + 1), weaken, in.rows(y, y + 1), Plane<const float>{columns.data()});
  });
}

struct QuarterEllipse {
  int radiusX, radiusY;

  // `y` is at most radiusY.
  int WidthAt(int y) const {
    // Avoids 0 / 0. Only TruncateLow gets here with such a radius, and then clears one pixel at
    // each end of the row.
    if (radiusY == 0) return 0;
    const auto square = [](double value) { return value * value; };
    return int(std::sqrt((1 - square(y) / square(radiusY)) * square(radiusX)));
  }
};

// Keeps the inside of the ellipses; their radii and their width in each row are rounded down.
void TruncateHigh(ConstComplexPixels in, ComplexPixels out, double percentage) {
  const int width = in.width, height = in.height;
  const QuarterEllipse corner{int(width * percentage / 200), int(height * percentage / 200)};
  ForEachRow(height, width, [&](int y) {
    // Differs from the distance to the nearer edge only at 100 percent of an even height: row 2 of
    // 4 counts as 2, not 1, and keeps nothing.
    const int fromEdge = y <= corner.radiusY ? y : height - 1 - y;
    // For 100 x 100 pixels at 50 percent both radii are 25: row 0 keeps 25 pixels at each end, row
    // 10 keeps sqrt(525), cut to 22, and row 25 none.
    const int kept = fromEdge < corner.radiusY ? corner.WidthAt(fromEdge) : 0;
    CopySpan(in.row(y), out.row(y), 0, kept);
    ClearSpan(out.row(y), kept, width - kept);
    CopySpan(in.row(y), out.row(y), width - kept, width);
  });
}

// Clears the ellipses with their outlines; the radii are rounded, halves downward.
void TruncateLow(ConstComplexPixels in, ComplexPixels out, double percentage) {
  const int width = in.width, height = in.height;
  const auto radius = [&](int size) { return int(std::ceil(size * percentage / 200 - 0.5)); };
  const QuarterEllipse corner{radius(width), radius(height)};
  ForEachRow(height, width, [&](int y) {
    const int fromEdge = std::min(y, height - 1 - y);
    // One more, for the outline: even at 0 percent the four corner pixels are cleared, frequency 0
    // among them. At 100 percent of 4 columns, row 0 clears 3 from each end; these spans overlap
    // and the copy between them is empty.
    const int cleared = fromEdge <= corner.radiusY ? corner.WidthAt(fromEdge) + 1 : 0;
    ClearSpan(out.row(y), 0, cleared);
    CopySpan(in.row(y), out.row(y), cleared, width - cleared);
    ClearSpan(out.row(y), width - cleared, width);
  });
}

// outA = b and outB = a, where the outputs may be the inputs.
KERNEL void Exchange(const Complex_struct* a, const Complex_struct* b, Complex_struct* outA,
                     Complex_struct* outB, int count) {
  LANES for (int x = 0; x < count; ++x) {
    // Both are read before either is written, since outA may be a and outB may be b.
    const Complex_struct fromA = a[x], fromB = b[x];
    outA[x] = fromB;
    outB[x] = fromA;
  }
}

void FlipFrequencies(ConstComplexPixels in, ComplexPixels out) {
  const int middleX = in.width / 2, middleY = in.height / 2;
  // Each step moves two rows, hence twice the width as its cost.
  ForEachRow(middleY, 2 * in.width, [&](int upper) {
    const int lower = upper + middleY;
    // Halves are rounded down: of 5 columns, 0 and 1 change places with 2 and 3 while 4 stays, so
    // a second flip restores the image.
    Exchange(&in(0, upper), &in(middleX, lower), &out(0, upper), &out(middleX, lower), middleX);
    Exchange(&in(middleX, upper), &in(0, lower), &out(middleX, upper), &out(0, lower), middleX);
    for (int y : {upper, lower}) CopySpan(in.row(y), out.row(y), 2 * middleX, in.width);
  });
  if (in.height % 2) CopySpan(in.row(2 * middleY), out.row(2 * middleY), 0, in.width);
}

void Conjugate(ConstComplexPixels in, ComplexPixels out) {
  const auto conjugate = [](const Complex_struct& pixel) {
    return Complex_struct{pixel.real, -pixel.imaginary};
  };
  ParallelMapPixels(out, conjugate, in);
}

}  // namespace

Status ComplexAttenuateImpl(const GRImage_struct* source, GRImage_struct* destination,
                            Frequencies weakened) {
  return RunFilter(source, destination, [&](auto in, auto out) { Attenuate(in, out, weakened); });
}

Status ComplexTruncateImpl(const GRImage_struct* source, GRImage_struct* destination,
                           Frequencies cleared, float percentage) {
  // At 100 percent a radius is half the size; beyond that, the spans TruncateHigh keeps at both
  // ends would overlap.
  const float limited = Limited(percentage, 0.f, 100.f);
  const auto truncate = cleared == Frequencies::kLow ? TruncateLow : TruncateHigh;
  return RunFilter(source, destination, [&](auto in, auto out) { truncate(in, out, limited); });
}

Status ComplexFlipFrequencyImpl(const GRImage_struct* source, GRImage_struct* destination) {
  return RunFilter(source, destination, FlipFrequencies);
}

Status ComplexConjugateImpl(const GRImage_struct* source, GRImage_struct* destination) {
  return RunFilter(source, destination, Conjugate);
}
