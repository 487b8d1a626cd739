#pragma once

#include <vector>

#include "ovra/types.h"

// The corners of the hull of finite points, clockwise on the screen from the top one of the
// leftmost. Points within a side are left out.
std::vector<PointDouble> ConvexHull(std::vector<PointDouble> points);
