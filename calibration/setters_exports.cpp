/*
 * Makes the calibration setters callable from outside, once as ovra functions that return an int
 * and once as GW functions that report through an error structure. Each function lists its
 * argument checks, then hands CCall or GWCall a lambda that translates the interface's types and
 * runs the engine in calibration/setters.cpp. The rules about the calibration itself live in that
 * engine, so both interfaces give the same answers. GW lambdas receive the images as parameters
 * and must use those, not the GW structures from the argument list.
 */
#include "calibration/setters.h"
#include "calibration/view/subimage.h"
#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "gw/calibration.h"
#include "particles/encoding/cache.h"

using namespace Calibration;

namespace {

// Zero and negative values both choose the plane; 1 is what the set-up calls without this argument
// pass.
Frame FrameOf(int32_t alongAxes) { return alongAxes > 0 ? Frame::kRealWorld : Frame::kPlane; }

// As a default argument, __builtin_FUNCTION() is evaluated where the helper is called, so `name`
// is that of the exported function. Called inside the body it would give SetUpCorrection for both
// exports.
int SetUpCorrection(GRImage_struct* image, const CorrectionLearnSetup* setup, const ROI_struct* roi,
                    int32_t alongAxes, const char* name = __builtin_FUNCTION()) {
  // `*setup` is dereferenced only when the engine runs, so the NotNull check in the list below has
  // to come first.
  const auto engine = [&] { CorrectionLearnSetupImpl(image, *setup, roi, FrameOf(alongAxes)); };
  return CCall(40531, {Write(image), NotNull(setup)}, engine, name);
}

void SetUpCorrection(const GW_GRImage_struct* image, const CorrectionLearnSetup* setup,
                     const GW_ROI* roi, int32_t alongAxes, GW_Error_struct* error,
                     const char* name = __builtin_FUNCTION()) {
  // Anything temporary that AutoROI::OrEmpty makes lives until CorrectionLearnSetupImpl returns.
  // An empty region does not clear the one set earlier.
  const auto engine = [&](auto* to) {
    CorrectionLearnSetupImpl(to, *setup, AutoROI::OrEmpty(roi), FrameOf(alongAxes));
  };
  GWCall(40505, error, {Write(image), NotNull(setup)}, engine, name);
}

}  // namespace

extern "C" int ovraSetCalibrationInfo(GRImage_struct* image, uint32_t unit, float xDistance,
                                      float yDistance) {
  // Writes nothing but the unit and steps of the header; a calibration attached to the image is
  // not consulted. The particle encoding cached for the image is dropped before the scale beneath
  // it changes.
  return CCall(353, {Write(image), Require(unit <= kLastUnit, kCalibrationBadUnit)}, [&] {
    InvalidateParticleEncoding(image);
    SetImageScale(image, unit, {xDistance, yDistance});
  });
}

extern "C" int ovraSetSimpleCalibration(GRImage_struct* image, uint32_t scalingMethod,
                                        int learnTable, const CalibrationGrid* grid,
                                        const CoordinateSystem* system) {
  // Null for `grid` means steps of 1 without a unit, and null for `system` means unturned axes at
  // (0, 0). Any learnTable other than 0 counts as true. The null range gives 0 to 180.
  return CCall(40183, {Write(image)}, [&] {
    SetSimpleCalibrationImpl(image, AxisInfoFromInterface(system), scalingMethod,
                             GridRecordFromInterface(grid, nullptr, image), learnTable);
  });
}

extern "C" void GW_SetSimpleCalibration(const GW_GRImage_struct* image,
                                        const CoordinateSystem* system, uint32_t scalingMethod,
                                        const CalibrationGrid* grid, uint32_t learnTable,
                                        GW_Error_struct* error) {
  // Takes the same values as ovraSetSimpleCalibration but in another order, with the system first
  // and learnTable last. The grid record needs the image's size and so is made from `to`, inside
  // the lambda.
  GWCall(40173, error, {Write(image)}, [&](auto* to) {
    SetSimpleCalibrationImpl(to, AxisInfoFromInterface(system), scalingMethod,
                             GridRecordFromInterface(grid, nullptr, to), learnTable);
  });
}

