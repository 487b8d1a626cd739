// Engines that are called before they are built, one line each; tools/check counts them.
// The list only shrinks.
//
//   Status SomeEngineImpl(const GRImage_struct*, GRImage_struct*) { return ToCome(); }

#include "calibration/view/subimage.h"
#include "calibration/view/view.h"
#include "operators/statistics/region_areas.h"
#include "platform/services/runtime/status.h"
#include "threshold/defectmap/map_calibration.h"

[[maybe_unused]] static Status ToCome() { return kNotImplemented; }

Status CopyCalibrationForSubimage(const GRImage_struct*, GRImage_struct*, Point_struct) {
  return ToCome();
}
Status QuantifyRegionAreasCalibrated(const GRImage_struct*, const ImageCalibrationView&,
                                     std::span<QuantifyReport2>) {
  return ToCome();
}
Status CalibrateDefectMap(const GRImage_struct*, const PointTriple&, GRImage_struct*,
                          const PointTriple&) {
  return ToCome();
}
