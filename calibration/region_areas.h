#pragma once

#include <span>

#include "operators/quantify.h"

// Replaces the areas in pixels by real-world areas, and says which of them are valid. `image` has a
// calibration; the other arguments are as Quantify2Impl has filled them.
Status QuantifyRegionAreasCalibrated(const GRImage_struct* image, const GRImage_struct* labels,
                                     QuantifyReport2& global, std::span<QuantifyReport2> regions);
