/* The clamp for the graphical environment; see ovra/clamp.h. */
#pragma once

#include "gw/regions.h"
#include "ovra/clamp.h"

OVRA_BEGIN

typedef struct GW_ClampOverlaySettings {
  uint32_t showSearchArea, showCurves, showClampPoints, showResult;
  RGB_struct searchAreaColor, curvesColor, clampPointsColor, resultColor;
  GWHandle overlayGroupName;
} GW_ClampOverlaySettings;

/* As ovraClampMax2 and ovraClampMax3, but only the outputs may be NULL. */
OVRA_API void GW_ClampMax(const GW_GRImage_struct* image, const GW_ROI* roi,
                          const CoordinateSystem* reference, const CoordinateSystem* measurement,
                          const CurveOptions* curveOptions, const MaxClampSettings* settings,
                          const GW_ClampOverlaySettings* overlay, ClampMeasurement* values,
                          ClampSegment* segment, uint32_t* calibrated, GW_Error_struct* error);
OVRA_API void GW_ClampMax_v2(const GW_GRImage_struct* image, const GW_ROI* roi,
                             const CoordinateSystem* reference, const CoordinateSystem* measurement,
                             const CurveOptions* curveOptions, const MaxClampSettings* settings,
                             const GW_ClampOverlaySettings* overlay, ClampMeasurement* values,
                             ClampSegment* segment, uint32_t* calibrated, GW_Error_struct* error);

OVRA_END
