// The rules compare n times a pixel with the sum of its window of n pixels, and squares in place of
// roots: that is exact where the two sides are equal, and needs no division.
#include "threshold/local/local_threshold.h"

#include <cfloat>

#include "frame/objects/image_holder.h"
#include "frame/parallel.h"
#include "operators/pixelwise/threshold.h"
#include "threshold/automatic/histogram_splits.h"
#include "threshold/local/window_sums.h"
#include "threshold/value_counts.h"

namespace {

// Keeps the order of numbers, like the root that it saves.
KERNEL_INLINE double SignedSquare(double value) { return value * std::abs(value); }

template <class P, class Sum>
class LocalThreshold {
  using T = ValueOf<P>;

 public:
  LocalThreshold(const GRImage_struct* source, GRImage_struct* destination,
                 const LocalThresholdSettings& settings)
      : in_(PixelsOf<P>(source)),
        out_(WritablePixelsOf<P>(destination)),
        columns_(WindowTrack::OverColumns(settings.windowWidth, in_.width)),
        rows_(WindowTrack::OverRows(settings.windowHeight, in_.height)),
        area_(Sum(columns_.size) * Sum(rows_.size)),
        dark_(settings.objectType == OVRA_DARK_OBJECTS),
        object_(Saturate<T>(settings.replaceValue)) {}

  void Run(const LocalThresholdSettings& settings) const {
    if (settings.method == OVRA_LOCAL_BACKGROUND_CORRECTION) return CorrectBackground();
    if (settings.deviationFactor == 0) return CompareWithMean();

    // `excess` is n (p - m), and `spread` (n s)^2.
    const double k = dark_ ? -settings.deviationFactor : settings.deviationFactor;
    const double kPerRange = k / (double(area_) * settings.deviationRange);
    const double leastSum = 1e-6 * double(area_);  // a relative threshold needs a mean
    if (settings.method == OVRA_LOCAL_MEAN_AND_DEVIATION) {
      CompareWithDeviation(0, [kSquared = SignedSquare(k)](double excess, double, double spread) {
        return SignedSquare(excess) >= kSquared * spread;
      });
    } else if (settings.method == OVRA_LOCAL_RELATIVE_DEVIATION) {
      CompareWithDeviation(leastSum, [=](double excess, double sum, double spread) {
        return SignedSquare(excess - k * sum) >= SignedSquare(-kPerRange * sum) * spread;
      });
    } else {
      CompareWithDeviation(leastSum, [=](double excess, double sum, double) {
        return excess >= (k - kPerRange * excess) * sum;
      });
    }
  }

 private:
  T below() const { return dark_ ? object_ : 0; }
  T above() const { return dark_ ? 0 : object_; }
  size_t CostOfRow() const { return size_t{16} * in_.width; }
  Plane<const T> InputRow(int y) const { return in_.rows(y, y + 1); }
  Plane<T> OutputRow(int y) const { return out_.rows(y, y + 1); }

  // out = rule(pixel, sum of its window)
  template <class Rule>
  void MapWithSums(Plane<T> out, Rule rule) const {
    ParallelRowsApart(in_.height, CostOfRow(), [&](int begin, int end) {
      WindowSums<T, Sum, false> windows(in_, columns_, rows_);
      for (int y = begin; y < end; ++y) {
        windows.MoveTo(y);
        MapPixels(out.rows(y, y + 1), rule, InputRow(y), windows.sums());
      }
    });
  }

  void CompareWithMean() const {
    MapWithSums(out_, [area = area_, below = below(), above = above()](T pixel, Sum sum) {
      return sum <= area * Sum(pixel) ? above : below;
    });
  }

  void CorrectBackground() const {
    // The half keeps the rounded product on the right side of a whole quotient.
    const double sign = dark_ ? -1 : 1, perArea = 1 / double(area_);
    const AutoGRImage distances(P::kType, in_.width, in_.height);
    const auto rows = WritablePixelsOf<P>(distances);
    MapWithSums(rows, [=, area = area_](T pixel, Sum sum) {
      const double excess = double(std::make_signed_t<Sum>(area * Sum(pixel) - sum));
      return T(int32_t(LimitedTo<T>(std::max((sign * excess + 0.5) * perArea, 0.0))));
    });

    ValueCounts counts(distances);
    const std::span<int32_t> bins = counts.bins().subspan(-counts.lowest);
    // Under a window as tall as the image the middle row counts twice, and the split depends on it.
    if (rows_.size == in_.height && rows_.size % 2 == 1) {
      for (const T distance : rows.line(rows_.lead)) ++bins[distance];
    }
    // A split that leaves next to no pixel on one side does not count.
    const auto limit = T(
        MaxBetweenClassVarianceBin(bins, [](double share) { return share * (1 - share) > 1e-4; }));
    ParallelMapPixels(
        out_, [limit, object = object_](T distance) { return distance > limit ? object : T{0}; },
        PixelsOf<P>(distances));
  }

