// A region that stands for an upright rectangle.
#pragma once

#include "platform/services/regions/roi.h"

// The edges of the first contour as they are stored. It is a rectangle, or a rotated one whose
// angle is within 0.001 radian of 0; anything else is kBadRegion.
Status GetRectFromROI(const ROI_struct* roi, RectBounds* rect);
