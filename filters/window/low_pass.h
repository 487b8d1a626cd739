// Replaces outliers by the mean of their neighbours; ovra/filters.h has the rules.
#pragma once

#include "platform/services/images/images.h"

// `tolerance` is in percent of that mean.
Status LowPassImpl(GRImage_struct* source, const GRImage_struct* mask, GRImage_struct* destination,
                   int width, int height, float tolerance);
