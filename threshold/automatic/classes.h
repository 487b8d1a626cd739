// An image's values as numbered classes, in the form that callers get them. Everything here throws.
#pragma once

#include <algorithm>
#include <span>
#include <vector>

#include "ovra/threshold.h"

struct ThresholdClasses {
  int lowest = 0, levelCount = 0;             // the values of a table; a power of two of them
  std::vector<ThresholdRange_struct> ranges;  // `newValue` is the number of the class

  // The class of each value at the index of its low bits, so negative values come last.
  template <class Entry>
  std::vector<Entry> Table() const {
    std::vector<Entry> table(levelCount);
    for (const ThresholdRange_struct& range : ranges) {
      const int last = std::min(int(range.rangeMax), lowest + levelCount - 1);
      for (int value = std::max(int(range.rangeMin), lowest); value <= last; ++value)
        table[value & (levelCount - 1)] = Entry(range.newValue);
    }
    return table;
  }
};

// Below the threshold, and from it up, for an image of this type with `levelCount` levels.
ThresholdClasses TwoClassesAt(int32_t threshold, uint32_t type, int levelCount);

// Whether 16-bit values stay what they are, or become 256 steps from the least to the greatest, as
// those of a float image always do.
enum class ClassUnits { kValues, kSteps };

// From two classes to one for each level. Only the pixels under the U8 mask count, if there is one.
ThresholdClasses AutoMThresholdImpl(const GRImage_struct* source, const GRImage_struct* mask,
                                    int classCount, ClassUnits units);
