#pragma once

#include <vector>

#include "ovra/types.h"

// The points of a circle's outline from the start angle counter-clockwise to the end angle, in
// radians, or the same points backwards. Ends that meet give the whole circle. `extension` adds as
// many points beyond each end. Point is PointFloat, or Point_struct for the nearest pixels. Throws.
template <class Point>
std::vector<Point> BuildArcPoints(Point_struct centre, int radius, double startAngle,
                                  double endAngle, bool forward, int extension = 0);
