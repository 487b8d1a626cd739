// Otsu's method: splits a histogram into the two classes that scatter least.
#pragma once

#include <array>
#include <cstdint>

#include "codes/matrix/support/grey_picture.h"

using GreyCounts = std::array<int32_t, 256>;

GreyCounts CountGreyValues(GreyView picture);

// The last value of the lower class. Class means are whole numbers, and the lowest threshold wins
// a tie. One value alone is its own threshold; without any it is 255.
int MinScatterThreshold(const GreyCounts& counts);
