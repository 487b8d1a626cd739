// The colour spectra of windows of an image. Failures are thrown.
#pragma once

#include <memory>

#include "colour/selection/spectrum.h"
#include "geometry/rotated_outline.h"

namespace PatternMatching::Colour {

inline constexpr int kSensitivities = 3, kMostBins = 58;
constexpr int BinCountOf(int sensitivity) { return (14 << sensitivity) + 2; }

using BinFlags = std::array<uint32_t, kMostBins>;  // not 0 for an ignored colour
using BinCounts = std::array<int32_t, kMostBins>;

struct ColorSpectrum {
  int32_t binCount = kMostBins;
  std::array<double, kMostBins> shares{};
  int32_t pixelCount = 0;
  double hueBinWidth = 0;
  int32_t step = 0;  // between the rows and columns that count
  uint32_t smoothing = 1;

  // A spectrum like this one, of those pixels.
  ColorSpectrum Of(const BinCounts& counts) const;
  // Takes up to `share` from each flagged bin and spreads it over the rest. Throws
  // kColorLearnNoColors if there is none.
  void RemoveFlagged(const BinFlags& flags, double share = 1);
  // Unless `smoothing` is 0.
  void Smooth();
  // From 0 to about 2.
  double DistanceTo(const ColorSpectrum& other) const;
};

// The bins of a region's pixels, worked out as they are needed.
class BinnedRegion {
 public:
  // The image is RGB32 or HSL32.
  BinnedRegion(const GRImage_struct* image, const RectBounds& region, int binCount,
               int saturationThreshold);

  // Adds `weight` for each step-th row and column of bounds that lie in the region.
  void Count(const RectBounds& bounds, int step, BinCounts& counts, int weight = 1);
  BinCounts CountsOf(const RectBounds& bounds, int step);
  // What lies outside the region is left out.
  BinCounts CountsOf(const RotatedOutline& outline);

 private:
  const uint8_t* Row(int y, int left, int right);

  PlaneConverter converter_;
  SpectrumBins binOf_;
  Plane<const uint32_t> pixels_;
  int runsPerRow_;
  std::unique_ptr<uint8_t[]> bins_;
  std::vector<uint8_t> isBinned_;  // for each run
};

// After a small move by whole steps it counts only what has entered and left.
class SlidingWindow {
 public:
  SlidingWindow(BinnedRegion& region, int width, int height, int step)
      : region_(region), width_(width), height_(height), step_(step) {}

  const BinCounts& MoveTo(Point_struct corner);

 private:
  BinnedRegion& region_;
  int width_, height_, step_;
  RectBounds bounds_{};
  BinCounts counts_{};
};

// The indices by ascending key. Equal keys come in the order of a quicksort, on which results
// depend.
std::vector<int> IndexSortAscending(std::span<const float> keys);

}  // namespace PatternMatching::Colour
