/*
 * Finds corners by how strongly the gradients around a pixel vary in direction: products of Sobel
 * gradients are smoothed, and Measure turns the three results into one response. FindTensorMaxima
 * scans an image in bands, and each band works through its strips with a StripSearch of its own,
 * whose buffers are overwritten from strip to strip. FindTensorMaximumNear does the same work
 * around one point, on small arrays on the stack. Both take the position from Centroid, which
 * relies on responses that are not negative.
 */
#include "keypoints/detection/structure_tensor.h"

#include <cstring>

#include "filters/window/convolution_kernel.h"
#include "geometry/points.h"
#include "keypoints/detection/search_window.h"
#include "keypoints/gradients.h"
#include "platform/kernels/convolve.h"
#include "platform/services/images/pixel_types.h"

namespace Detection {
namespace {

template <CornerResponse_enum kMeasure>
struct Measure {
  // For xx = 4, yy = 1 and xy = 0, the trace is 5 and the determinant 4: Harris gives 4 - 0.04 *
  // 25 = 3, the other measure min(4 / 5, 5) = 0.8.
  KERNEL_INLINE float operator()(float xx, float yy, float xy) const {
    constexpr double kHarrisWeight = 0.04;
    const double trace = xx + yy, determinant = xx * yy - xy * xy;
    const double value = kMeasure == OVRA_CORNER_HARRIS
                             ? determinant - kHarrisWeight * trace * trace
                             : std::min(determinant / trace, trace);
    return value > 0 ? float(value) : 0;  // also for the NaN of a flat place
  }
};

// Turns the choice made at run time into a type, so that the loop inside body needs no branch on
// the measure. Whatever is not Harris gets determinant over trace.
void WithMeasure(CornerResponse_enum measure, const auto& body) {
  if (measure == OVRA_CORNER_HARRIS) {
    body(Measure<OVRA_CORNER_HARRIS>{});
  } else {
    body(Measure<OVRA_CORNER_DET_OVER_TRACE>{});
  }
}

// Of a positive response at `at`, which stands for pixel (x, y).
PointDouble Centroid(const float* at, std::ptrdiff_t step, double x, double y) {
  // The responses are the weights: with column sums 0, 3 and 1 around x = 10, the result is (30 +
  // 11) / 4 = 10.25. The middle one is positive, so the divisor is not 0.
  const auto column = [&](int dx) -> double { return at[dx - step] + at[dx] + at[dx + step]; };
  const auto row = [&](int dy) -> double {
    return at[dy * step - 1] + at[dy * step] + at[dy * step + 1];
  };
  return PointDouble{(x - 1) * column(-1) + x * column(0) + (x + 1) * column(1),
                     (y - 1) * row(-1) + y * row(0) + (y + 1) * row(1)} /
         (column(-1) + column(0) + column(1));
}

KERNEL_INLINE void StoreProducts(Gradient gradient, float& xx, float& yy, float& xy) {
  // Converted before they are multiplied: a Sobel gradient of a U16 image can reach 4 * 65535 =
  // 262140, whose square does not fit 32 bits.
  const float gx = gradient.x, gy = gradient.y;
  xx = gx * gx;
  yy = gy * gy;
  xy = gx * gy;
}

template <class T>
KERNEL __attribute__((flatten)) void MultiplyGradients(Plane<const T> pixels, int y, float* xx,
                                                       float* yy, float* xy) {
  GradientRow<kSobel, T>(pixels, y).ForEach(
      [=](int x, Gradient gradient) { StoreProducts(gradient, xx[x], yy[x], xy[x]); });
}

// Reads one row and one column beyond the count on each side, which the caller has to provide. An
// equal neighbour does not rule a pixel out, so two equal pixels side by side can both be flagged.
KERNEL __attribute__((flatten)) void FlagMaxima(const float* middle, std::ptrdiff_t step, int count,
                                                float floor, uint8_t* flags) {
  const auto column = [=](int x) {
    return std::max(std::max(middle[x - step], middle[x + step]), middle[x]);
  };
  LANES for (int x = 0; x < count; ++x) {
    const float highest = std::max(std::max(column(x - 1), column(x + 1)), column(x));
    flags[x] = (middle[x] >= highest) & (middle[x] > floor);
  }
}

constexpr int kMargin = 2;  // without maxima

// Searches a few rows at a time, so that its planes stay in the cache.
class StripSearch {
 public:
  static constexpr int kRows = 24;

