// Scores from 0 to 1000 in place of what a matcher left in the confidence image; 0 in holes.
#pragma once

#include <cfloat>
#include <vector>

#include "frame/parallel.h"
#include "ovra/stereo.h"
#include "stereo/disparity.h"

namespace Stereo {

// The valid disparities of a band of rows, summed exactly over any range of columns after the
// first.
template <class T>
class DisparitySums {
 public:
  struct Total {
    int64_t sum = 0, count = 0;
  };

  DisparitySums(Plane<T> disparity, Holes<T> holes)
      : disparity_(disparity), holes_(holes), upTo_(disparity.width) {}

  void AddRow(int y, int sign) {
    Total total;
    for (int x = 0; x < disparity_.width; ++x) {
      const T pixel = disparity_(x, y);
      if (!holes_(pixel)) total = {total.sum + sign * int64_t(pixel), total.count + sign};
      upTo_[x] = {upTo_[x].sum + total.sum, upTo_[x].count + total.count};
    }
  }
  Total Between(int before, int last) const {
    return {upTo_[last].sum - upTo_[before].sum, upTo_[last].count - upTo_[before].count};
  }

 private:
  Plane<T> disparity_;
  Holes<T> holes_;
  std::vector<Total> upTo_;
};

inline constexpr size_t kConfidenceWork = 100;  // in bytes that take as long as a pixel

// Block matching: how distinct the match is, and how near to the mean of the window that ends at
// the pixel, or of the first whole one. That window never holds the first row or column.
template <class T>
void MarginsToConfidence(Plane<T> disparity, const BlockMatchingOptions_struct& options,
                         Plane<int16_t> confidence) {
  const Holes<T> holes(options.invalidDisparity, FLT_EPSILON);
  const int window = options.windowSize;
  const double span = double(kUnitsPerPixel) * options.numberOfDisparities;
  const auto score = [&](double value, double margin, typename DisparitySums<T>::Total around) {
    const double distinct =
        2 / (1 + std::exp(-4 * Limited(margin / (window * window), 0., 2.))) - 1;
    if (around.count < 2) return std::sqrt(distinct * 0.0001);
    const double near = std::exp(-4 * (std::abs(double(around.sum) / around.count - value) / span));
    return std::sqrt(distinct * (2 * near / (near + 1)));
  };
  ParallelRows(disparity.height, kConfidenceWork * disparity.width, [&](int begin, int end) {
    DisparitySums<T> sums(disparity, holes);
    const int top = std::max(begin - window, 0);
    for (int y = top + 1; y <= top + window; ++y) sums.AddRow(y, 1);
    for (int y = begin; y < end; ++y) {
      if (y > top + window) {
        sums.AddRow(y, 1);
        sums.AddRow(y - window, -1);
      }
      for (int x = 0; x < disparity.width; ++x) {
        const int last = std::max(x, window);
        int16_t& pixel = confidence(x, y);
        pixel =
            holes(disparity(x, y))
                ? 0
                : int16_t(1000 * score(disparity(x, y), pixel, sums.Between(last - window, last)));
      }
    }
  });
}

// Semi-global matching: how cheap the match is.
template <class T>
void CostsToConfidence(Plane<T> disparity, float invalid, double scale, Plane<int16_t> confidence) {
  const Holes<T> holes(invalid, 1 - FLT_EPSILON);
  const auto score = [scale](int16_t cost) {
    const double cheap = std::exp(-Limited(cost / scale, 0., 6.));
    return int16_t(2000 * cheap / (cheap + 1) + 0.5);
  };
  ParallelRows(disparity.height, kConfidenceWork * disparity.width, [&](int begin, int end) {
    for (int y = begin; y < end; ++y) {
      for (int x = 0; x < disparity.width; ++x)
        confidence(x, y) = holes(disparity(x, y)) ? 0 : score(confidence(x, y));
    }
  });
}

}  // namespace Stereo
