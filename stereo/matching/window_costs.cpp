#include "stereo/matching/window_costs.h"

#include "stereo/matching/prefilters.h"

namespace Stereo {
namespace {

// Three rows for each of two channels: the value, and its extremes within half a pixel.
enum { kValue, kLow, kHigh, kGradient = 0, kIntensity = 3, kSampleRows = 6 };
constexpr int kIntensityShift = 2;

KERNEL void FindExtremes(const uint8_t* values, int width, uint8_t* low, uint8_t* high) {
  const auto set = [=](int x, int before, int after) {
    const uint8_t value = values[x];
    const uint8_t a = uint8_t((value + values[before]) / 2),
                  b = uint8_t((value + values[after]) / 2);
    low[x] = std::min(value, std::min(a, b));
    high[x] = std::max(value, std::max(a, b));
  };
  set(0, 0, 1);
  LANES for (int x = 1; x < width - 1; ++x) set(x, x - 1, x + 1);
  set(width - 1, width - 2, width - 1);
}

void Sample(Plane<const uint8_t> image, int y, int cap, const WorkRows<uint8_t>& rows) {
  XSobelRow(image, std::max(y - 1, 0), y, std::min(y + 1, image.height - 1), cap, rows[kGradient]);
  std::copy_n(image.row(y), image.width, rows[kIntensity]);
  // As in the gradient, odd as that is for brightness; disparities depend on it.
  rows[kIntensity][0] = rows[kIntensity][image.width - 1] = uint8_t(cap);
  for (const int channel : {kGradient, kIntensity})
    FindExtremes(rows[channel], image.width, rows[channel + kLow], rows[channel + kHigh]);
}

// From column `last` to the left, and again from the right end when the row runs out.
KERNEL void Reverse(const uint8_t* row, int width, int last, int count, uint8_t* out) {
  for (int done = 0; done < count; last = width - 1) {
    const int part = std::min(last + 1, count - done);
    std::reverse_copy(row + last + 1 - part, row + last + 1, out + done);
    done += part;
  }
}

// One left pixel beside the right ones of its disparities.
class Comparison {
 public:
  KERNEL_INLINE Comparison(const WorkRows<uint8_t>& left, int x, const WorkRows<uint8_t>& right,
                           int start, int channel)
      : value_(left[channel][x]),
        low_(left[channel + kLow][x]),
        high_(left[channel + kHigh][x]),
        values_(right[channel] + start),
        lows_(right[channel + kLow] + start),
        highs_(right[channel + kHigh] + start) {}

  KERNEL_INLINE uint8_t operator()(ptrdiff_t k) const {
    return std::min(Outside(value_, lows_[k], highs_[k]), Outside(values_[k], low_, high_));
  }

 private:
  static KERNEL_INLINE uint8_t Outside(uint8_t value, uint8_t low, uint8_t high) {
    return uint8_t(std::max(value, low) - std::min(value, high));
  }

