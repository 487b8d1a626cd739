/*
 * Offers the extraction of target points to callers, with results either in a report they own or
 * in host arrays. The entry points with and without a grey picture share one helper for each sort
 * of caller, and both helpers run CalibrationTargetToPointsImpl. The unit comes from the caller's
 * grid and the size from the dots image. A function that draws a chessboard into an image is
 * exported here too.
 */
#include "calibration/learning/target.h"
#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "gauging/instruments/chessboard.h"
#include "gw/calibration_learning.h"

using namespace Calibration;

namespace {

// Lets a caller pass null for an optional record. A window of zeros keeps all pairs, so a missing
// window means no cut.
template <class T>
T OrZeros(const T* record) {
  return record ? *record : T{};
}

// `name` is evaluated at the call, so it carries the name of the exported function. The region is
// required here, while the host variant below accepts a missing one.
CalibrationTargetPointsReport* TargetToPoints(const GRImage_struct* dots,
                                              const GRImage_struct* grey, const ROI_struct* roi,
                                              const CalibrationGrid* grid, const DotWindow* window,
                                              const char* name = __builtin_FUNCTION()) {
  const auto engine = [&] {
    using Report = CalibrationTargetPointsReport;
    const auto pairs =
        CalibrationTargetToPointsImpl(dots, grey, roi, OrZeros(grid), OrZeros(window));
    // Made after the points are known, so a failed extraction leaves no report behind. The two
    // arrays are allocations of their own, and each is handed to the report as soon as it is
    // copied.
    auto report = NewResult<Report, &Report::pixels, &Report::realWorld>();
    report->pixels = CopyToCaller<PointDouble>(pairs.pixels).release();
    report->realWorld = CopyToCaller<PointDouble>(pairs.real).release();
    // One size serves both counts, because a PointPairList grows by whole pairs.
    report->pixelCount = report->realWorldCount = int32_t(pairs.size());
    report->unit = grid->unit;
    report->width = dots->width;
    report->height = dots->height;
    return report;
  };
  return CCallReturning(40522, {Read(dots), ReadIfGiven(grey), NotNull(roi)}, engine, name);
}

void TargetToHostPoints(const GRImage_struct* dots, const GRImage_struct* grey, const GW_ROI* roi,
                        const CalibrationGrid* grid, const DotWindow* window,
                        GW_CalibrationPoints* points) {
  // The temporary made by OrEmpty lives to the end of this statement, long enough for the
  // extraction. The host arrays are written only afterwards, so a throw here leaves them as they
  // were.
  const auto pairs = CalibrationTargetToPointsImpl(dots, grey, AutoROI::OrEmpty(roi), OrZeros(grid),
                                                   OrZeros(window));
  CZRGWArray<PointDouble>(&points->pixels)->Assign(pairs.pixels);
  CZRGWArray<PointDouble>(&points->realWorld)->Assign(pairs.real);
  points->unit = grid->unit;
  points->width = dots->width;
  points->height = dots->height;
}

}  // namespace

// Without a grey picture the centres stay as the extraction found them.
extern "C" CalibrationTargetPointsReport* ovraCalibrationTargetToPoints(const GRImage_struct* dots,
                                                                        const ROI_struct* roi,
                                                                        const CalibrationGrid* grid,
                                                                        const DotWindow* window) {
  return TargetToPoints(dots, nullptr, roi, grid, window);
}

extern "C" CalibrationTargetPointsReport* ovraCalibrationTargetToPoints2(
    const GRImage_struct* dots, const GRImage_struct* grey, const ROI_struct* roi,
    const CalibrationGrid* grid, const DotWindow* window) {
  return TargetToPoints(dots, grey, roi, grid, window);
}

extern "C" void GW_CalibrationTargetToPoints(const GW_GRImage_struct* dots, const GW_ROI* roi,
                                             const CalibrationGrid* grid, const DotWindow* window,
                                             GW_CalibrationPoints* points, GW_Error_struct* error) {
  GWCall(40512, error, {Read(dots), NotNull(points)},
         [&](auto* from) { TargetToHostPoints(from, nullptr, roi, grid, window, points); });
}

extern "C" void GW_CalibrationTargetToPoints2(const GW_GRImage_struct* dots,
                                              GW_GRImage_struct* grey, const GW_ROI* roi,
                                              const CalibrationGrid* grid, const DotWindow* window,
                                              GW_CalibrationPoints* points,
                                              GW_Error_struct* error) {
  GWCall(40512, error, {Read(dots), ReadIfGiven(grey), NotNull(points)},
         [&](auto* from, auto* picture) {
           // A grey struct without an image receives the fields of `dots`, which is why it is not
           // const. `picture` stays null all the same, so this call refines no centres. The
           // assignment comes before the extraction and remains if that throws.
           if (grey && !picture) *grey = *dots;
           TargetToHostPoints(from, picture, roi, grid, window, points);
         });
}

extern "C" void GW_Chessboard(const GW_GRImage_struct* image, int32_t mode,
                              GW_Error_struct* error) {
  // Unlike the other lambdas here, this one returns its result to GWCall.
  GWCall(199, error, {Write(image)}, [&](auto* to) { return ChessboardFill(to, mode); });
}
