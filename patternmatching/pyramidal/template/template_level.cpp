/*
 * Reads the samples of a level from an image and scores two such lists against each other. Both
 * gathering functions pack the runs one after another through CopyRuns, so value i of a template
 * and value i at an image position belong to the same point. Grey values then lose their mean and
 * bring a norm factor for GrayvalueScore, while gradient pairs go to GradientScore as they are.
 */
#include "patternmatching/pyramidal/template/template_level.h"

#include <cstring>

#include "platform/kernels/vector_sums.h"
#include "platform/services/images/pixel_types.h"

namespace PatternMatching {
namespace {

struct GreyStatistics {
  int64_t sum = 0;
  int least = INT32_MAX, greatest = INT32_MIN;
};

template <class T>
KERNEL GreyStatistics StatisticsOf(const T* values, size_t count) {
  // With U16 pixels all at 65535 a block adds up to 32768 * 65535 = 2147450880, just below
  // INT32_MAX; a block twice as long would overflow `sum`.
  constexpr size_t kBlock = 1 << 15;  // whose sum fits 32 bits
  T least = kHighest<T>, greatest = kLowest<T>;
  int64_t total = 0;
  for (size_t first = 0; first < count; first += kBlock) {
    int32_t sum = 0;
    for (size_t i = first; i < std::min(count, first + kBlock); ++i) {
      sum += values[i];
      least = std::min(least, values[i]);
      greatest = std::max(greatest, values[i]);
    }
    total += sum;
  }
  return {total, least, greatest};
}

template <class T>
void CopyRuns(Plane<const T> image, Point_struct origin, std::span<const LevelRun> runs,
              void* out) {
  auto* next = static_cast<std::byte*>(out);
  for (const LevelRun& run : runs) {
    std::memcpy(next, &image(origin.x + run.x, origin.y + run.y), run.length * sizeof(T));
    next += run.length * sizeof(T);
  }
}

}  // namespace

double GatherCentredGreyValues(const GRImage_struct* image, Point_struct origin,
                               const TemplateLevel& level, std::vector<int16_t>& samples,
                               uint32_t* valueRange) {
  const size_t count = level.sampleCount;
  samples.resize(count);
  if (valueRange) *valueRange = 0;
  if (count == 0) return 0;
  ForIntegerType(image->type, [&]<class P>(P) {
    using T = ValueOf<P>;
    const auto values = std::make_unique_for_overwrite<T[]>(count);
    CopyRuns(PixelsOf<P>(image), origin, level.runs, values.get());
    const auto [sum, least, greatest] = StatisticsOf(values.get(), count);
    if (valueRange) *valueRange = greatest - least;
    // The cast keeps the division signed: in an I16 image a sum of -7 over 2 points gives -3,
    // where an unsigned count would turn the sum into a huge number.
    const auto centre = [mean = int(sum / int64_t(count))](T value) {
      return int16_t(sizeof(T) == 1 ? value - mean : Limited(value - mean, -INT16_MAX, INT16_MAX));
    };
    MapPixels(Plane<int16_t>{samples.data(), 0, int(count), 1}, centre,
              Plane<const T>{values.get()});
  });
  return NormFactorOf(DotProductI16To64(samples, samples), count, image->type);
}

// Only the part of the box inside the image is computed, and the runs are shifted to its corner:
// with origin.x 10 and box.left -16, `left` is 0 and a run at x = -10 reads column 0 of `pairs`.
void GatherGradientPairs(const GRImage_struct* image, Point_struct origin,
                         const TemplateLevel& level, std::vector<int16_t>& samples) {
  const LevelBox box = level.box();
  const int left = std::max(origin.x + box.left, 0), top = std::max(origin.y + box.top, 0);
  const int width = std::min(origin.x + box.right, image->width) - left;
  const int height = std::min(origin.y + box.bottom, image->height) - top;
  samples.resize(2 * size_t{level.sampleCount});
  if (samples.empty()) return;
  const auto storage = std::make_unique_for_overwrite<GradientPair[]>(size_t(width) * height);
  const Plane<GradientPair> pairs{storage.get(), width, width, height};
  ComputeGradientPairs(image, {left, top}, pairs);
  CopyRuns<GradientPair>(pairs, {origin.x - left, origin.y - top}, level.runs, samples.data());
}

// A sum of 50 gives 1 / 7.07 for a short U8 list and 1 / 7 otherwise. Being whole, a sum other
// than 0 has a root of at least 1, so truncation cannot yield 0.
double NormFactorOf(int64_t sumOfSquares, size_t count, uint32_t pixelType) {
  if (sumOfSquares == 0) return 1;
  const double norm = std::sqrt(double(sumOfSquares));
  return 1 / (count < kLongVector && pixelType == OVRA_IMAGE_U8 ? norm : std::trunc(norm));
}

double GrayvalueScore(std::span<const int16_t> a, float aFactor, std::span<const int16_t> b,
                      float bFactor) {
  return std::max(0.0, double(DotProductI16To64(a, b)) * (aFactor * bFactor));
}

// `a` holds two values per point, so 6 values mean 3 points. The empty case leaves first, since
// `largest` would be 0.
double GradientScore(std::span<const int16_t> a, std::span<const int16_t> b) {
  if (a.empty()) return 0;
  const double largest = double(a.size() / 2) * kUnitLength * kUnitLength;
  return std::max(0.0, double(DotProductI16To64(a, b)) * (1 / largest));
}

}  // namespace PatternMatching
