// Histograms of the three planes of an RGB32 or HSL32 image, under a U8 mask if there is one.
// ovra/colour_histograms.h has the rules.
#pragma once

#include <array>

#include "operators/statistics/histogram.h"
#include "platform/services/images/cie.h"

using PlaneReports = std::array<HistogramReport*, 3>;

// The first four modes, with sums in single precision.
Status ColorHistogramImpl(const GRImage_struct* image, const GRImage_struct* mask,
                          int32_t classCount, int32_t mode, const PlaneReports& reports);

// All six modes. `ranges` is null, or one for each plane.
Status ColorHistogram3Impl(const GRImage_struct* image, const GRImage_struct* mask,
                           int32_t classCount, int32_t mode, const WhitePoint& white,
                           const PixelValueRange* ranges, const PlaneReports& reports);
