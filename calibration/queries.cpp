/*
 * Gathers what callers may ask about the calibration of an image into one CalibrationInfo. The
 * stored positions are moved by the corner or the shift of the image, so that they count in its
 * own pixels. Model-based and simple calibrations fill the same record, each leaving at zero what
 * it does not have.
 */
#include "calibration/queries.h"

#include "calibration/errors.h"

namespace Calibration {
namespace {

// Negates in 64 bits, as the lowest 32-bit value has no positive counterpart; Saturate then brings
// the result back into range.
AutoROI RegionForCaller(const Region& region, Point_struct corner) {
  return MovedROI(region ? region->roi() : nullptr,
                  {Saturate<int32_t>(-int64_t{corner.x}), Saturate<int32_t>(-int64_t{corner.y})});
}

// A corrected image of the first generation reports the grid and the axes of a simple calibration
// that equals it.
void DescribeCorrected(const CorrectedImageMapping& mapping, PointDouble shift,
                       CalibrationInfo& info) {
  // The pixel at which origin + scale * pixel is zero: an origin of 10 at a scale of 0.5 gives
  // -20, before the shift.
  info.system = {ToFloat(-1 * mapping.origin / mapping.scale - shift), /*angle=*/0,
                 /*axisOrientation=*/1};
  info.grid = {float(mapping.scale), float(mapping.scale), mapping.unit};
  info.range = {0, 180};
  info.options = {OVRA_CALIBRATION_CORRECTED, OVRA_SCALE_TO_FIT, OVRA_REGION_USER,
                  /*learnErrorMap=*/0, /*learnTable=*/0};
}

}  // namespace

// Required makes the query fail for an image without a calibration.
CalibrationInfo GetCalibrationInfoImpl(const GRImage_struct* image, bool wantErrorMap) {
  const ImageCalibration calibration = Required(GetAnyCalibrationData(image));
  const CalibrationData& data = *calibration;
  const bool model = data.modelBased;
  // The errors of a model are asked for only when the map is wanted; otherwise Peek supplies what
  // is reported, the quality included.
  const ErrorReport errors = model && wantErrorMap ? ErrorsOfModel(data) : data.errors->Peek();
  const bool hasMap = wantErrorMap && errors.map;
  // Only a simple calibration, or a model of the simple kind, reports a grid step; other models
  // report zero.
  const PointFloat step =
      model && data.kind != Kind::kSimple ? PointFloat{} : ToFloat(data.grid.step);
  // Without a map the record gets an empty vector and a size of 0 by 0, so that callers can read
  // through the pointer unchecked. The option for the error map is set for every model, even if no
  // map is returned.
  CalibrationInfo info = {
      .modelBased = model,
      .userRegion = RegionForCaller(data.userRegion, calibration.corner()),
      .calibrationRegion = RegionForCaller(data.calibrationRegion, calibration.corner()),
      .system = {ToFloat(data.axis.origin - calibration.shift()), float(data.axis.angle),
                 data.axis.direction},
      .onXAxis = model ? ToFloat(data.axisReference - calibration.shift()) : PointFloat{},
      .options = {uint32_t(data.kind), data.options.scalingMethod, data.options.correctionRegion,
                  model || hasMap, data.options.learnTable != 0},
      .learnInfo = {},
      .grid = {step.x, step.y, data.grid.unit},
      .range = model ? DotRange{} : DotRange{float(data.grid.rangeMin), float(data.grid.rangeMax)},
      .quality = float(errors.quality),
      .statistics = wantErrorMap ? errors.statistics : ErrorStatistics{},
      .errorMap = hasMap ? errors.map : std::make_shared<std::vector<float>>(),
      .errorMapColumns = hasMap ? data.grid.width : 0,
      .errorMapRows = hasMap ? data.grid.height : 0};
  // Replaces the system, grid, range and options set above. It has to come before learnInfo is
  // filled, which copies its mode, scaling method and region from the options.
  if (!model && data.mapping.corrected)
    DescribeCorrected(*data.mapping.corrected, calibration.shift(), info);
  info.learnInfo = {info.options.mode, int32_t(data.mapping.lens.form), info.options.scalingMethod,
                    info.options.correctionRegion, uint8_t(info.options.learnTable)};
  return info;
}

// Narrows to single precision for the interface; GetDistortionParameters keeps the doubles.
CameraParameters_struct CameraToInterface(const Camera& camera) {
  return {camera.centreFixed, float(camera.focalLength.x), float(camera.focalLength.y),
          float(camera.centre.x), float(camera.centre.y)};
}

}  // namespace Calibration
