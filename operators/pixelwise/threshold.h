// The manual threshold of grey images.
#pragma once

#include <cstdint>

#include "platform/services/images/images.h"

// Both ends lie inside. On an integer image the three numbers are first limited to the type's range
// and lose their fraction, and NaN counts as 0. A range that is reversed then is empty.
struct ThresholdRange {
  float rangeMin, rangeMax;
  float newValue;
  uint8_t useNewValue;  // 0: pixels inside keep their value
};

// Pixels outside the range become 0. A NaN pixel becomes 0 when the others get a new value, and
// stays when they keep theirs.
// `destination` has the source's type and takes its size and attributes; it may be the source.
Status ThresholdImpl(const GRImage_struct* source, GRImage_struct* destination,
                     const ThresholdRange& range);

// For an image whose pixels are now 0 or `value`, limited to their type: records the bits that it
// needs, at least 8, as the depth of an I16 or U16 image, so that the pixels survive a conversion
// to 8 bits. A value of 0 changes nothing, and an I16 image without a depth stays without one.
Status FitBitDepthToValue(GRImage_struct* image, float value);
