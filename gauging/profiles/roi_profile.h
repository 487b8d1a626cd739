// The grey levels along the outlines of a region.
#pragma once

#include "operators/statistics/line_profile.h"
#include "platform/services/regions/roi.h"

// Walks the contours in their order; `points` gets the place of each value. Pixels beyond the grey
// image are left out, but a point or a straight side wholly beyond it is kBadRegion, except for the
// sides of an annulus. A failure empties the report and the points.
Status ROIProfileImpl(const GRImage_struct* image, const ROI_struct* roi, ProfileReport& report,
                      TypedArray1D<Point_struct>& points);
