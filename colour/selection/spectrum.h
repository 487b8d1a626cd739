// Colour spectra: the shares of an image's pixels in hue sectors, each split by saturation, and in
// a dark and a pale bin. ovra/colour_selection.h has the layout.
#pragma once

#include <array>
#include <span>
#include <vector>

#include "platform/services/images/colour_rows.h"
#include "platform/services/regions/roi.h"

inline constexpr int kFewestSpectrumBins = 16, kMostSpectrumBins = 60;

// The bin of an HSL pixel.
class SpectrumBins {
 public:
  SpectrumBins(int binCount, int saturationThreshold);

  int count() const { return count_; }
  uint8_t operator()(uint32_t hsl) const {
    const Rule& rule = bySaturation_[PlaneOf(hsl, 1)];
    const int row = rule.row * (PlaneOf(hsl, 2) >= rule.darkBelow);  // or kDark, without a branch
    return byHue_[row][PlaneOf(hsl, 0)];
  }

 private:
  enum Row : uint8_t { kDark, kPale, kWeak, kStrong };
  struct Rule {
    uint8_t darkBelow;
    Row row;
  };
  int count_;
  uint8_t byHue_[4][256];
  std::array<Rule, 256> bySaturation_;
};

// Spreads the hues over their neighbours in saturation and, with 30 or 58 bins, in hue; the sum
// stays.
std::vector<double> SmoothSpectrumBins(std::span<const double> spectrum);

// A region that is null or empty is the whole image. These two throw.
std::vector<double> LearnColorImpl(const GRImage_struct* image, const ROI_struct* roi,
                                   int32_t sensitivity, int32_t saturationThreshold);
// For each contour a score from 0 to 1000, or -1000 where no colour counts.
std::vector<int32_t> MatchColorImpl(const GRImage_struct* image, std::span<const double> learnt,
                                    const ROI_struct* roi, int32_t saturationThreshold);
