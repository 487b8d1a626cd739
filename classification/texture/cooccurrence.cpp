/*
 * Turns integer pixels into grey levels, counts how often two levels lie a displacement apart, and
 * reduces the counts to seven statistics. CooccurrenceMatrix checks its arguments, quantises the
 * area and passes it to a CooccurrenceCounter as a single window. Measure counts through a table
 * or, for many levels, by sorting; both routes report the occupied pairs of levels to one callback
 * that feeds CellSums. The counter keeps its buffers from window to window, so the table has to be
 * all zero again when a count ends.
 */
#include "classification/texture/cooccurrence.h"

#include <bit>
#include <cmath>
#include <limits>

#include "frame/parallel.h"
#include "platform/services/images/scratch_image.h"
#include "platform/services/regions/rectangles.h"
#include "platform/services/regions/roi_shapes.h"

namespace Classification {
namespace {

constexpr int kMostBitsForTable = 8;
constexpr size_t kMostTabulatedCounts = 2048;
constexpr double kLeastVariance = 1e-6;

// Over the cells of a matrix of counts. As it is symmetric, i and j have the same moments.
struct CellSums {
  double difference = 0, squaredDifference = 0, closeness = 0, information = 0;
  double level = 0, squaredLevel = 0, product = 0, squaredCount = 0, largestCount = 0;

  // The cell (i, j) and, off the diagonal, its mirror image.
  void Add(double i, double j, double count, double cellInformation) {
    // Off the diagonal one call stands for two cells: (2, 5) with count 3 has weight 6 and
    // distance 3, so `difference` grows by 18, `closeness` by 1.5 and `level` by 6 * 7 / 2 = 21.
    const double cells = i == j ? 1 : 2, weight = cells * count, distance = std::abs(i - j);
    difference += weight * distance;
    squaredDifference += weight * distance * distance;
    closeness += weight / (distance + 1);
    information += cells * cellInformation;
    level += weight * (i + j) / 2;
    squaredLevel += weight * (i * i + j * j) / 2;
    product += weight * i * j;
    squaredCount += weight * count;
    largestCount = std::max(largestCount, count);
  }

