#pragma once

#include <span>

#include "ovra/transforms.h"
#include "platform/services/images/images.h"

// Straightens a four-cornered region into `destination`, which has the source's type and may be the
// source. The corners are those of the first contour of `roi`: a rectangle, a rotated rectangle or
// a polygon of four corners (else kBadRegion). Without a region they are the first four of
// `corners` (else kTooFewCorners), from the top left clockwise. The source's calibration is
// ignored. Failures are thrown.
void ExtractTetragonImpl(const GRImage_struct* source, GRImage_struct* destination,
                         const ROI_struct* roi, std::span<const PointFloat> corners,
                         const ExtractTetragonOptions& options);
