#pragma once

#include "platform/services/regions/roi.h"

// A copy of the environment's region; an empty one for null. Throws kBadRegion.
inline AutoROI WorkingCopyOf(const GW_ROI* hostRegion) {
  return {hostRegion ? CreateFromGWROI(hostRegion) : CreateROI(), kBadRegion};
}

// The region's own colour and that of every contour.
inline void SetROIColor(ROI_struct* roi, RGB_struct colour) {
  roi->colour = colour;
  for (ROIContour_struct& contour : WritableContoursOf(roi)) contour.colour = colour;
}
