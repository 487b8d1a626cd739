// The edge search along a contour of any shape.
#pragma once

#include "gauging/edgesearch/edge_search.h"

// Follows the first contour as ovraEdgeTool4 does, and leaves in `search` the edges and the
// derivative of the whole path, under the image's calibration. Noise is measured. Throws;
// kBadRegion without a contour that is a path.
void EdgeSearchAlongPath(EdgeSearch& search, const GRImage_struct* image, const ROI_struct* roi,
                         bool reverse);

// Searches an arc from its start angle counter-clockwise to its end angle, in degrees, or
// backwards.
void EdgeSearchAlongArc(EdgeSearch& search, const GRImage_struct* image, Point_struct centre,
                        int32_t radius, double startAngle, double endAngle, bool reverse);
