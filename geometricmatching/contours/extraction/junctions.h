// Prepares traced curves for joining, so that ends meet ends.
#pragma once

#include "geometricmatching/curves/model_curve.h"

namespace GeometricMatching {

// Cuts off the ends that run along another curve, then cuts each curve where the end of another
// comes nearer than 4 pixels. New pieces join the end of the list. No curve is empty, before or
// after.
void RemoveOverlapsAndSplit(std::vector<ModelCurve>& curves);

}  // namespace GeometricMatching
