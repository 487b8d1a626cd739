// Placing the coordinate system of a calibration. Pixels are those of the image that was
// calibrated. Whatever changes the mapping rebuilds the correction table. Failures are thrown.
#pragma once

#include "calibration/data/data.h"

namespace Calibration {

// For a mapping whose plane was just learnt: the coordinate system becomes the target's.
void AdoptTargetAxes(CalibrationData& data);
// The same for the first generation, which takes angle and direction from `axis`, and the origin
// unless both its coordinates are negative.
void PlaceLearntAxes(CalibrationData& data, const AxisInfo& axis);

// If scaling preserves areas, a calibration that is not simple keeps the size of its corrected
// pixels. Without a learnt plane, or behind a lens, the steps of the grid are the scale.
void PlaceAxes(CalibrationData& data, const AxisInfo& axis);
void PlaceAxesByPixels(CalibrationData& data, PointDouble origin, PointDouble onXAxis,
                       uint32_t direction);
// Three pairs, in the image and not on one line: kCalibrationTooFewPoints.
void PlaceAxesByReferencePoints(CalibrationData& data, std::span<const PointDouble> pixels,
                                std::span<const PointDouble> real);

// Puts the reference pixel 20 corrected pixels along the x axis.
void UpdateAxisReferencePoint(CalibrationData& data);

}  // namespace Calibration
