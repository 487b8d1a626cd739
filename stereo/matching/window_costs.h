// What semi-global matching starts from: how unlike two windows are, wherever the pixels sample
// them.
#pragma once

#include <variant>

#include "stereo/matching/work_rows.h"

namespace Stereo {

using Cost = uint16_t;
inline constexpr Cost kHighestCost = 32767;  // so that the sum of two does not wrap

// The left columns from `first` on, each with `count` disparities from `minDisparity` on.
struct CostLayout {
  int first, columns, minDisparity, count;

  size_t cells() const { return size_t(columns) * count; }
};

class WindowCosts {
 public:
  WindowCosts(Plane<const uint8_t> left, Plane<const uint8_t> right, const CostLayout& layout,
              int window, int cap);

  // For one row after another, from the top: exact sums, limited to kHighestCost.
  void NextRow(Cost* costs);

 private:
  void ComputePixelCosts(int y);
  uint8_t* PixelCosts(int y) const { return pixelCosts_[y % (2 * reach_ + 2)]; }
  template <class Sum>
  void NextRow(const WorkRows<Sum>& sums, Cost* costs);

  Plane<const uint8_t> left_, right_;
  CostLayout layout_;
  int reach_, cap_, y_ = 0;
  WorkRows<uint8_t> leftSamples_, rightSamples_, reversed_, pixelCosts_;
  std::variant<WorkRows<uint16_t>, WorkRows<int32_t>> columnSums_;
};

}  // namespace Stereo
