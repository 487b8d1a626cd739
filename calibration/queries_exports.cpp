/*
 * Exports the calibration queries in two forms: functions that return a newly made report to the
 * caller, and GW_ functions that fill outputs supplied by a host. Each hands its arguments to a
 * call wrapper, and the work that may throw runs in the lambda passed along. Most go through
 * GetCalibrationInfoImpl and copy from its record, while the camera, thumbnail and version queries
 * read the calibration data directly. Shared helpers keep the two forms in step.
 */
#include "calibration/queries.h"
#include "calibration/views.h"
#include "frame/calls/export.h"
#include "frame/calls/roi_result.h"
#include "frame/objects/host_array.h"
#include "gw/calibration.h"
#include "private/calibration.h"

using namespace Calibration;

// Callers rely on the layout of these reports, so a change of a field that alters a size stops the
// build here.
static_assert(sizeof(CalibrationReport) == 96 && sizeof(ModelCalibrationReport) == 120);
static_assert(sizeof(CameraReport) == 88 && offsetof(CameraReport, k) == 56);

namespace {

// With what both reports have.
template <class Report>
CallerResult<Report> NewReport(CalibrationInfo& info) {
  // The template arguments name the pointer members, through which the report refers to memory of
  // its own.
  auto report =
      NewResult<Report, &Report::errorMap, &Report::userRegion, &Report::calibrationRegion>();
  // Each release passes a buffer from its temporary owner to the report. The map has to be copied,
  // since the vector is shared and constant.
  report->errorMap = CopyToCaller<float>(*info.errorMap).release();
  report->errorMapColumns = info.errorMapColumns;
  report->errorMapRows = info.errorMapRows;
  // The regions are moved out of info, so nothing may read them from there after this call; the
  // other fields stay usable.
  report->userRegion = HandToCaller(std::move(info.userRegion)).release();
  report->calibrationRegion = HandToCaller(std::move(info.calibrationRegion)).release();
  report->grid = info.grid;
  report->system = info.system;
  return report;
}

// NewReport takes the regions from info, and the fields read after it are ones that it leaves in
// place.
CallerResult<CalibrationReport> ReportOf(const GRImage_struct* image, bool wantErrorMap) {
  CalibrationInfo info = GetCalibrationInfoImpl(image, wantErrorMap);
  auto report = NewReport<CalibrationReport>(info);
  report->options = info.options;
  report->range = info.range;
  report->quality = info.quality;
  return report;
}

// The outputs that all host queries have.
CalibrationInfo InfoForHost(const GRImage_struct* image, bool wantErrorMap, GW_ROI* userRegion,
                            GW_ROI* calibrationRegion, GWHandle errorMap) {
  // Throws before any output is touched if there is no calibration. Later failures can leave the
  // regions already written.
  CalibrationInfo info = GetCalibrationInfoImpl(image, wantErrorMap);
  if (userRegion) ThrowIfError(ConvertToGWROI(info.userRegion, userRegion));
  if (calibrationRegion) ThrowIfError(ConvertToGWROI(info.calibrationRegion, calibrationRegion));
  // The regions may be null, but the array is assigned on each call. When no map is wanted it
  // receives 0 rows by 0 columns.
  CZRGWArray2D<float> map(errorMap);
  map->AssignFrom(info.errorMap->data(), info.errorMapRows, info.errorMapColumns);
  return info;
}

// Outputs for a host that asks in the older form, where each one may be null and is then skipped.
void Describe(const CalibrationInfo& info, CoordinateSystem* system,
              GW_CalibrationLearnOptions* options, GW_CalibrationGrid* grid, float* quality) {
  // Binds by position, so the names must follow the order of the fields in
  // CalibrationLearnOptions.
  const auto [mode, scaling, region, errorMap, table] = info.options;
  SetIfGiven(system, info.system);
  SetIfGiven(options,
             GW_CalibrationLearnOptions{mode, scaling, region, uint8_t(errorMap), uint8_t(table)});
  // The host's grid also holds the range of dot sizes, which the record keeps apart.
  SetIfGiven(grid, GW_CalibrationGrid{info.grid, info.range});
  SetIfGiven(quality, info.quality);
}

// Passes on the grid without the range, unlike Describe.
void DescribeModel(const CalibrationInfo& info, bool wantErrorMap, ModelLearnInfo* learnInfo,
                   CalibrationGrid* grid, ErrorStatistics* statistics) {
  SetIfGiven(learnInfo, info.learnInfo);
  SetIfGiven(grid, info.grid);
  // Otherwise the caller's statistics keep what they held, whereas
  // ovraCalibrationGetCalibrationInfo reports zeros when no map is wanted.
  if (wantErrorMap && info.modelBased) SetIfGiven(statistics, info.statistics);
}

// The length of the result tells how many coefficients apply: one for code 0, three for code 1,
// none for other codes.
std::vector<float> RadialCoefficients(const CalibrationData& data) {
  const LensPolynomial& polynomial = data.mapping.lens.polynomial;
  std::vector<float> radial = {float(polynomial.k1), float(polynomial.k2), float(polynomial.k3)};
  switch (data.distortion.radial) {
    case 0:
      return {radial[0]};
    case 1:
      return radial;
    default:  // a rational lens accepts any code
      return {};
  }
}

// Serves both CameraReport and GW_LensCoefficients, which therefore need the same names for these
// members. The polynomial's p1 and p2 and the lens's k are all written, whatever the form.
void DescribeLens(const CalibrationData& data, auto& record) {
  record.distortionForm = data.distortion.form;
  record.p1 = float(data.mapping.lens.polynomial.p1);
  record.p2 = float(data.mapping.lens.polynomial.p2);
  record.k = float(data.mapping.lens.k);
}

}  // namespace

