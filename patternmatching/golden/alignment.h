// The points by which a golden template is laid exactly on a part. Images are U8; failures are
// thrown.
#pragma once

#include <vector>

#include "geometry/fits/projection.h"
#include "platform/services/images/images.h"

namespace Inspection {

// Points on edges that resemble nothing in their neighbourhood, the most distinct first.
std::vector<Point_struct> ChooseAlignmentPoints(const GRImage_struct* golden);

// `mapping` leads from the template to the image; it is returned if too few points are found.
PerspectiveMapping RefineGoldenAlignment(const GRImage_struct* golden, const GRImage_struct* image,
                                         const PerspectiveMapping& mapping,
                                         std::span<const Point_struct> points);

}  // namespace Inspection