extern "C" int ovraSetCoordinateSystem(GRImage_struct* image, const CoordinateSystem* system) {
  // A null system does not leave the axes alone: it puts them back to origin (0, 0), angle 0 and
  // direction 1. The image must have a first-generation calibration, whose steps and scaling
  // method are used again.
  return CCall(40193, {Write(image)},
               [&] { SetCoordinateSystemImpl(image, AxisInfoFromInterface(system)); });
}

extern "C" int ovraSetSimpleCalibration2(GRImage_struct* image, const CalibrationGrid* grid) {
  // Unlike ovraSetSimpleCalibration this takes no axes; those of an earlier model stay, and
  // ovraCalibrationSetAxisInfo changes them before or after.
  return CCall(40523, {Write(image)}, [&] {
    SetSimpleCalibration2Impl(image, GridRecordFromInterface(grid, nullptr, image));
  });
}

extern "C" void GW_SetSimpleCalibration2(const GW_GRImage_struct* image,
                                         const CalibrationGrid* grid, GW_Error_struct* error) {
  GWCall(40511, error, {Write(image)}, [&](auto* to) {
    SetSimpleCalibration2Impl(to, GridRecordFromInterface(grid, nullptr, to));
  });
}

extern "C" int ovraCalibrationSetAxisInfo(GRImage_struct* image, const CoordinateSystem* system) {
  // The counterpart of ovraSetCoordinateSystem for models. Each of the two refuses an image that
  // has only the other generation's calibration.
  return CCall(40515, {Write(image)},
               [&] { SetModelAxisInfoImpl(image, AxisInfoFromInterface(system)); });
}

extern "C" void GW_CalibrationSetAxisInfo(const GW_GRImage_struct* image,
                                          const CoordinateSystem* system, GW_Error_struct* error) {
  GWCall(40504, error, {Write(image)},
         [&](auto* to) { SetModelAxisInfoImpl(to, AxisInfoFromInterface(system)); });
}

extern "C" void GW_CalibrationSetAxisInfoByPixelPoint(const GW_GRImage_struct* image,
                                                      const GW_AxisByPixels* axis,
                                                      GW_Error_struct* error) {
  GWCall(40504, error, {Write(image)}, [&](auto* to) {
    // The default x axis runs from pixel (0, 0) through (20, 0), along the top row. The second
    // point serves to give the direction, not a length.
    const auto [origin, onXAxis, direction] = axis ? *axis : GW_AxisByPixels{{0, 0}, {20, 0}, 1};
    SetAxisInfoByPixelPointImpl(to, ToDouble(origin), ToDouble(onXAxis), direction);
  });
}

extern "C" int ovraCalibrationSetAxisInfoByReferencePoints(GRImage_struct* image,
                                                           const PointDouble* pixels,
                                                           int32_t pixelCount,
                                                           const PointDouble* realWorld,
                                                           int32_t realWorldCount) {
  // The counts are passed on separately and may differ, which is for the engine to judge; only the
  // two pointers are checked here.
  return CCall(40515, {Write(image), NotNull(pixels, realWorld)}, [&] {
    SetAxisInfoByReferencePointsImpl(image, CallerElements(pixels, pixelCount),
                                     CallerElements(realWorld, realWorldCount));
  });
}

extern "C" void GW_CalibrationSetAxisInfoByReferencePoints(const GW_GRImage_struct* image,
                                                           GWHandle pixels, GWHandle realWorld,
                                                           GW_Error_struct* error) {
  GWCall(40504, error, {Write(image)}, [&](auto* to) {
    // A handle brings its own number of elements, so no counts are passed as in the ovra function.
    // HostElements gives a read-only view, and the engine makes its own shifted copy of the
    // pixels.
    SetAxisInfoByReferencePointsImpl(to, HostElements<const PointDouble>(pixels),
                                     HostElements<const PointDouble>(realWorld));
  });
}

