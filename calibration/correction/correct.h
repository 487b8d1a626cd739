// Removing perspective and distortion from an image.
#pragma once

#include "platform/services/images/images.h"
#include "platform/services/regions/roi.h"

// As ovraCorrectCalibratedImage. `roi` may be null.
Status CorrectCalibratedImageImpl(const GRImage_struct* source, GRImage_struct* destination,
                                  const ROI_struct* roi, float greyFill, uint32_t colourFill,
                                  uint32_t interpolation);
