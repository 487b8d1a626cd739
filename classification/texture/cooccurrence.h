// How often two grey levels lie a displacement apart; ovra/texture.h has the statistics.
// Failures are thrown.
#pragma once

#include <array>
#include <span>
#include <vector>

#include "frame/objects/typed_array.h"
#include "ovra/texture.h"
#include "platform/services/images/images.h"
#include "platform/services/regions/roi.h"

namespace Classification {

inline constexpr CooccurrenceOptions_struct kDefaultCooccurrenceOptions{
    .levels = 16, .displacementX = 1, .displacementY = 1};

// The bounds of the region's first contour, a rectangle, within the image; without one, all of it.
RectBounds TextureArea(const GRImage_struct* image, const ROI_struct* roi);

struct ValueRange {
  double low, high;
};
// Of an integer type, else kTypeNotSupported.
ValueRange RangeOfType(uint32_t type);
// At least one level, and no more than the type has values.
void CheckLevels(int32_t levels, uint32_t type);
bool HoldsAPair(int width, int height, const CooccurrenceOptions_struct& options);

// Cuts a range into levels of equal width; values beyond it go to the first and the last.
struct Quantiser {
  ValueRange range;
  int32_t levels;

  KERNEL_INLINE uint16_t operator()(double value) const {
    constexpr double kBelowBoundary = 1e-9;
    constexpr float kBelowOne = 0.999999f;
    const float share = float((value - range.low - kBelowBoundary) / (range.high - range.low));
    return uint16_t(int32_t(float(levels) * std::min(std::max(share, 0.0f), kBelowOne)));
  }
};

using CooccurrenceStatistics = std::array<double, OVRA_COOCCURRENCE_MAXIMUM_PROBABILITY + 1>;

// For one thread and windows of one size, which holds a pair. Measuring takes no further memory.
class CooccurrenceCounter {
 public:
  CooccurrenceCounter(const CooccurrenceOptions_struct& options, int width, int height);

  // Writes the occupied cells of `matrix`, unless that is empty.
  CooccurrenceStatistics Measure(Plane<const uint16_t> window, Plane<double> matrix = {});

 private:
  void ForEachPair(Plane<const uint16_t> window, auto visit) const;
  void CountInTable(Plane<const uint16_t> window, auto visit);
  void CountBySorting(Plane<const uint16_t> window, auto visit);
  double Information(size_t count) const;

  CooccurrenceOptions_struct options_;
  int columns_, rows_;               // of pairs
  double total_;                     // twice the pairs
  int levelBits_;                    // a pair is coded as one level << levelBits_ | the other
  std::vector<size_t> counts_;       // by code, and all 0 between windows; empty for many levels
  std::vector<uint32_t> codes_;      // of the occupied cells or, for many levels, of all pairs
  std::vector<double> information_;  // -p ln p for the smaller counts
};

// The listed statistics, or all. `matrix` may be null.
std::vector<double> CooccurrenceMatrix(const GRImage_struct* image, const ROI_struct* roi,
                                       const CooccurrenceOptions_struct& options,
                                       std::span<const int32_t> features,
                                       TypedArray2D<double>* matrix);

}  // namespace Classification