// Reads the unit and the steps from the image itself and never asks for calibration data, so it
// does not fail for want of it. Each output may be null.
extern "C" int ovraGetCalibrationInfo(const GRImage_struct* image, uint32_t* unit, float* xDistance,
                                      float* yDistance) {
  return CCall(352, {Read(image)}, [&] {
    SetIfGiven(unit, image->unit);
    SetIfGiven(xDistance, image->xStep);
    SetIfGiven(yDistance, image->yStep);
  });
}

// Always wants the error map, so for a model it takes the path through ErrorsOfModel.
extern "C" CalibrationReport* ovraGetCalibrationInfo2(const GRImage_struct* image) {
  return CCallReturning(40190, {Read(image)}, [&] { return ReportOf(image, true); });
}

// As ovraGetCalibrationInfo2, but the caller may decline the map; the quality is reported either
// way.
extern "C" CalibrationReport* ovraGetCalibrationInfo3(const GRImage_struct* image,
                                                      int wantErrorMap) {
  return CCallReturning(40527, {Read(image)}, [&] { return ReportOf(image, wantErrorMap); });
}

// Always wants the error map. The outputs other than the map are optional.
extern "C" void GW_GetCalibrationInfo(const GW_GRImage_struct* image, GW_ROI* userRegion,
                                      GW_ROI* calibrationRegion, CoordinateSystem* system,
                                      GW_CalibrationLearnOptions* options, GW_CalibrationGrid* grid,
                                      GWHandle errorMap, float* quality, GW_Error_struct* error) {
  GWCall(40171, error, {Read(image)}, [&](auto* from) {
    const auto info = InfoForHost(from, true, userRegion, calibrationRegion, errorMap);
    Describe(info, system, options, grid, quality);
  });
}

// Shares its call number with GW_GetCalibrationInfo and differs only in letting the host decline
// the map, which then comes back empty.
extern "C" void GW_GetCalibrationInfo2(const GW_GRImage_struct* image, int32_t wantErrorMap,
                                       GW_ROI* userRegion, GW_ROI* calibrationRegion,
                                       CoordinateSystem* system,
                                       GW_CalibrationLearnOptions* options,
                                       GW_CalibrationGrid* grid, GWHandle errorMap, float* quality,
                                       GW_Error_struct* error) {
  GWCall(40171, error, {Read(image)}, [&](auto* from) {
    const auto info = InfoForHost(from, wantErrorMap, userRegion, calibrationRegion, errorMap);
    Describe(info, system, options, grid, quality);
  });
}

// Accepts a simple calibration as well, since the query takes any calibration. The report holds
// learnInfo and statistics where CalibrationReport has options, range and quality.
extern "C" ModelCalibrationReport* ovraCalibrationGetCalibrationInfo(const GRImage_struct* image,
                                                                     int wantErrorMap) {
  return CCallReturning(40517, {Read(image)}, [&] {
    CalibrationInfo info = GetCalibrationInfoImpl(image, wantErrorMap);
    auto report = NewReport<ModelCalibrationReport>(info);
    report->learnInfo = info.learnInfo;
    report->statistics = info.statistics;
    return report;
  });
}

// The order matters little to the host: the regions and the map are written first, then the
// optional outputs.
extern "C" void GW_CalibrationGetCalibrationInfo(
    const GW_GRImage_struct* image, int32_t wantErrorMap, GW_ROI* userRegion,
    GW_ROI* calibrationRegion, CoordinateSystem* system, ModelLearnInfo* learnInfo,
    CalibrationGrid* grid, GWHandle errorMap, ErrorStatistics* statistics, GW_Error_struct* error) {
  GWCall(40507, error, {Read(image)}, [&](auto* from) {
    const auto info = InfoForHost(from, wantErrorMap, userRegion, calibrationRegion, errorMap);
    SetIfGiven(system, info.system);
    DescribeModel(info, wantErrorMap, learnInfo, grid, statistics);
  });
}

