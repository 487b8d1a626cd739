// Selects the pixels of an RGB32 or HSL32 image by three ranges; ovra/colour_selection.h has the
// rules. The destination may be the source.
#pragma once

#include <array>

#include "ovra/colour_selection.h"
#include "platform/services/images/images.h"
#include "platform/services/regions/roi.h"

using ColourPlaneRanges = std::array<ColorPlaneRange, 3>;

Status ColorThresholdImpl(const GRImage_struct* source, GRImage_struct* destination,
                          const ColourPlaneRanges& ranges, uint8_t replacement, int32_t mode);

// Copies the source and paints the selected pixels of the region with 0xAARRGGBB, in HSL32 images
// with alpha 0. A region that is null or empty is the whole image.
Status ColorThresholdPreviewImpl(const GRImage_struct* source, GRImage_struct* destination,
                                 const ROI_struct* roi, const ColourPlaneRanges& ranges,
                                 uint32_t colour, int32_t mode);
