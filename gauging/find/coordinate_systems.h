// Coordinate systems that are fixed to a part, and regions that follow them.
#pragma once

#include <span>

#include "platform/services/regions/roi.h"

// The x axis runs from the first point towards the second; its angle lies within half a turn of 0,
// counter-clockwise on the screen. The origin is the first of two points, or else the foot of the
// third on the axis, truncated. Any result may be null. kTooFewPoints below two points, and for a
// foot on an axis whose points coincide.
Status BuildCoordinateSystemImpl(std::span<const Point_struct> points, Point_struct* origin,
                                 float* radians, float* degrees);

// `destination` becomes a copy of `source` that has the place in `measurement` which the source has
// in `reference`. After a failure some of its contours may be unmoved.
Status TransformROIImpl(const ROI_struct* source, const CoordinateSystem& reference,
                        const CoordinateSystem& measurement, ROI_struct* destination);
