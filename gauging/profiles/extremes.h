// Peaks and valleys of a series, found between its samples.
#pragma once

#include <span>

#include "frame/objects/typed_array.h"
#include "ovra/profiles.h"

// Fits a parabola to each `width` (3 or more) neighbouring values, and reports the vertices that
// lie within half a sample of the middle of their window, or leap over it from one window to the
// next: peaks above the threshold, or valleys below it. Of two that are at most one sample apart,
// the sharper stays. A failure changes nothing.
Status DetectExtremesImpl(std::span<const double> values, double threshold, int32_t width,
                          bool valleys, TypedArray1D<ExtremeReport>& extremes);
