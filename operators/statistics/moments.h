// Count, extremes, mean and standard deviation: what most grey-level statistics report.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <span>

#include "platform/kernels/kernel.h"

// A NaN value changes neither extreme, and makes mean and deviation NaN; so does a count of 0.
struct Moments {
  int64_t count = 0;
  double sum = 0, squares = 0;
  float minimum = INFINITY, maximum = -INFINITY;

  KERNEL_INLINE void Add(const Moments& other) {
    count += other.count;
    sum += other.sum;
    squares += other.squares;
    minimum = std::min(minimum, other.minimum);
    maximum = std::max(maximum, other.maximum);
  }
  KERNEL_INLINE void Add(float value) { Add({1, value, double{value} * value, value, value}); }

  double Mean() const { return sum / double(count); }
  // Of the population. Equal values give exactly 0, whatever the sums lost in rounding.
  double Deviation() const {
    const double variance = squares / double(count) - Mean() * Mean();
    return variance < 0 || (variance > 0 && minimum == maximum) ? 0 : std::sqrt(variance);
  }
};

// Cuts `pixels` into blocks of its full height, the last perhaps narrower, and adds each to its
// element of `blocks`. T is the value of a grey type.
template <class T>
void AddBlockMoments(Plane<const T> pixels, int blockWidth, std::span<Moments> blocks);

// Of all pixels, on all cores.
template <class T>
Moments MomentsOf(Plane<const T> pixels);
