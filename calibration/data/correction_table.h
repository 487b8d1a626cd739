// The size and place of the corrected image, and where its pixels come from.
#pragma once

#include "calibration/data/data.h"

namespace Calibration {

inline constexpr double kAutomaticStep = -1;

// Replaces the table by one that follows the mapping, the regions and the options. `step` is the
// size of a corrected pixel. A table of wild size gets a larger step.
// Throws kCalibrationBadRegion when the regions do not meet, kCalibrationNoSolution when the
// mapping gives no size.
void BuildCorrectionTable(CalibrationData& data, double step = kAutomaticStep);

// The two halves of that, for those who need the size alone or first.
void ComputeCorrectionGeometry(CalibrationData& data, double step);
void FillCorrectionTable(CalibrationData& data);
// Replaces a table of wild size that has no sources, so no stored bytes to vouch for it.
void BoundLoadedTable(CalibrationData& data);

// Where the corrected pixels from `first` on to the right lie in the image.
void MapCorrectedRow(const CalibrationData& data, Point_struct first,
                     std::span<PointDouble> sources);

// In pixels, the middle of the box of the correction region.
PointDouble MiddleOfCorrection(const CalibrationData& data);
// The box around the region in the correction frame.
Box MapRegionBounds(const CalibrationData& data, const Region& region);
// Whether the box of the correction region, in pixels, holds `bounds`.
bool IsRectInsideCorrectionRegion(const CalibrationData& data, const RectBounds& bounds);

}  // namespace Calibration
