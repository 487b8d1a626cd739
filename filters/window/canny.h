// Canny's edge detector; ovra/filters.h has the rules.
#pragma once

#include "platform/services/images/images.h"

Status CannyEdgeFilterImpl(const GRImage_struct* source, GRImage_struct* destination, double sigma,
                           double upperThreshold, double lowerThreshold, int windowSize);