  // Each size builds on the member declared before it, so the order of the members matters. For a
  // width of 100 and a window of 5, step_ is 7 * 16 + 16 = 128 and a plane has 24 + 2 + 2 * 2 = 30
  // rows.
  StripSearch(const GRImage_struct* image, CornerResponse_enum measure, int windowSize, float floor)
      : image_(image),
        measure_(measure),
        // Of size 3 the binomial one; the other sizes have only one.
        gaussian_(LookupPredefinedKernel(kGaussianKernels, windowSize, windowSize == 3 ? 4 : 0)),
        reach_(windowSize / 2),
        floor_(floor),
        step_(DivideRoundingUp(image->width, kPadding) * std::ptrdiff_t{kPadding} + kPadding),
        planeSize_(step_ * (kRows + 2 + 2 * reach_)),
        storage_(kPadding + kPlanes * planeSize_),
        flags_(image->width - 2 * kMargin) {}

  // The planes have room for at most kRows rows here. One more row of responses is formed above
  // and below for the comparison with neighbours, so row y of the strip is row y + 1 of the
  // responses.
  void Search(int top, int rows, Corners& maxima) {
    const Plane<const float> responses = Responses(top - 1, rows + 2);
    for (int y = 0; y < rows; ++y) {
      const float* first = &responses(kMargin, y + 1);
      FlagMaxima(first, step_, int(flags_.size()), floor_, flags_.data());
      for (size_t x = NextFlag(0); x < flags_.size(); x = NextFlag(x + 1))
        maxima.push_back({Centroid(first + x, step_, double(kMargin + x), top + y), first[x]});
    }
  }

 private:
  static constexpr int kPadding = 16;  // between rows
  static constexpr int kPlanes = 4;    // each product is smoothed into the plane before it

  // Row 0 lies reach_ rows into the plane, which makes negative rows down to -reach_ usable. The
  // gap after a row holds reach_ mirrored pixels of its right end and reach_ of the next row's
  // left end.
  Plane<float> PlaneAt(int index, int rows) {
    return {&storage_[kPadding + index * planeSize_ + reach_ * step_], step_, image_->width, rows};
  }

  // Fills planes 1 to 3 as far as the smoothing reaches, mirrored beyond the image.
  void FormProducts(int top, int rows) {
    const int width = image_->width, height = image_->height;
    for (int y = -reach_; y < rows + reach_; ++y) {
      const int wanted = top + y;
      // The edge row is repeated: -1 reads row 0 and -2 reads row 1. With a height of 10, row 10
      // reads row 9 and row 11 reads row 8.
      const int source = wanted < 0 ? -1 - wanted : std::min(wanted, height - 1 - wanted + height);
      float* const products[] = {PlaneAt(1, rows).row(y), PlaneAt(2, rows).row(y),
                                 PlaneAt(3, rows).row(y)};
      ForIntegerType(image_->type, [&]<class P>(P) {
        MultiplyGradients(PixelsOf<P>(image_), source, products[0], products[1], products[2]);
      });
      for (float* row : products) {
        std::reverse_copy(row, row + reach_, row - reach_);
        std::reverse_copy(row + width - reach_, row + width, row + width);
      }
    }
  }

  Plane<const float> Responses(int top, int rows) {
    FormProducts(top, rows);
    const Plane<const float> weights{gaussian_.weights.data(), gaussian_.size, gaussian_.size,
                                     gaussian_.size};
    // Must run upwards: plane 1 goes into plane 0, then plane 2 into plane 1, whose products are
    // no longer needed. The responses then overwrite plane 0, so the returned plane holds until
    // the next strip.
    for (int i = 1; i < kPlanes; ++i)
      Convolve(PlaneAt(i, rows), PlaneAt(i - 1, rows), weights, gaussian_.divisor);
    const Plane<float> xx = PlaneAt(0, rows), yy = PlaneAt(1, rows), xy = PlaneAt(2, rows);
    WithMeasure(measure_, [&](auto measure) { MapPixels(xx, measure, xx, yy, xy); });
    return xx;
  }