  uint8_t value_, low_, high_;
  const uint8_t *values_, *lows_, *highs_;
};

// Birchfield and Tomasi's cost, which bears sampling: how far a value lies outside what the other
// row has within half a pixel. A column's last block may reach into the next column, which is
// written after it.
KERNEL void CalcPixelCostBT(const WorkRows<uint8_t>& left, const WorkRows<uint8_t>& reversed,
                            CostLayout layout, uint8_t* costs) {
  for (int x = 0; x < layout.columns; ++x, costs += layout.count) {
    const int start = layout.columns - 1 - x;
    const Comparison gradient(left, layout.first + x, reversed, start, kGradient);
    const Comparison intensity(left, layout.first + x, reversed, start, kIntensity);
    InBlocks(layout.count, [&](ptrdiff_t k) {
      costs[k] = uint8_t(gradient(k) + uint8_t(intensity(k) >> kIntensityShift));
    });
  }
}

// Nothing leaves if `leaving` is null.
template <class Sum>
KERNEL void SlideDown(const uint8_t* entering, const uint8_t* leaving, size_t cells, Sum* sums) {
  if (leaving) {
    LANES for (size_t i = 0; i < cells; ++i) sums[i] += entering[i] - leaving[i];
  } else {
    LANES for (size_t i = 0; i < cells; ++i) sums[i] += entering[i];
  }
}

// The first and the last column are repeated outwards. `running` has room for one column.
template <class Sum>
KERNEL void SlideAlong(const Sum* sums, CostLayout layout, int reach, Sum* running, Cost* costs) {
  const int count = layout.count;
  const auto column = [&](int x) {
    return sums + size_t(Limited(x, 0, layout.columns - 1)) * count;
  };
  std::fill_n(running, count, 0);
  for (int x = -reach - 1; x < reach; ++x) {
    const Sum* const entering = column(x);
    LANES for (int k = 0; k < count; ++k) running[k] += entering[k];
  }
  for (int x = 0; x < layout.columns; ++x, costs += count) {
    const Sum *const entering = column(x + reach), *const leaving = column(x - reach - 1);
    LANES for (int k = 0; k < count; ++k) {
      const Sum sum = Sum(running[k] + entering[k] - leaving[k]);
      running[k] = sum;
      costs[k] = Cost(std::min<Sum>(sum, kHighestCost));
    }
  }
}

// With a spare column at the end.
std::variant<WorkRows<uint16_t>, WorkRows<int32_t>> NewColumnSums(const CostLayout& layout,
                                                                  int window, int cap) {
  const size_t cells = layout.cells() + layout.count;
  if (window * window * (2 * cap + (255 >> kIntensityShift)) <= UINT16_MAX)
    return WorkRows<uint16_t>(cells, 1, 0);
  return WorkRows<int32_t>(cells, 1, 0);
}

}  // namespace

WindowCosts::WindowCosts(Plane<const uint8_t> left, Plane<const uint8_t> right,
                         const CostLayout& layout, int window, int cap)
    : left_(left),
      right_(right),
      layout_(layout),
      reach_(window / 2),
      cap_(cap),
      leftSamples_(left.width, kSampleRows),
      rightSamples_(left.width, kSampleRows),
      reversed_(layout.columns + layout.count, kSampleRows, 0),
      pixelCosts_(layout.cells(), window + 1),
      columnSums_(NewColumnSums(layout, window, cap)) {}

void WindowCosts::ComputePixelCosts(int y) {
  Sample(left_, y, cap_, leftSamples_);
  Sample(right_, y, cap_, rightSamples_);
  const int last = layout_.first + layout_.columns - 1 - layout_.minDisparity;
  for (int row = 0; row < kSampleRows; ++row)
    Reverse(rightSamples_[row], right_.width, last, layout_.columns + layout_.count,
            reversed_[row]);
  CalcPixelCostBT(leftSamples_, reversed_, layout_, PixelCosts(y));
}

// The first row is repeated upwards; at the bottom the window stops moving.
template <class Sum>
void WindowCosts::NextRow(const WorkRows<Sum>& sums, Cost* costs) {
  const size_t cells = layout_.cells();
  if (y_ == 0) {
    for (int y = 0; y <= reach_; ++y) ComputePixelCosts(y);
    for (int y = -reach_; y <= reach_; ++y)
      SlideDown(PixelCosts(std::max(y, 0)), nullptr, cells, sums[0]);
  } else if (y_ + reach_ < left_.height) {
    ComputePixelCosts(y_ + reach_);
    SlideDown(PixelCosts(y_ + reach_), PixelCosts(std::max(y_ - reach_ - 1, 0)), cells, sums[0]);
  }
  SlideAlong(sums[0], layout_, reach_, sums[0] + cells, costs);
  ++y_;
}

void WindowCosts::NextRow(Cost* costs) {
  std::visit([&](const auto& sums) { NextRow(sums, costs); }, columnSums_);
}

}  // namespace Stereo
