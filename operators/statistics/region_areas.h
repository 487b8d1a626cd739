#pragma once

#include <span>

#include "calibration/view/view.h"
#include "operators/statistics/quantify.h"

// For a calibration that is not linear: sets the area of each region with pixels to the real-world
// area of its label's particles, as far as they lie in the image, and clears `calibrationValid`
// where the calibration does not hold. Without `labels` all pixels have label 1. Defined in
// calibration/region_areas.cpp.
Status QuantifyRegionAreasCalibrated(const GRImage_struct* image, const GRImage_struct* labels,
                                     const ImageCalibrationView& view,
                                     std::span<QuantifyReport2> regions);
