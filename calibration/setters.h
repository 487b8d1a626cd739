// Setting and changing the calibration of an image; ovra/calibration.h tells what each does.
// Pixels are the image's own. Failures are thrown, and leave the calibration as it was.
#pragma once

#include "calibration/storage/attached.h"

namespace Calibration {

// Null stands for origin (0, 0), angle 0 and direction 1.
AxisInfo AxisInfoFromInterface(const CoordinateSystem* system);
// Null stands for steps of 1 without a unit, and for the range 0 to 180.
CalibrationGridRecord GridRecordFromInterface(const CalibrationGrid* grid, const DotRange* range,
                                              const GRImage_struct* image);

void CheckUnit(uint32_t unit);
void CheckSteps(PointDouble step);
void CheckAxis(const AxisInfo& axis);
void CheckCorrectionOptions(const CalibrationLearnOptions& options);

// ---- The first generation ----

void SetSimpleCalibrationImpl(GRImage_struct* image, AxisInfo axis, uint32_t scalingMethod,
                              const CalibrationGridRecord& grid, bool learnTable);
void SetCoordinateSystemImpl(GRImage_struct* image, const AxisInfo& axis);
// CopyCalibrationInfoImpl for this generation alone.
void SetCalibrationInfo(const GRImage_struct* source, GRImage_struct* destination,
                        Point_struct offset);

// ---- Models ----

void SetSimpleCalibration2Impl(GRImage_struct* image, const CalibrationGridRecord& grid);
void SetModelAxisInfoImpl(GRImage_struct* image, AxisInfo axis);
void SetAxisInfoByPixelPointImpl(GRImage_struct* image, PointDouble origin, PointDouble onXAxis,
                                 uint32_t direction);
void SetAxisInfoByReferencePointsImpl(GRImage_struct* image, std::span<const PointDouble> pixels,
                                      std::span<const PointDouble> real);
void CorrectionLearnSetupImpl(GRImage_struct* image, const CorrectionLearnSetup& setup,
                              const ROI_struct* roi, Frame frame);
void CompactCalibrationImpl(GRImage_struct* image);

// An uncalibrated model for the image's own pixels, with the settings of `old`, if any, and the
// views that fit them.
CalibrationData ModelWithSettingsOf(const ImageCalibration& old, const GRImage_struct* image);
// Attaches the model, and gives the image's header its unit and, if it is simple, not turned and
// without a learnt plane, its steps.
void AttachModel(GRImage_struct* image, CalibrationData data,
                 std::optional<Point_struct> offset = {});

// ---- The header ----

void SetImageScale(GRImage_struct* image, uint32_t unit, PointDouble step);

}  // namespace Calibration
