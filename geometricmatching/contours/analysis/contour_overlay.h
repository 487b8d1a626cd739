#pragma once

#include "geometricmatching/contours/equations.h"

namespace GeometricMatching {

// Draws the contour of `contourImage`, or else of `image`, and its fit in pixels into the overlay
// of `image`, which is locked for writing and keeps what it has learnt. Failures are thrown.
void ContourOverlay(GRImage_struct* image, const GRImage_struct* contourImage,
                    const ContourOverlaySettings_struct& points,
                    const ContourOverlaySettings_struct& fit, std::string_view group);

}  // namespace GeometricMatching