  CooccurrenceStatistics Statistics(double total) const {
    const double mean = level / total, variance = squaredLevel / total - mean * mean;
    // The order matters, as a feature number is an index into this array. A window of one level
    // has variance 0, and its correlation is given as 0 instead of 0 / 0.
    return {difference / total,
            squaredDifference / total,
            information,
            closeness / total,
            variance < kLeastVariance ? 0 : (product / total - mean * mean) / variance,
            squaredCount / (total * total),
            largestCount / total};
  }
};

}  // namespace

RectBounds TextureArea(const GRImage_struct* image, const ROI_struct* roi) {
  if (GetROIContourCount(roi) == 0) return BoundsOf(image);
  ThrowUnless(ROIIsClosed(roi), kRegionNotClosed);
  const ROIContour_struct* contour = GetROIContour(roi, 0);
  ThrowUnless(contour->kind == OVRA_CONTOUR_RECT, kContourTypeNotSupported);
  RectBounds bounds;
  ThrowUnless(CalcROIContourExtents(contour, &bounds) == kSuccess, kBadRegion);
  return Intersection(bounds, BoundsOf(image));
}

ValueRange RangeOfType(uint32_t type) {
  ValueRange range;
  ForIntegerType(type, [&]<class P>(P) {
    range = {std::numeric_limits<ValueOf<P>>::min(), std::numeric_limits<ValueOf<P>>::max()};
  });
  return range;
}

void CheckLevels(int32_t levels, uint32_t type) {
  const auto [low, high] = RangeOfType(type);
  ThrowUnless(levels >= 1 && levels <= high - low + 1, kTextureBadGrayLevels);
}

bool HoldsAPair(int width, int height, const CooccurrenceOptions_struct& options) {
  // Widened first, because the absolute value of INT32_MIN does not fit an int.
  return width > std::abs(int64_t{options.displacementX}) &&
         height > std::abs(int64_t{options.displacementY});
}

// Needs a size that HoldsAPair accepts, or no columns or rows are left. With 16 levels a level
// takes 4 bits, so the table has 1 << 8 = 256 cells; `codes_` has one more because CountInTable
// writes a code before it knows whether the cell is new.
CooccurrenceCounter::CooccurrenceCounter(const CooccurrenceOptions_struct& options, int width,
                                         int height)
    : options_(options),
      columns_(width - std::abs(options.displacementX)),
      rows_(height - std::abs(options.displacementY)),
      total_(2.0 * columns_ * rows_),
      levelBits_(std::bit_width(uint32_t(options.levels - 1))),
      counts_(levelBits_ <= kMostBitsForTable ? 1 << 2 * levelBits_ : 0),
      codes_(counts_.empty() ? size_t(columns_) * rows_ : counts_.size() + 1),
      information_(1) {
  while (information_.size() < std::min(size_t(total_) + 1, kMostTabulatedCounts))
    information_.push_back(Information(information_.size()));
}

double CooccurrenceCounter::Information(size_t count) const {
  if (count < information_.size()) return information_[count];
  const double share = double(count) / total_;
  return -share * std::log(share);
}

void CooccurrenceCounter::ForEachPair(Plane<const uint16_t> window, auto visit) const {
  const auto [levels, dx, dy] = options_;
  // A negative displacement moves the start of `first` instead of `second`: for dx = -2, `first`
  // starts at column 2 and `second` at 0.
  const auto first = window.part(std::max(-dx, 0), std::max(-dy, 0), columns_, rows_);
  const auto second = window.part(std::max(dx, 0), std::max(dy, 0), columns_, rows_);
  for (int y = 0; y < first.height; ++y) {
    for (int x = 0; x < first.width; ++x) visit(first(x, y), second(x, y));
  }
}

// These two call visit(i, j, pairs) once for each two levels that occur, in either order.
void CooccurrenceCounter::CountInTable(Plane<const uint16_t> window, auto visit) {
  const int bits = levelBits_;
  size_t* const counts = counts_.data();
  uint32_t* end = codes_.data();
  ForEachPair(window, [&](uint32_t i, uint32_t j) {
    // The code is written for each pair but kept only if its counter was 0, so `codes_` lists an
    // occupied cell once.
    const uint32_t code = i << bits | j;
    *end = code;
    end += counts[code]++ == 0;
  });
  for (const uint32_t code : std::span(codes_.data(), end)) {
    const uint32_t i = code >> bits, j = code - (i << bits);
    // Emptying the cells restores the zeros for the next window and also merges the two orders:
    // with 4 bits, (3, 5) twice and (5, 3) once give codes 53 and 83; whichever comes first gets
    // all 3 pairs and the other finds 0.
    size_t pairs = std::exchange(counts[code], 0);
    pairs += std::exchange(counts[j << bits | i], 0);
    if (pairs > 0) visit(i, j, pairs);
  }
}

void CooccurrenceCounter::CountBySorting(Plane<const uint16_t> window, auto visit) {
  const int bits = levelBits_;
  auto next = codes_.begin();
  // Putting the smaller level in the high bits makes both orders equal, so each run of the sorted
  // codes is one pair of levels and its length the number of pairs.
  ForEachPair(window,
              [&](uint32_t i, uint32_t j) { *next++ = std::min(i, j) << bits | std::max(i, j); });
  std::ranges::sort(codes_);
  for (auto run = codes_.begin(); run != codes_.end(); run = next) {
    next = std::find_if(run, codes_.end(), [&](uint32_t code) { return code != *run; });
    const uint32_t i = *run >> bits;
    visit(i, *run - (i << bits), next - run);
  }
}

CooccurrenceStatistics CooccurrenceCounter::Measure(Plane<const uint16_t> window,
                                                    Plane<double> matrix) {
  CellSums sums;
  const auto add = [&](int i, int j, int64_t pairs) {
    // `total_` counts each pair in both orders. Two equal levels add both to one cell, others one
    // to each mirror cell: one pair (2, 2) and three pairs (1, 2) give 2 + 3 + 3 = 8 for 4 pairs.
    const int64_t count = i == j ? 2 * pairs : pairs;
    sums.Add(i, j, double(count), Information(count));
    if (!matrix.empty()) matrix(i, j) = matrix(j, i) = double(count) / total_;
  };
  if (counts_.empty()) {
    CountBySorting(window, add);
  } else {
    CountInTable(window, add);
  }
  return sums.Statistics(total_);
}

std::vector<double> CooccurrenceMatrix(const GRImage_struct* image, const ROI_struct* roi,
                                       const CooccurrenceOptions_struct& options,
                                       std::span<const int32_t> features,
                                       TypedArray2D<double>* matrix) {
  const RectBounds area = TextureArea(image, roi);
  const int width = RectOf(area).width, height = RectOf(area).height;
  ThrowUnless(HoldsAPair(width, height, options), kNoPixels);
  ThrowUnless(options.levels >= 1, kTextureBadGrayLevels);
  CheckLevels(options.levels, image->type);
  if (matrix) matrix->Reset();
  // As unsigned, a negative number becomes a huge one and fails the same comparison, so it cannot
  // index outside the statistics below.
  for (const uint32_t feature : features)
    ThrowUnless(feature <= OVRA_COOCCURRENCE_MAXIMUM_PROBABILITY, kTextureBadFeature);

  const AutoGRImage quantised(OVRA_IMAGE_U16, width, height);
  const Plane<uint16_t> levels = WritablePixelsOf<PixelU16>(quantised);
  ForIntegerType(image->type, [&]<class P>(P) {
    ParallelMapPixels(levels, Quantiser{RangeOfType(image->type), options.levels},
                      PartOf(PixelsOf<P>(image), area));
  });
  if (matrix) matrix->Resize(options.levels, options.levels);
  const CooccurrenceStatistics all =
      CooccurrenceCounter(options, width, height)
          .Measure(levels, matrix ? matrix->plane() : Plane<double>{});
  if (features.empty()) return {all.begin(), all.end()};
  std::vector<double> values;
  for (const int32_t feature : features) values.push_back(all[feature]);
  return values;
}

}  // namespace Classification