extern "C" int ovraCalibrationCorrectionLearnSetup(GRImage_struct* image,
                                                   const CorrectionLearnSetup* setup,
                                                   const ROI_struct* roi) {
  return SetUpCorrection(image, setup, roi, /*alongAxes=*/1);
}

extern "C" int ovraCalibrationCorrectionLearnSetup2(GRImage_struct* image,
                                                    const CorrectionLearnSetup* setup,
                                                    const ROI_struct* roi, int32_t alongAxes) {
  return SetUpCorrection(image, setup, roi, alongAxes);
}

extern "C" void GW_CalibrationCorrectionLearnSetup(const GW_GRImage_struct* image,
                                                   const CorrectionLearnSetup* setup,
                                                   const GW_ROI* roi, GW_Error_struct* error) {
  SetUpCorrection(image, setup, roi, /*alongAxes=*/1, error);
}

extern "C" void GW_CalibrationCorrectionLearnSetup2(const GW_GRImage_struct* image,
                                                    const CorrectionLearnSetup* setup,
                                                    const GW_ROI* roi, int32_t alongAxes,
                                                    GW_Error_struct* error) {
  SetUpCorrection(image, setup, roi, alongAxes, error);
}

extern "C" int ovraCalibrationCompactInformation(GRImage_struct* image) {
  // Cannot be undone on this image: once the views are gone, ovraSetSimpleCalibration2 refuses the
  // model.
  return CCall(40519, {Write(image)}, [&] { CompactCalibrationImpl(image); });
}

extern "C" void GW_CalibrationCompactInformation(const GW_GRImage_struct* image,
                                                 GW_Error_struct* error) {
  GWCall(40509, error, {Write(image)}, [](auto* to) { CompactCalibrationImpl(to); });
}

extern "C" int ovraCopyCalibrationInfo(GRImage_struct* destination, const GRImage_struct* source) {
  // The destination is the first parameter, but the source comes first in the checks and in the
  // engine. Offset (0, 0) is a real offset, unlike kNoCalibrationOffset, so the two sizes may
  // differ.
  return CCall(40188, {Read(source), Write(destination)}, [&] {
    return CopyCalibrationInfoImpl(source, destination, {0, 0});
  });
}

extern "C" int ovraCopyCalibrationInfo2(GRImage_struct* destination, const GRImage_struct* source,
                                        Point_struct offset) {
  // An offset of (-1, -1) asks for the same part as the source's, and then the sizes must agree.
  // This engine returns a Status instead of throwing.
  return CCall(40188, {Read(source), Write(destination)},
               [&] { return CopyCalibrationInfoImpl(source, destination, offset); });
}

extern "C" void GW_SetCalibrationInfo(const GW_GRImage_struct* source,
                                      GW_GRImage_struct* destination, GW_Error_struct* error) {
  // Copies a first-generation calibration only; a source that has just a model counts as not
  // calibrated. The images must be of one size, as no offset is given.
  GWCall(40172, error, {Read(source), WriteOrInPlace(destination)},
         [](auto* from, auto* to) { SetCalibrationInfo(from, to, kNoCalibrationOffset); });
}

extern "C" void GW_SetCalibrationInfo2(const GW_GRImage_struct* source,
                                       GW_GRImage_struct* destination, const Point_struct* offset,
                                       GW_Error_struct* error) {
  GWCall(40172, error, {Read(source), WriteOrInPlace(destination), NotNull(offset)},
         [&](auto* from, auto* to) { SetCalibrationInfo(from, to, *offset); });
}

extern "C" void GW_SetCalibrationInfo3(const GW_GRImage_struct* source,
                                       GW_GRImage_struct* destination, const Point_struct* offset,
                                       GW_Error_struct* error) {
  // Differs from GW_SetCalibrationInfo2 in the engine alone: this one copies either generation,
  // and replaces whichever the destination had.
  GWCall(40172, error, {Read(source), WriteOrInPlace(destination), NotNull(offset)},
         [&](auto* from, auto* to) { return CopyCalibrationInfoImpl(from, to, *offset); });
}
