/*
 * These C entry points turn a caller's arguments into records and pass them to
 * `LearnCalibrationTemplateImpl`, whose result goes out through `quality` if that is given. They
 * differ in where the reference points come from: none, two plain lists of the caller, or host
 * arrays in a cluster. The work runs inside `CCall` or `GWCall`, together with a function number
 * and the arguments to be checked first.
 */
#include "calibration/learning/template.h"
#include "calibration/setters.h"
#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "gw/calibration_learning.h"

using namespace Calibration;

namespace {

// Takes either options struct, since both name their fields alike. A null pointer selects a
// perspective model that preserves area, is valid in the user's region, and has neither error map
// nor correction table.
CalibrationLearnOptions LearnOptionsOf(const auto* given) {
  if (!given)
    return {OVRA_CALIBRATION_PERSPECTIVE, OVRA_SCALE_PRESERVE_AREA, OVRA_REGION_USER,
            /*learnErrorMap=*/0, /*learnTable=*/0};
  return {given->mode, given->scalingMethod, given->correctionRegion, given->learnErrorMap,
          given->learnTable};
}

}  // namespace

extern "C" int ovraLearnCalibrationGrid(GRImage_struct* image, const ROI_struct* roi,
                                        const CalibrationLearnOptions* options,
                                        const CalibrationGrid* grid, const CoordinateSystem* system,
                                        const DotRange* range, float* quality) {
  return CCall(40191, {Write(image)}, [&] {
    SetIfGiven(quality, LearnCalibrationTemplateImpl(image, roi, {}, AxisInfoFromInterface(system),
                                                     LearnOptionsOf(options),
                                                     GridRecordFromInterface(grid, range, image)));
  });
}

extern "C" int ovraLearnCalibrationPoints(GRImage_struct* image, const PointPairs* points,
                                          const ROI_struct* roi,
                                          const CalibrationLearnOptions* options,
                                          const CalibrationGrid* grid,
                                          const CoordinateSystem* system, float* quality) {
  return CCall(40192, {Write(image), NotNull(points)}, [&] {
    // Built before the points, because they take their unit from it. This call has no dot range to
    // give, hence the null.
    const CalibrationGridRecord record = GridRecordFromInterface(grid, nullptr, image);
    // One count serves both lists, so `first` and `second` must hold `count` elements apiece.
    const ReferencePoints given = {CallerElements(points->first, points->count),
                                   CallerElements(points->second, points->count), record.unit};
    SetIfGiven(quality,
               LearnCalibrationTemplateImpl(image, roi, given, AxisInfoFromInterface(system),
                                            LearnOptionsOf(options), record));
  });
}

extern "C" void GW_LearnCalibrationTemplate(const GW_GRImage_struct* image, const GW_ROI* roi,
                                            const GW_ReferencePoints* points,
                                            const CoordinateSystem* system,
                                            const GW_CalibrationLearnOptions* options,
                                            const GW_CalibrationGrid* grid, float* quality,
                                            GW_Error_struct* error) {
  // `grid` is checked here because the addresses of its members are taken below; `options` may be
  // null.
  GWCall(40177, error, {Write(image), NotNull(points, grid)}, [&](auto* to) {
    // The unit comes with the points here, not from the grid as in `ovraLearnCalibrationPoints`.
    const ReferencePoints given = {HostElements<const PointFloat>(points->pixels),
                                   HostElements<const PointFloat>(points->realWorld), points->unit};
    SetIfGiven(quality, LearnCalibrationTemplateImpl(
                            to, AutoROI::OrEmpty(roi), given, AxisInfoFromInterface(system),
                            LearnOptionsOf(options),
                            GridRecordFromInterface(&grid->grid, &grid->range, to)));
  });
}
