/*
 * Lays a band of parallel lines about a segment, sums the image along them into a profile and
 * differentiates that. FitBandIntoImage lets BandFitter cut the band down until it suits the
 * image, and SampleBandDirect then adds up the nearest pixels, one sum for each step along the
 * band. Where the profile comes as rows of levels, SumProfileColumns or MedianOfProfileColumns
 * reduces them to one row. FilterProfile makes the derivative; integer sums may have wrapped by
 * then, so it works with differences.
 */
#include "gauging/edgesearch/band.h"

#include <optional>

#include "gauging/edgesearch/segments.h"
#include "platform/services/images/colour.h"

namespace {

// How far the ends of a line must move inwards.
struct Trim {
  float start = 0, end = 0;

  Trim With(Trim other) const { return {std::max(start, other.start), std::max(end, other.end)}; }
};

LineFloat Shifted(const LineFloat& line, PointFloat direction, double toTheLeft) {
  const PointFloat left{direction.y, -direction.x};
  return {MovedAlong(line.start, left, float(toTheLeft)),
          MovedAlong(line.end, left, float(toTheLeft))};
}

// Gives up lines and length until little of the band is lost. Fit changes offsets_ and lineCount_,
// so Around must come after it. Cuts are measured from the ends of centre_, which include the
// margin.
class BandFitter {
 public:
  BandFitter(const LineFloat& segment, PointFloat direction, float length, BandShape shape,
             const ImageInfo& image)
      : centre_{MovedAlong(segment.start, direction, -shape.margin),
                MovedAlong(segment.end, direction, shape.margin)},
        direction_(direction),
        length_(length),
        size_{float(image.width), float(image.height)},
        spacing_(shape.spacing),
        wantedLines_(double(std::min<uint64_t>(shape.lineCount, UINT32_MAX))),
        lineCount_(wantedLines_) {
    // Both sides start equally far out, at whole pixels: 5 lines with a spacing of 1.5 give
    // floor(1.5 * 4 / 2) = 3.
    offsets_[0] = offsets_[1] = std::floor(spacing_ * (lineCount_ - 1) / 2);
  }

  Trim Fit() {
    if (IsFarInside(centre_.start) && IsFarInside(centre_.end) && Accepts({})) return {};
    if (lineCount_ == 1) return FitSingleLine();
    while (lineCount_ > 1) {
      // Side A goes first, and the lines it drops leave side B more loss to spend. Two cuts can
      // pass singly and fail together, so the joined one is tested again.
      const Trim trimOfA = FitSide(0), trim = trimOfA.With(FitSide(1));
      if (Accepts(trim)) return trim;
      DropLines(0, 1);
      DropLines(1, 1);
    }
    return {};
  }

  Band Around(const LineFloat& segment) const {
    const LineFloat a = Shifted(segment, direction_, offsets_[0]);
    const LineFloat b = Shifted(segment, direction_, -offsets_[1]);
    return {{a.start, a.end, b.end, b.start}, uint32_t(lineCount_), false};
  }

 private:
  bool IsFarInside(PointFloat point) const {
    // One offset stands for both sides, since this runs before any line is dropped. The corners
    // lie no farther than that from the ends of the centre line, whatever the direction.
    const float reach = float(offsets_[0]) + 3;
    return std::min({point.x, point.y, size_.x - 1 - point.x, size_.y - 1 - point.y}) > reach;
  }

  // Nothing for a line that stays out of the image less its `rim`.
  std::optional<Trim> TrimOf(double toTheLeft, float rim) const {
    const LineFloat line = Shifted(centre_, direction_, toTheLeft);
    LineFloat inside = line;
    if (!ClipSegmentToRectangle(inside, {{rim, rim}, {size_.x - 1 - rim, size_.y - 1 - rim}}))
      return {};
    return Trim{SegmentLength(line.start, inside.start), SegmentLength(line.end, inside.end)};
  }

