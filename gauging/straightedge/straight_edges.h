// Straight edges across a region; ovra/straight_edges.h describes options and results.
#pragma once

#include "gauging/rakes/parallel_rakes.h"
#include "gw/straight_edges.h"

inline constexpr StraightEdgeOptions kDefaultStraightEdgeOptions{
    .lineCount = 1,
    .mode = OVRA_PROJECT_STRONGEST,
    .minScore = 10,
    .maxScore = 1000,
    .orientation = 0,
    .angleRange = 10,
    .angleTolerance = 1,
    .stepSize = 3,
    .minSNR = 0,
    .minCoverage = 25,
    .iterations = 5,
};

struct StraightEdgeSearch {
  EdgeOptions edgeOptions = kDefaultEdgeOptions;
  StraightEdgeOptions options = kDefaultStraightEdgeOptions;
  uint32_t direction = OVRA_LEFT_TO_RIGHT;
  bool noProfile = true;
  bool measureNoise = true;
  bool scoreScale = true;  // scores run to 1000; otherwise they are grey levels
};

// For each straight edge, the edges that it rests on.
using UsedEdges = TypedArray1D<TypedArray1D<EdgeInfo>>;

// A line count of 0, refused angles or coverage, and a complex image leave the three lists alone;
// any other failure empties them.
Status StraightEdgeImpl(const GRImage_struct* image, const ROI_struct* roi,
                        const StraightEdgeSearch& search, TypedArray1D<StraightEdge>& straightEdges,
                        UsedEdges& usedEdges, TypedArray1D<SearchLineReport>& searchLines);

// kStraightEdgeNoBitDepth for an I16, U16 or float image without one.
Status RequireBitDepth(const GRImage_struct* image);

// Never null, nor are the used edges of its elements. Throws.
CallerResult<StraightEdge_QBX> MoveStraightEdgesToCaller(
    std::span<const StraightEdge> straightEdges, UsedEdges& usedEdges, uint32_t& count);