// Adds to GW_CalibrationGetCalibrationInfo the point on the x axis, which is zero unless the
// calibration is model-based.
extern "C" void GW_CalibrationGetCalibrationInfo3(
    const GW_GRImage_struct* image, int32_t wantErrorMap, GW_ROI* userRegion,
    GW_ROI* calibrationRegion, GW_ExtendedCoordinateSystem* system, ModelLearnInfo* learnInfo,
    CalibrationGrid* grid, GWHandle errorMap, ErrorStatistics* statistics, GW_Error_struct* error) {
  GWCall(40507, error, {Read(image)}, [&](auto* from) {
    const auto info = InfoForHost(from, wantErrorMap, userRegion, calibrationRegion, errorMap);
    // Taken apart by position because the extended system places the point between the angle and
    // the orientation.
    const auto [origin, angle, orientation] = info.system;
    SetIfGiven(system, GW_ExtendedCoordinateSystem{origin, angle, info.onXAxis, orientation});
    DescribeModel(info, wantErrorMap, learnInfo, grid, statistics);
  });
}

// Yields 1 for a model-based calibration and 0 for a simple one; an image without any is an error,
// not a 0.
extern "C" void Priv_GetCalibrationVersion(const GW_GRImage_struct* image, int32_t* version,
                                           GW_Error_struct* error) {
  GWCall(40525, error, {Read(image), NotNull(version)},
         [&](auto* from) { *version = Required(GetAnyCalibrationData(from))->modelBased; });
}

// Needs a model-based calibration: a simple one fails at Required.
extern "C" CameraReport* ovraCalibrationGetCameraParameters(const GRImage_struct* image) {
  return CCallReturning(40518, {Read(image)}, [&] {
    const ImageCalibration data = Required(GetModelCalibrationData(image));
    auto report = NewResult<CameraReport, &CameraReport::matrix, &CameraReport::radial>();
    // Without a perspective the matrix and its size stay as NewResult left them.
    if (const auto& perspective = data->mapping.perspective) {
      report->matrix = CopyToCaller<double>(perspective->G).release();
      report->matrixRows = report->matrixColumns = 3;
    }
    const std::vector<float> radial = RadialCoefficients(*data);
    // The vector is local, so the report gets a copy. Its count may be 0, as RadialCoefficients
    // returns nothing for some codes.
    report->radial = CopyToCaller<float>(radial).release();
    report->radialCount = int32_t(radial.size());
    DescribeLens(*data, *report);
    report->camera = CameraToInterface(data->camera);
    return report;
  });
}

// Only the lens must be given. The camera may be null, and the matrix is assigned only when the
// model has a perspective.
extern "C" void GW_CalibrationGetCameraParamters(const GW_GRImage_struct* image, GWHandle matrix,
                                                 GW_LensCoefficients* lens,
                                                 CameraParameters_struct* camera,
                                                 GW_Error_struct* error) {
  GWCall(40508, error, {Read(image), NotNull(lens)}, [&](auto* from) {
    const ImageCalibration data = Required(GetModelCalibrationData(from));
    CZRGWArray2D<double> table(matrix);
    if (data->mapping.perspective) table->AssignFrom(data->mapping.perspective->G.data(), 3, 3);
    // Assigned even when there are no coefficients, so that none from an earlier call remain.
    CZRGWArray<float>(&lens->radial)->Assign(RadialCoefficients(*data));
    DescribeLens(*data, *lens);
    SetIfGiven(camera, CameraToInterface(data->camera));
  });
}

// Needs a model-based calibration. The type and the index go on to GetCalibrationThumbnailImpl as
// they are.
extern "C" int ovraCalibrationGetThumbnailImage(const GRImage_struct* image,
                                                GRImage_struct* destination, uint32_t type,
                                                uint32_t index) {
  return CCall(40516, {Read(image), Write(destination)}, [&] {
    GetCalibrationThumbnailImpl(*Required(GetModelCalibrationData(image)), destination, type,
                                index);
  });
}

// The wrapper turns both host images into the ones that the lambda receives, then the same
// implementation as for ovraCalibrationGetThumbnailImage does the work.
extern "C" void GW_CalibrationGetThumbnailImage(const GW_GRImage_struct* image,
                                                const GW_GRImage_struct* destination, uint32_t type,
                                                uint32_t index, GW_Error_struct* error) {
  GWCall(40506, error, {Read(image), Write(destination)}, [&](auto* from, auto* to) {
    GetCalibrationThumbnailImpl(*Required(GetModelCalibrationData(from)), to, type, index);
  });
}