  // An edge in an end that is cut off is missed, so it is lines that go where the image ends.
  bool Accepts(Trim trim) const {
    constexpr double kMostLostAtEnds = 0.05;  // of the area of the band that was asked for
    const float lost = trim.start + trim.end;
    // Fewer lines may lose more each: for 10 lines wanted at a length of 100 the limit is 50, so
    // 10 lines may lose just under 5 pixels and 5 lines just under 10. More than a quarter of the
    // length must remain in any case.
    return lineCount_ * lost < kMostLostAtEnds * wantedLines_ * length_ &&
           length_ - lost > length_ / 4;
  }

  Trim FitSingleLine() const {
    // Cuts the line to where its neighbours a pixel to either side are both in the image. If that
    // fails or costs too much, the line stays uncut.
    const std::optional<Trim> left = TrimOf(1, /*rim=*/0), right = TrimOf(-1, /*rim=*/0);
    return left && right && Accepts(left->With(*right)) ? left->With(*right) : Trim{};
  }

  // Drops lines until this side fits, or is the centre line.
  Trim FitSide(int side) {
    // A line farther from the centre than width plus height cannot meet the image, so such lines
    // go at once: at 640 by 480, with a spacing of 1 and an offset of 5000, that is 3880 of them.
    const double beyondImage = offsets_[side] - (double{size_.x} + size_.y);
    if (beyondImage > 0) DropLines(side, std::floor(beyondImage / spacing_));
    for (;; DropLines(side, 1)) {
      const auto trim = TrimOf(side == 0 ? offsets_[0] : -offsets_[1], /*rim=*/1);
      if (trim && Accepts(*trim)) return *trim;
      if (offsets_[side] == 0) return {};
    }
  }

  void DropLines(int side, double count) {
    if (offsets_[side] == 0) return;
    offsets_[side] = std::max(0.0, offsets_[side] - count * spacing_);
    // While one side is off the centre the band counts two lines at least; when both have reached
    // it, one line is left.
    lineCount_ = offsets_[0] + offsets_[1] == 0 ? 1 : std::max(2.0, lineCount_ - count);
  }

