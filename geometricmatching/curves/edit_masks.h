// The corrections that a template's author paints over its edges.
#pragma once

#include "geometricmatching/curves/edge_points.h"
#include "ovra/curves.h"

namespace GeometricMatching {

// The bits of a pixel of an edit image. 255 does both.
inline constexpr uint8_t kEditRemoves = 1, kEditAdds = 2;

bool HasAdditions(GreyPlane edit);

// For both, `pixels` has the size of `edit` and a border of 3 or more. New curves join the end.

// Cuts away the points on removing pixels. What is left of a curve may be of any length.
void ApplyRemovalMask(std::vector<ModelCurve>& curves, GreyPlane pixels, GreyPlane edit,
                      const CurveOptions& options);

// Traces the open curves anew, together with the adding pixels: a closed curve round each hole
// that they enclose and, unless `closedOnly`, open ones for the rest. These have whole coordinates.
void RetraceWithAdditionMask(std::vector<ModelCurve>& curves, GreyPlane pixels, GreyPlane edit,
                             bool closedOnly);

}  // namespace GeometricMatching
