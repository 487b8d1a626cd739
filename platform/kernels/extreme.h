// The largest or smallest pixel under a structuring element: dilation and erosion.
#pragma once

#include <cstdint>

#include "platform/kernels/kernel.h"
#include "platform/kernels/numbers.h"

enum class Extreme { kMinimum, kMaximum };

// The entries that are not 0 count. They lie unmirrored around ((width - 1) / 2, (height - 1) / 2).
struct ElementByRow {
  Plane<const int32_t> even, odd;  // for these rows of the result; they differ on a hexagonal grid
};

// Over the size of `out`, which is apart from `in`; the border of `in` is filled as far as the
// element reaches. T is uint8_t, int16_t, uint16_t or float. NaN pixels do not count, and where
// nothing counts the result is the opposite end of the type's range (infinite for float).
// No result is above `ceiling`. The time grows with the element's runs, not with its area.
template <class T>
void WindowExtreme(Plane<const T> in, Plane<T> out, const ElementByRow& element, Extreme extreme,
                   std::type_identity_t<T> ceiling = kTop<T>);
