// The two ways in which curves are joined, and the choice of the one that becomes the contour.
#pragma once

#include "geometricmatching/contours/extraction/curve_network.h"
#include "geometricmatching/contours/extraction/search_path.h"
#include "private/contour_details.h"

namespace GeometricMatching {

// Always the cheapest connection, the first in the order of the list among equals, until none is
// left.
void JoinCheapestEnds(CurveNetwork& network);

// Extends that curve at both ends, keeping to the starting side where there is a choice. Returns
// the index of the result.
uint32_t GrowChain(CurveNetwork& network, uint32_t curve, const SearchPath& path);

// By a ContourSelection_enum; the first among equals. Nearness counts in whole pixels. No curve is
// empty; kNoCurveFound is thrown when there are none.
uint32_t SelectCurve(std::span<const ModelCurve> curves, uint32_t selection,
                     const SearchPath& path);

// For every pair of ends of a network in which nothing has been joined.
std::vector<ConnectionScore> GatherConnectionScores(CurveNetwork& network, uint32_t selection,
                                                    const SearchPath& path);

}  // namespace GeometricMatching
