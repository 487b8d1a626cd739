// The search for a line among outliers: lines through two random points compete for the most
// points.
#pragma once

#include "geometry/fits/point_set.h"

// Leaves in `set` the points that lie within `radius` of the line that it finds, in a new order.
// False when there is no such line, and the order alone has changed. `onlyOutliers` is that of
// FitLineImpl: beside a step in an edge only two thirds of the radius count then, as what belongs
// to the edge is taken back later.
bool KeepLineConsensus(PointSet& set, double radius, bool onlyOutliers = false);
