// Removing perspective and distortion from an image.
#pragma once

#include "platform/services/images/images.h"
#include "platform/services/regions/roi.h"

// As ovraCorrectCalibratedImage. `roi` may be null.
Status CorrectCalibratedImageImpl(GRImage_struct* destination, const GRImage_struct* source,
                                  const ROI_struct* roi, float greyFill, uint32_t colourFill,
                                  uint32_t interpolation);
