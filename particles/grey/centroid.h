#pragma once

#include "platform/services/images/images.h"

// The centre of a grey image, weighted by its pixel values. `mask` is null or U8. With a total
// weight of 0 it is pixel (width / 2, height / 2) of the part that the mask's rectangle covers, or
// of the whole image.
Status CentroidImpl(const GRImage_struct* image, const GRImage_struct* mask, PointFloat& centre);