  LineFloat centre_;
  PointFloat direction_;
  float length_;
  PointFloat size_;
  double spacing_, wantedLines_, lineCount_;
  double offsets_[2];  // of sides A and B from the centre line
};

template <class Sum, class T>
KERNEL_INLINE Sum AddPixel(Sum sum, T pixel) {
  // Added as unsigned, because signed overflow is undefined while this wraps; Rise gets the
  // differences back.
  if constexpr (std::is_integral_v<T>) {
    return Sum(uint32_t(sum) + uint32_t(pixel));
  } else {
    return Saturate<Sum>(float(sum) + LevelOf(pixel));
  }
}

template <class Sum, class T>
KERNEL void AddPixels(const T* pixels, std::span<Sum> sums) {
  for (size_t i = 0; i < sums.size(); ++i) sums[i] = AddPixel(sums[i], pixels[i]);
}

// True if the steps lead from each pixel of a row to the next, and none is rounded on the way.
bool FollowsRow(PointFloat ahead, PointFloat step, size_t count, int width) {
  constexpr int kWidestExact = 1 << 22;
  // Twice the position must be whole, as floats of this size hold halves exactly. From 10.5 in a
  // width of 100, 89 samples pass with 99.5 and read columns 10 to 98.
  return step == PointFloat{1, 0} && ahead.x >= 0 && std::trunc(2 * ahead.x) == 2 * ahead.x &&
         double(ahead.x) + double(count) <= std::min(width, kWidestExact);
}

// Walks by addition, half a pixel ahead, so that truncation finds the nearest pixel.
template <class Sum, class T>
void AccumulateLineSamples(Plane<const T> image, PointFloat start, PointFloat step,
                           std::span<Sum> sums) {
  const SampleBounds<float> bounds(image);
  PointFloat ahead{start.x + 0.5f, start.y + 0.5f};
  if (FollowsRow(ahead, step, sums.size(), image.width)) {
    const PointFloat first = bounds.Nearest(ahead);
    return AddPixels(&image(int(first.x), int(first.y)), sums);
  }
  for (Sum& sum : sums) {
    sum = AddPixel(sum, ExactPointInterpolator::Sample(image, bounds.Nearest(ahead)));
    ahead = {ahead.x + step.x, ahead.y + step.y};
  }
}

// Carries the largest levels of each column to its end, one after the other, down to the median.
KERNEL void SelectMedians(Plane<float> levels) {
  // After each pass row `last` holds the largest of the rows up to it. Of 5 rows, 4, 3 and 2 are
  // filled in turn, and of 4 rows, 3 and 2, so row height / 2 ends with the median or the upper
  // middle level.
  for (int last = levels.height - 1; last >= levels.height / 2; --last) {
    float* const high = levels.row(last);
    for (int y = 0; y < last; ++y) {
      float* const low = levels.row(y);
      LANES for (int x = 0; x < levels.width; ++x) {
        const float a = low[x], b = high[x];
        low[x] = std::min(a, b);
        high[x] = std::max(a, b);
      }
    }
  }
}

// The same for many rows, one column at a time.
void SelectMediansOfManyRows(Plane<float> levels, std::span<float> column) {
  const auto middle = column.begin() + levels.height / 2;
  for (int x = 0; x < levels.width; ++x) {
    // A NaN would break the ordering that nth_element relies on, so it counts as the largest
    // level.
    for (int y = 0; y < levels.height; ++y)
      column[y] = std::isnan(levels(x, y)) ? INFINITY : levels(x, y);
    std::ranges::nth_element(column, middle);
    levels(x, levels.height / 2) = *middle;
  }
}

// Sums of very many lines wrap, but their differences are right.
template <class Sample>
KERNEL_INLINE Sample Rise(Sample from, Sample to) {
  if constexpr (std::is_integral_v<Sample>) {
    // From 2147483647 to a sum that wrapped to -2147483648 this gives 1.
    return Sample(uint32_t(to) - uint32_t(from));
  } else {
    return to - from;
  }
}

template <class Sample>
KERNEL void ApplyKernel(const Sample* profile, uint32_t kernelSize, float* out, size_t count) {
  if (kernelSize == 3) {
    LANES for (size_t i = 0; i < count; ++i) out[i] = float(Rise(profile[i], profile[i + 2]));
  } else if constexpr (std::is_integral_v<Sample>) {
    // Long kernels weigh sums beyond 32 bits.
    const auto at = [profile](size_t i) { return int64_t{Rise(profile[0], profile[i])}; };
    // Moving on by a sample changes the weights at the two ends and about the centre only.
    const size_t centre = kernelSize / 2;
    // The weights of an odd kernel add up to 0, so measuring from profile[0] leaves the result as
    // it is.
    int64_t sum = 0;
    for (uint32_t j = 0; j < kernelSize; ++j) sum += KernelWeight(j, kernelSize) * at(j);
    for (size_t i = 0; i < count; ++i) {
      out[i] = float(sum);
      // Moving on from the last value would read one sample past the profile.
      if (i + 1 == count) break;
      const size_t c = i + centre;
      // A sample that moves from tap j to j - 1 changes its weight by -1 at four places about the
      // centre and by 0 elsewhere. The one that leaves had -2, and the one that enters gets 2.
      // This holds for odd sizes from 5 up.
      sum += 2 * (at(i) + at(i + kernelSize)) - at(c - 1) - at(c) - at(c + 1) - at(c + 2);
    }
  } else {
    // A running sum of floats would carry rounding errors along, and a NaN into all later values.
    std::fill_n(out, count, 0.0f);
    for (uint32_t j = 0; j < kernelSize; ++j) {
      const auto weight = float(KernelWeight(j, kernelSize));
      LANES for (size_t i = 0; i < count; ++i) out[i] += weight * profile[i + j];
    }
  }
}

template <class Sample>
void MaskInvalidSamples(std::span<const Sample> profile, uint32_t kernelSize,
                        std::span<float> values) {
  // The length of the run of valid samples that ends at `i`. With a kernel of 5 and a -1 at sample
  // 7 it is too short for samples 7 to 11, which clears values 3 to 7, those whose kernel covers
  // sample 7.
  size_t validRun = 0;
  for (size_t i = 0; i < profile.size(); ++i) {
    validRun = profile[i] == -1 ? 0 : validRun + 1;
    if (validRun < kernelSize && i + 1 >= kernelSize) values[i + 1 - kernelSize] = 0;
  }
}

}  // namespace

