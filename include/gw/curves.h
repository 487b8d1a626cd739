/* Curve extraction for the graphical environment; ovra/curves.h describes options and results. */
#pragma once

#include "gw/regions.h"
#include "ovra/curves.h"

typedef struct GW_ExtractedCurve {
  GWHandle points; /* of PointDouble */
  uint32_t closed;
  double length, minimumEdgeStrength, maximumEdgeStrength, meanEdgeStrength;
} GW_ExtractedCurve;

OVRA_BEGIN

/* `roi` may be NULL, `options` may not. `curves` is an array of GW_ExtractedCurve. */
OVRA_API void GW_ExtractCurves(GW_GRImage_struct* image, const CurveOptions* options,
                               const GW_ROI* roi, GWHandle curves, GW_Error_struct* error);

OVRA_END
