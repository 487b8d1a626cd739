// Edges at the corners of a path that is searched side by side.
#pragma once

#include <vector>

#include "gauging/edgesearch/edge_search.h"

// At the very end of a side an extremum has one neighbour only, so the search of the sides leaves
// it out. This looks again around each corner where the path bends gently, as on the outline of a
// curve, and adds the edges that `search` lacks. A sharp corner may lie beside an edge that it does
// not cross, and stays as it is. A closed path ends with its first corner.
void AddEdgesAtCorners(EdgeSearch& search, const GRImage_struct* image,
                       const std::vector<PointFloat>& corners);