Band FitBandIntoImage(LineFloat& segment, PointFloat direction, float length, BandShape shape,
                      const ImageInfo& image) {
  // The cuts are made to the bare segment, so lengthening the band by the same margin with
  // ExtendBand brings it to the ends of the fitted lines.
  BandFitter fitter(segment, direction, length, shape, image);
  const Trim trim = fitter.Fit();
  segment = {MovedAlong(segment.start, direction, trim.start),
             MovedAlong(segment.end, direction, -trim.end)};
  return fitter.Around(segment);
}

void ExtendBand(Band& band, PointFloat direction, float margin) {
  for (int i : {0, 3}) band.corners[i] = MovedAlong(band.corners[i], direction, -margin);
  for (int i : {1, 2}) band.corners[i] = MovedAlong(band.corners[i], direction, margin);
}

template <class Sum>
void SampleBandDirect(const GRImage_struct* image, const Band& band, PointFloat across,
                      std::vector<Sum>& sums, uint32_t samples) {
  sums.assign(samples, 0);
  const PointFloat start = band.corners[0], end = band.corners[1];
  const auto steps = float(samples - 1);
  const PointFloat step{(end.x - start.x) / steps, (end.y - start.y) / steps};
  ForGreyOrColourType(image->type, [&]<class P>(P) {
    // When one of image and Sum is float and the other is not, nothing is added and the sums stay
    // 0.
    if constexpr (std::is_same_v<ValueOf<P>, float> == std::is_same_v<Sum, float>) {
      // `across` must lead from side A to side B. Each start is worked out from the corner, so
      // rounding does not build up over the lines.
      for (uint32_t line = 0; line < band.lineCount; ++line) {
        AccumulateLineSamples(PixelsOf<P>(image), MovedAlong(start, across, float(line)), step,
                              std::span(sums));
      }
    }
  });
}

template void SampleBandDirect(const GRImage_struct*, const Band&, PointFloat,
                               std::vector<int32_t>&, uint32_t);
template void SampleBandDirect(const GRImage_struct*, const Band&, PointFloat, std::vector<float>&,
                               uint32_t);

void SumProfileColumns(std::vector<float>& levels, uint32_t rows) {
  const size_t columns = levels.size() / rows;
  for (size_t y = 1; y < rows; ++y) {
    LANES for (size_t x = 0; x < columns; ++x) levels[x] += levels[y * columns + x];
  }
  levels.resize(columns);
}

void MedianOfProfileColumns(std::vector<float>& levels, uint32_t rows) {
  constexpr uint32_t kMostRowsToExchange = 128;
  const size_t size = levels.size();
  const int columns = int(size / rows);
  if (rows <= kMostRowsToExchange) {
    SelectMedians({levels.data(), columns, columns, int(rows)});
  } else {
    // Room for the column behind the levels. Resizing may move them, so data() is called after it.
    levels.resize(size + rows);
    SelectMediansOfManyRows({levels.data(), columns, columns, int(rows)},
                            std::span(levels).last(rows));
  }
  if (rows > 1) std::copy_n(&levels[size_t{rows / 2} * columns], columns, levels.data());
  levels.resize(columns);
}

template <class Sample>
void FilterProfile(std::span<const Sample> profile, uint32_t kernelSize, bool maskInvalidSamples,
                   std::vector<float>& derivative) {
  // 10 samples and a kernel of 5 give 6 values, 8 with the zeros, and derivative[1] is centred on
  // sample 2. A profile shorter than the kernel gives the two zeros alone.
  const size_t count = profile.size() < kernelSize ? 0 : profile.size() - kernelSize + 1;
  derivative.resize(count + 2);
  derivative.front() = derivative.back() = 0;
  if (count == 0) return;
  ApplyKernel(profile.data(), kernelSize, &derivative[1], count);
  if (maskInvalidSamples) MaskInvalidSamples(profile, kernelSize, {&derivative[1], count});
}

template void FilterProfile(std::span<const int32_t>, uint32_t, bool, std::vector<float>&);
template void FilterProfile(std::span<const float>, uint32_t, bool, std::vector<float>&);
