// The sliding clamp of ovra/clamp.h.
#pragma once

#include <string_view>

#include "ovra/clamp.h"
#include "platform/services/images/images.h"

// ovraClampMax2 and GW_ClampMax use kProbes, ovraClampMax3 and GW_ClampMax_v2 kStraightEdges.
// Distances are taken from edge to edge only if the refinement supplies edges.
enum class ClampRefinement { kProbes, kStraightEdges };

// The defaults apply where a C caller passes null. HostClamp fills the members by position, so
// their order must not change.
struct ClampOptions {
  CoordinateSystem reference{}, measurement{};
  CurveOptions curves{.mode = OVRA_CURVES_EDGE,
                      .edgeThreshold = 75,
                      .filterSize = OVRA_CURVE_FILTER_FINE,
                      .minimumLength = 10,
                      .rowStep = 10,
                      .columnStep = 10,
                      .maximumEndGap = 5,
                      .closedOnly = false,
                      .subpixel = false};
  // The range is in degrees to either side of the region's direction; more than 90 counts as 90.
  MaxClampSettings settings{.angleRange = 5, .firstPolarity = 0, .secondPolarity = 0};
  ClampOverlaySettings overlay{.showSearchArea = false,
                               .showCurves = false,
                               .showClampPoints = false,
                               .showResult = true,
                               .searchAreaColor = {255, 0, 0, 0},
                               .curvesColor = {0, 255, 0, 0},
                               .clampPointsColor = {0, 255, 255, 0},
                               .resultColor = {0, 0, 255, 0},
                               .overlayGroupName = nullptr};
  // The characters are borrowed and must outlive the measurement.
  std::string_view overlayGroup = {};  // counts in place of the name in `overlay`
  ClampRefinement refinement = ClampRefinement::kProbes;
};

// Measures, and adds to the image's overlay. Throws.
ClampMaxReport ClampMaxImpl(GRImage_struct* image, const ROI_struct* roi,
                            const ClampOptions& options);
