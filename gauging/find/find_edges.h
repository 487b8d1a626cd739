// Straight, circular and radial edges, shown in the image's overlay; ovra/find.h describes them.
// The regions have been moved into the measurement system.
#pragma once

#include "gauging/find/find_overlays.h"

struct FindSettings {
  uint32_t direction = 0;
  EdgeOptions edgeOptions = kDefaultEdgeOptions;
  FindOverlays show{};
};

// A failure empties `straightEdges`.
Status FindEdgeImpl(GRImage_struct* image, const ROI_struct* roi, const FindSettings& settings,
                    const StraightEdgeOptions& options, TypedArray1D<StraightEdge>& straightEdges,
                    UsedEdges& usedEdges);

// Without a shape, `pointCount` is 0 and `result` is left alone.
Status FindCircularEdgeImpl(GRImage_struct* image, const ROI_struct* roi,
                            const FindSettings& settings, const EdgeFitOptions& options,
                            uint32_t& pointCount, CircularEdgeResult& result);
Status FindConcentricEdgeImpl(GRImage_struct* image, const ROI_struct* roi,
                              const FindSettings& settings, const EdgeFitOptions& options,
                              uint32_t& pointCount, ConcentricEdgeResult& result);
