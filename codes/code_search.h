// The edge search as the readers of barcodes and matrix codes use it.
#pragma once

#include "gauging/edgesearch/edge_search.h"

// A kernel of 5, nearest pixels, no hysteresis. Throws kBadEdgePolarity or kBadEdgeSearchWidth.
EdgeSearch MakeCodeEdgeSearch(uint32_t imageType, uint32_t polarity, uint32_t width,
                              float minThreshold);

// Searches from `start` along the unit vector `direction`, and returns `search.edges`: none unless
// the length is positive.
const std::vector<EdgeRecord>& FindEdgesAlong(EdgeSearch& search, const GRImage_struct* image,
                                              PointFloat start, PointFloat direction, float length,
                                              const ROI_struct* clipRegion = nullptr);

// Keeps the edges, in path order, that lie more than `minGapBefore` and `minGapAfter` from their
// neighbours (all, if both are 0): the stronger half and one more (of three edges all), then the
// rest, each group the farthest first. One or two edges come by strength.
void OrderFoundEdges(std::vector<EdgeRecord>& edges, float minGapBefore = 0, float minGapAfter = 0);