  // The flags are 0 or 1, so memchr can skip the zeros. With from at the end it looks at no bytes,
  // and the end is returned.
  size_t NextFlag(size_t from) const {
    const void* found = std::memchr(flags_.data() + from, 1, flags_.size() - from);
    return found ? static_cast<const uint8_t*>(found) - flags_.data() : flags_.size();
  }

  const GRImage_struct* image_;
  CornerResponse_enum measure_;
  const PredefinedKernel& gaussian_;
  int reach_;
  float floor_;
  std::ptrdiff_t step_, planeSize_;
  std::vector<float> storage_;
  std::vector<uint8_t> flags_;
};

constexpr int kNearReach = 3, kNearSide = 2 * kNearReach + 1;
using NearCells = float[kNearSide][kNearSide];

float Smoothed(const NearCells& cells, int x, int y) {
  const auto row = [&](int at) { return cells[at][x - 1] + 2 * cells[at][x] + cells[at][x + 1]; };
  return (row(y - 1) + 2 * row(y) + row(y + 1)) / 16;
}

}  // namespace

Corners FindTensorMaxima(const GRImage_struct* image, CornerResponse_enum measure, int windowSize,
                         float floor) {
  constexpr size_t kWorkPerPixel = 32;
  if (image->width <= 2 * kMargin) return {};
  return SearchInBands(image->height - 2 * kMargin, kWorkPerPixel * image->width,
                       [&](int begin, int end) {
                         // One for each band, as threads cannot share its buffers.
                         StripSearch strip(image, measure, windowSize, floor);
                         Corners maxima;
                         for (int y = begin; y < end; y += StripSearch::kRows)
                           strip.Search(kMargin + y, std::min(StripSearch::kRows, end - y), maxima);
                         return maxima;
                       });
}

std::optional<Corner> FindTensorMaximumNear(const GRImage_struct* image,
                                            CornerResponse_enum measure, Point_struct centre) {
  constexpr double kWeakest = 1e-6;
  const int left = Limited(centre.x - kNearReach, 0, image->width - 1);
  const int top = Limited(centre.y - kNearReach, 0, image->height - 1);
  const int width = Limited(centre.x + kNearReach, 0, image->width - 1) - left + 1;
  const int height = Limited(centre.y + kNearReach, 0, image->height - 1) - top + 1;

  // Responses outside the measured cells stay 0, so they add nothing to a centroid, and best
  // starts on a 0 that the first positive response beats. For a centre at x = 1 in a wide image,
  // the columns are 0 to 4 and the measured ones 1 to 3.
  NearCells xx, yy, xy, responses = {};
  ForIntegerType(image->type, [&]<class P>(P) {
    for (int y = 0; y < height; ++y) {
      const GradientRow<kSobel, ValueOf<P>> row(PixelsOf<P>(image), top + y);
      for (int x = 0; x < width; ++x) StoreProducts(row.At(left + x), xx[y][x], yy[y][x], xy[y][x]);
    }
  });
  Point_struct best{};
  WithMeasure(measure, [&](auto measured) {
    for (int y = 1; y < height - 1; ++y) {
      for (int x = 1; x < width - 1; ++x) {
        responses[y][x] = measured(Smoothed(xx, x, y), Smoothed(yy, x, y), Smoothed(xy, x, y));
        if (responses[y][x] > responses[best.y][best.x]) best = {x, y};
      }
    }
  });
  const float& highest = responses[best.y][best.x];
  // Also the way out where the clipped square is less than 3 pixels wide or high and nothing was
  // measured.
  if (highest <= kWeakest) return std::nullopt;
  return Corner{Centroid(&highest, kNearSide, best.x, best.y) + PixelCentre({left, top}), highest};
}

}  // namespace Detection
