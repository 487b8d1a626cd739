#pragma once

#include "platform/services/regions/roi.h"

// The region's own colour and that of every contour.
inline void SetROIColour(ROI_struct* roi, RGB_struct colour) {
  roi->colour = colour;
  for (ROIContour_struct& contour : WritableContoursOf(roi)) contour.colour = colour;
}