  // A pixel with a flat window repeats the one above it. A band does not know the row above its
  // first, so it hands a stand-in down, which is replaced when all bands are done.
  template <class IsAbove>
  void CompareWithDeviation(double leastSum, IsAbove isAbove) const {
    const T standIn = object_ == 1 ? 2 : 1;
    const auto rule = [=, area = double(area_), below = below(), above = above()](
                          T pixel, Sum wholeSum, Sum squares, T repeated) {
      const double sum = double(std::make_signed_t<Sum>(wholeSum));
      const double spread = area * double(squares) - sum * sum;
      const T decided = isAbove(area * pixel - sum, sum, spread) ? above : below;
      return (spread > 0) & (std::abs(sum) >= leastSum) ? decided : repeated;
    };
    std::vector<uint8_t> startsBand(in_.height);
    ParallelRowsApart(in_.height, CostOfRow(), [&](int begin, int end) {
      startsBand[begin] = true;
      std::vector<T> unknown(in_.width, begin == 0 ? 0 : standIn);
      Plane<T> previous{unknown.data(), 0, in_.width, 1};
      WindowSums<T, Sum, true> windows(in_, columns_, rows_);
      for (int y = begin; y < end; previous = OutputRow(y++)) {
        windows.MoveTo(y);
        MapPixels(OutputRow(y), rule, InputRow(y), windows.sums(), windows.squares(), previous);
      }
    });

    const auto replace = [=](T pixel, T repeated) { return pixel == standIn ? repeated : pixel; };
    bool mayHold = false;
    for (int y = 1; y < out_.height; ++y) {
      mayHold = (mayHold || startsBand[y]) && std::ranges::count(out_.line(y), standIn) > 0;
      if (mayHold) MapPixels(OutputRow(y), replace, OutputRow(y), OutputRow(y - 1));
    }
  }

  Plane<const T> in_;
  Plane<T> out_;
  WindowTrack columns_, rows_;
  Sum area_;
  bool dark_;
  T object_;
};

void Check(const GRImage_struct* source, const GRImage_struct* destination,
           const LocalThresholdSettings& settings) {
  ThrowUnless(IsInteger(source->type), kTypeNotSupported);
  ThrowUnless(destination->type == source->type, kTypesDiffer);
  ThrowUnless(settings.windowWidth >= 3 && settings.windowWidth <= source->width &&
                  settings.windowHeight >= 3 && settings.windowHeight <= source->height,
              kBadWindowSize);
  ThrowUnless(settings.deviationFactor >= 0 && settings.deviationFactor <= 1, kBadDeviationWeight);
  ThrowUnless(
      settings.method != OVRA_LOCAL_RELATIVE_DEVIATION || settings.deviationRange >= DBL_EPSILON,
      kBadLocalThresholdMethod);
}

}  // namespace

Status LocalThresholdImpl(const GRImage_struct* source, GRImage_struct* destination,
                          const LocalThresholdSettings& settings) {
  return StatusOf([&] {
    Check(source, destination, settings);
    WriteApart(source, destination, [&](GRImage_struct* target) {
      PrepareDestination(source, target);
      ThrowUnless(settings.method <= OVRA_LOCAL_RELATIVE_CONTRAST, kBadThresholdMethod);
      const int64_t area = int64_t{settings.windowWidth} * settings.windowHeight;
      if (source->type == OVRA_IMAGE_U8 && area <= UINT32_MAX / (255 * 255))
        return LocalThreshold<PixelU8, uint32_t>(source, target, settings).Run(settings);
      ForIntegerType(source->type, [&]<class P>(P) {
        LocalThreshold<P, int64_t>(source, target, settings).Run(settings);
      });
    });
    ThrowIfError(FitBitDepthToValue(destination, settings.replaceValue));
  });
}
