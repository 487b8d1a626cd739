/*
 * Computes histograms and statistics for the three planes of a colour image in a chosen mode.
 * Planes with 256 levels are counted exactly, one counter per level, and mean, deviation and
 * classes are then derived from the counters without another look at the pixels. CIE planes are
 * not confined to such levels, so they are converted to float images and go through the general
 * histogram.
 */
#include "colour/planes/histogram.h"

#include <cfloat>
#include <cmath>
#include <mutex>

#include "colour/planes/selection.h"
#include "frame/parallel.h"
#include "platform/services/images/scratch_image.h"

namespace {

constexpr int kLevels = 256;
using Levels = std::array<uint32_t, kLevels>;
using PlaneLevels = std::array<Levels, 3>;

// Neighbours are often equal and would wait for each other, so they count into tables of their own.
using TwinLevels = std::array<PlaneLevels, 2>;

// `chosen` is null, or the mask of the run.
void CountRun(const uint32_t* words, const uint8_t* chosen, int count, PlaneSelection selection,
              TwinLevels& counts) {
  const auto add = [](uint32_t word, PlaneLevels& levels) {
    ++levels[0][PlaneOf(word, 0)];
    ++levels[1][PlaneOf(word, 1)];
    ++levels[2][PlaneOf(word, 2)];
  };
  // Shared by both loops: the first takes pairs when every pixel counts, the second takes the
  // rest. With 5 pixels the pairs end at x = 4, and the last pixel is counted below.
  int x = 0;
  if (!chosen && !selection.restricts()) {
    for (; x + 1 < count; x += 2) {
      add(words[x], counts[0]);
      add(words[x + 1], counts[1]);
    }
  }
  for (; x < count; ++x) {
    if ((!chosen || chosen[x]) && selection.Holds(words[x])) add(words[x], counts[x & 1]);
  }
}

PlaneLevels CountLevels(const GRImage_struct* image, const GRImage_struct* mask, int32_t mode,
                        const PlaneSelection& selection) {
  const CoveredPixels covered(image, mask);
  const PlaneConverter converter(image, mode);
  PlaneLevels total{};
  std::mutex totalMutex;
  const auto countRows = [&](int begin, int end) {
    // Each block of rows counts into its own tables, so the threads share nothing until the block
    // is done.
    TwinLevels counts{};
    const auto countRun = [&](const uint32_t* words, int x, int y, int count) {
      CountRun(words, covered.MaskAt(x, y), count, selection, counts);
    };
    converter.ForEachRun(covered.pixels, begin, end, countRun);
    // Held only while adding up. Sums do not depend on the order in which the blocks finish.
    const std::lock_guard lock(totalMutex);
    for (int p = 0; p < 3; ++p) {
      for (int v = 0; v < kLevels; ++v) total[p][v] += counts[0][p][v] + counts[1][p][v];
    }
  };
  ParallelRows(covered.pixels.height, converter.RowCost(covered.pixels.width), countRows);
  return total;
}

// Averages hues on a circle of 256, where 255 and 0 are neighbours. With 10 pixels at 250 and 10
// at 10, the half means are 240 apart, so 10 becomes 266. The average 258 then wraps to 2. At
// least one pixel must be counted, or the final division is by zero.
float HueCircularMean(const Levels& levels) {
  double count[2] = {}, mean[2] = {};  // of the lower and the upper half of the circle
  for (int v = 0; v < kLevels; ++v) {
    count[v / 128] += levels[v];
    mean[v / 128] += double(v) * levels[v];
  }
  // An empty half gets the mean 0 instead of a division by zero, and its count of 0 keeps it out
  // of the result.
  for (const int half : {0, 1}) mean[half] /= std::max(count[half], 1.0);
  if (std::abs(mean[0] - mean[1]) > 128) mean[0] += kLevels;
  const float hue = float(count[0] * mean[0] + count[1] * mean[1]) / float(count[0] + count[1]);
  return hue >= kLevels ? hue - kLevels : hue;
}

float HueCircularStdDev(const Levels& levels, float mean, uint32_t count) {
  double sum = 0;
  for (int v = 0; v < kLevels; ++v) {
    const float straight = std::abs(float(v) - mean);
    // The shorter way round the circle: from a mean of 2 to level 250 it is 256 - 248 = 8.
    const double distance = std::min(straight, kLevels - straight);
    sum += levels[v] * distance * distance;
  }
  return float(std::sqrt(sum / count));
}

void FoldIntoClasses(const Levels& levels, int classCount, HistogramReport& report) {
  report.histogram.Resize(classCount);
  std::ranges::fill(report.histogram, 0);
  report.width = float(kLevels) / float(classCount);
  // Places the centre of each level, v + 0.5, on the scale of the classes. With 5 classes, level
  // 50 lands at about 0.49 and goes to class 0, while level 51 lands at about 0.51 and goes to
  // class 1.
  const float scale = float(classCount) / kLevels, offset = (scale - 1) / 2;
  for (int v = 0; v < kLevels; ++v) {
    const float place = float(v) * scale + offset;
    const int nearest = int(place) + (place - std::trunc(place) > 0.5f);
    int32_t& members = report.histogram[std::clamp(nearest, 0, classCount - 1)];
    members = int32_t(members + levels[v]);
  }
}

// `Real` sets the precision of the sums, so float and double may give slightly different means for
// the same levels.
template <class Real>
void Describe(const Levels& levels, bool isHue, int32_t classCount, HistogramReport& report) {
  report.min = report.max = report.start = report.width = report.mean = report.stdDev = 0;
  uint32_t count = 0;
  Real sum = 0, squares = 0;
  for (int v = 0; v < kLevels; ++v) {
    if (levels[v] == 0) continue;
    if (count == 0) report.min = float(v);
    report.max = float(v);
    count += levels[v];
    // Multiplied in 64 bits, since a large count times 255 would overflow 32.
    const Real weight = Real(uint64_t{levels[v]} * v);
    sum += weight;
    squares += Real(v) * weight;
  }
  report.numPixels = int32_t(count);
  // Without pixels the statistics keep their zeros, the histogram is empty and the divisions below
  // are avoided.
  if (count == 0) return report.histogram.Reset();
  const Real mean = sum / Real(count), variance = squares / Real(count) - mean * mean;
  report.mean = isHue ? HueCircularMean(levels) : float(mean);
  // Rounding can push the variance of a nearly uniform plane just below 0, where the square root
  // would not be a number.
  report.stdDev = isHue ? HueCircularStdDev(levels, report.mean, count)
                        : float(std::sqrt(std::max<double>(variance, 0)));
  // A class count of 0 becomes 1, and one of 1000 becomes 256.
  FoldIntoClasses(levels, std::clamp(classCount, 1, kLevels), report);
}

template <class Real>
void DescribePlanes(const PlaneLevels& levels, int32_t mode, int32_t classCount,
                    const PlaneReports& reports) {
  // Outside RGB the first plane is a hue and needs the circular statistics.
  for (int p = 0; p < 3; ++p)
    Describe<Real>(levels[p], p == 0 && mode != kColourRGB, classCount, *reports[p]);
}

// Turns three ranges, or null for no limits, into whole levels. {50, 0} becomes 50 to 255, and
// {300, 400} becomes 255 to 255.
PlaneSelection SelectionOf(const PixelValueRange* ranges, int32_t mode) {
  PlaneSelection selection;
  for (int p = 0; ranges && p < 3; ++p) {
    const auto [minimum, maximum] = ranges[p];
    const int low = minimum > 0 ? int(std::min<double>(minimum, 255)) : 0;
    // A negative maximum becomes -1 and so stays distinct from 0. A fraction below 1 is cut to 0
    // and counts as no limit too.
    const int high = maximum >= 0 ? int(std::min<double>(maximum, 255)) : -1;
    selection.Restrict(p, low, high == 0 ? 255 : high, mode);  // a maximum of 0 is no limit
  }
  return selection;
}

void DescribeCIEPlanes(const GRImage_struct* image, const GRImage_struct* mask, int32_t classCount,
                       int32_t mode, const WhitePoint& white, const PlaneReports& reports) {
  const CoveredPixels covered(image, mask);
  // RGBToColor expects red, green and blue, so the pixels are brought to RGB whatever the image
  // stores.
  const PlaneConverter converter(image, kColourRGB);
  const auto newPlane = [&] { return AutoGRImage(OVRA_IMAGE_FLOAT, image->width, image->height); };
  const AutoGRImage planes[] = {newPlane(), newPlane(), newPlane()};
  Plane<float> out[3];
  for (int p = 0; p < 3; ++p) out[p] = WritablePixelsOf<PixelFloat32>(planes[p]);
  const auto convert = [&](const uint32_t* words, int x, int y, int count) {
    const uint8_t* chosen = covered.MaskAt(x, y);
    for (int i = 0; i < count; ++i) {
      ColourValues values{};  // what does not count is not worth its cube roots
      if (!chosen || chosen[i])
        values = RGBToColor(
            mode, {PlaneOf(words[i], 0), PlaneOf(words[i], 1), PlaneOf(words[i], 2)}, white);
      for (int p = 0; p < 3; ++p)
        out[p](covered.left + x + i, covered.top + y) =
            float(std::clamp<double>(values[p], -FLT_MAX, FLT_MAX));
    }
  };
  // The conversion costs far more than reading a pixel, so the cost given to ParallelRows is
  // raised to match.
  constexpr size_t kBytesWorthAPixel = 256;
  ParallelRows(
      covered.pixels.height, covered.pixels.width * kBytesWorthAPixel,
      [&](int begin, int end) { converter.ForEachRun(covered.pixels, begin, end, convert); });
  for (int p = 0; p < 3; ++p)
    ThrowIfError(ComputeHistogramImpl(planes[p], mask, classCount, /*range=*/{0, 0}, *reports[p]));
}

}  // namespace

Status ColorHistogramImpl(const GRImage_struct* image, const GRImage_struct* mask,
                          int32_t classCount, int32_t mode, const PlaneReports& reports) {
  return StatusOf([&] {
    // Sums in float, unlike ColorHistogram3Impl, and the empty selection lets every pixel under
    // the mask count.
    DescribePlanes<float>(CountLevels(image, mask, mode, {}), mode, classCount, reports);
  });
}

Status ColorHistogram3Impl(const GRImage_struct* image, const GRImage_struct* mask,
                           int32_t classCount, int32_t mode, const WhitePoint& white,
                           const PixelValueRange* ranges, const PlaneReports& reports) {
  return StatusOf([&] {
    const PlaneSelection selection = SelectionOf(ranges, mode);
    if (IsCIE(mode)) {
      // The ranges are limits on levels from 0 to 255 and do not apply to CIE planes. Ranges that
      // restrict nothing are still accepted.
      ThrowUnless(!selection.restricts(), kColorModeNotSupported);
      return DescribeCIEPlanes(image, mask, classCount, mode, white, reports);
    }
    DescribePlanes<double>(CountLevels(image, mask, mode, selection), mode, classCount, reports);
  });
}
