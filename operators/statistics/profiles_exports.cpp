/*
 * Offers linear averages, line and region profiles and peak detection through two sets of entry
 * points that share the same Impl functions. The ovra calls compute into local typed arrays and
 * reports, then detach these into a newly made result that the caller gets. The GW calls wrap the
 * host's handles and reports, so that the Impl functions write straight into them, and report
 * failure through the host's error argument. Argument checks are listed ahead of the lambda that
 * does the work.
 */
#include "frame/calls/rectangle_arguments.h"
#include "frame/objects/host_array.h"
#include "gauging/profiles/extremes.h"
#include "gauging/profiles/roi_profile.h"
#include "gw/profiles.h"
#include "operators/statistics/linear_averages.h"

namespace {

// Averages first and makes the result afterwards, so a refused type, mode or rectangle throws
// before there is anything to hand out. Each detached array writes its own length into the count
// beside it.
auto AveragesForCaller(const GRImage_struct* image, int32_t mode, const Rect_struct& rectangle) {
  TypedArray1D<float> columns, rows, rising, falling;
  ThrowIfError(
      LinearAveragesImpl(image, BoundsOf(rectangle), mode, columns, rows, rising, falling));
  using Result = LinearAverages_struct;
  auto result =
      NewResult<Result, &Result::columns, &Result::rows, &Result::rising, &Result::falling>();
  result->columns = columns.DetachToCaller(&result->columnCount).release();
  result->rows = rows.DetachToCaller(&result->rowCount).release();
  result->rising = rising.DetachToCaller(&result->risingCount).release();
  result->falling = falling.DetachToCaller(&result->fallingCount).release();
  return result;
}

// Turns the host's list of family numbers into the bit mask that LinearAveragesImpl takes: {0, 3}
// gives 1 | 8 = 9. Duplicates do no harm, as {1, 1} gives 2. An empty list or a null handle asks
// for all families.
int32_t HostMode(GWHandle families) {
  int32_t mode = 0;
  // Read as unsigned, a negative number becomes a huge one and fails the same test.
  for (const uint32_t family : HostElements<const uint32_t>(families)) {
    // Must come before the shift, which is undefined for 32 and above.
    ThrowUnless(family <= 3, kBadLinearAveragesMode);
    mode |= 1 << family;
  }
  return mode ? mode : OVRA_ALL_AVERAGES;
}

// Common body of both host calls for averages. The default of `name` is evaluated at the call, so
// it is the name of the exported function and not of this helper, although both exports share one
// id.
void HostAverages(const GW_GRImage_struct* image, GWHandle rectangle, GWHandle families,
                  GWHandle columns, GWHandle rows, GWHandle rising, GWHandle falling,
                  GW_Error_struct* error, const char* name = __builtin_FUNCTION()) {
  const auto average = [&](auto* from) {
    using List = CZRGWArray<float>;
    // The temporary lists live until the end of this full expression, and so until
    // LinearAveragesImpl has returned. HostMode may throw, which is why it is called in here and
    // not before GWCall.
    return LinearAveragesImpl(from, HostBounds(rectangle), HostMode(families), *List(columns),
                              *List(rows), *List(rising), *List(falling));
  };
  GWCall(231, error, {Read(image)}, average, name);
}

// Moves a profile into a result for the caller. The values leave the report, so this can be done
// only once for each report.
template <class Result>
void HandOver(ProfileReport& report, Result& result) {
  const auto [left, top, right, bottom] = report.bounds;
  const bool any = report.count > 0;
  result.values = report.values.DetachToCaller(&result.count).release();
  // The report's bounds exclude right and bottom, while the result wants top, left, height and
  // width: columns 1 to 3 of row 1 have the bounds (1, 1, 4, 2) and become {1, 1, 1, 3}. Without
  // pixels the size is 0 whatever the bounds say.
  result.boundingBox = {top, left, any ? bottom - top : 0, any ? right - left : 0};
  result.minimum = report.minimum;
  result.maximum = report.maximum;
  result.mean = report.mean;
  result.stdDev = report.stdDev;
}

}  // namespace

// A negative height or width is refused, but a negative top or left is not; the part outside the
// image is clipped.
extern "C" LinearAverages_struct* ovraLinearAverages(const GRImage_struct* image,
                                                     Rect_struct rectangle) {
  return CCallReturning(469, {Read(image), NotNegative(rectangle)},
                        [&] { return AveragesForCaller(image, OVRA_ALL_AVERAGES, rectangle); });
}

// Here `mode` is already a mask of bits, unlike the family numbers of the host's call, and
// LinearAveragesImpl judges it: 16 is refused.
extern "C" LinearAverages_struct* ovraLinearAverages2(const GRImage_struct* image, int32_t mode,
                                                      Rect_struct rectangle) {
  return CCallReturning(613, {Read(image), NotNegative(rectangle)},
                        [&] { return AveragesForCaller(image, mode, rectangle); });
}

extern "C" LineProfile_struct* ovraLineProfile(const GRImage_struct* image, Point_struct start,
                                               Point_struct end) {
  return CCallReturning(299, {Read(image)}, [&] {
    ProfileReport report;
    ThrowIfError(LineProfileImpl(image, {start, end}, report));
    auto result = NewResult<LineProfile_struct, &LineProfile_struct::values>();
    HandOver(report, *result);
    return result;
  });
}

// A region is required here, whereas GW_ROIProfile accepts null.
extern "C" ROIProfile_struct* ovraROIProfile(const GRImage_struct* image, const ROI_struct* roi) {
  return CCallReturning(474, {Read(image), NotNull(roi)}, [&] {
    ProfileReport report;
    TypedArray1D<Point_struct> points;
    ThrowIfError(ROIProfileImpl(image, roi, report, points));
    using Result = ROIProfile_struct;
    auto result = NewResult<Result, &Result::values, &Result::points>();
    HandOver(report, *result);
    // The points are detached without a count; the result's `count` comes from the values, in
    // HandOver.
    result->points = points.DetachToCaller().release();
    return result;
  });
}

// Without options the threshold is 0 and the width 3.
extern "C" ExtremeReport* ovraDetectExtremes(const double* values, int32_t count, uint32_t kind,
                                             const ExtremeOptions* options, int32_t* foundCount) {
  // Done ahead of the checks, so that refused arguments leave a count of 0 as well.
  SetIfGiven(foundCount, 0);
  return CCallReturning(40213, {NotNull(values), Require(kind <= OVRA_VALLEYS, kBadPeakMode)}, [&] {
    const auto [threshold, width] = options ? *options : ExtremeOptions{0, 3};
    TypedArray1D<ExtremeReport> extremes;
    ThrowIfError(DetectExtremesImpl(CallerElements(values, count), threshold, width,
                                    kind == OVRA_VALLEYS, extremes));
    return extremes.DetachToCaller(foundCount);
  });
}

extern "C" void GW_LinearAverages(const GW_GRImage_struct* image, GWHandle rectangle,
                                  GWHandle columns, GWHandle rows, GWHandle rising,
                                  GWHandle falling, GW_Error_struct* error) {
  HostAverages(image, rectangle, /*families=*/nullptr, columns, rows, rising, falling, error);
}

extern "C" void GW_LinearAverages2(const GW_GRImage_struct* image, GWHandle rectangle,
                                   GWHandle families, GWHandle columns, GWHandle rows,
                                   GWHandle rising, GWHandle falling, GW_Error_struct* error) {
  HostAverages(image, rectangle, families, columns, rows, rising, falling, error);
}

// `line` holds the start and the end, and is checked for null before the lambda reads either.
extern "C" void GW_LineProfile(const GW_GRImage_struct* image, const Point_struct line[2],
                               GW_ProfileReport* report, GW_Error_struct* error) {
  GWCall(232, error, {Read(image), NotNull(line)}, [&](auto* from) {
    return LineProfileImpl(from, {line[0], line[1]}, *CZRGWDataType<ProfileReport>(report));
  });
}

extern "C" void GW_ROIProfile(const GW_GRImage_struct* image, const GW_ROI* roi,
                              GW_ProfileReport* report, GWHandle points, GW_Error_struct* error) {
  GWCall(254, error, {Read(image)}, [&](auto* from) {
    // A null region becomes a default AutoROI. It is a named local because it has to outlive the
    // call that uses it.
    const AutoROI region = roi ? AutoROI(roi) : AutoROI();
    return ROIProfileImpl(from, region, *CZRGWDataType<ProfileReport>(report),
                          *CZRGWArray<Point_struct>(points));
  });
}

// Spreads the extremes over three parallel arrays: element i of each belongs to the same extreme.
// Unlike ovraDetectExtremes, it refuses no kind: whatever is not OVRA_PEAKS searches for valleys.
extern "C" void GW_PeakValleyDetect(GWHandle values, double threshold, int32_t width, int32_t kind,
                                    int32_t* count, GWHandle locations, GWHandle amplitudes,
                                    GWHandle secondDerivatives, GW_Error_struct* error) {
  GWCall(40026, error, {}, [&] {
    SetIfGiven(count, 0);
    TypedArray1D<ExtremeReport> extremes;
    ThrowIfError(DetectExtremesImpl(HostElements<const double>(values), threshold, width,
                                    kind != OVRA_PEAKS, extremes));
    // The pointer to member serves as the function that transform applies to each extreme.
    const auto copyField = [&](double ExtremeReport::*field, GWHandle handle) {
      const CZRGWArray<double> list(handle);
      list->Resize(extremes.size());
      std::ranges::transform(extremes, list->begin(), field);
    };
    copyField(&ExtremeReport::location, locations);
    copyField(&ExtremeReport::amplitude, amplitudes);
    copyField(&ExtremeReport::secondDerivative, secondDerivatives);
    // Set last, so that a failure in detecting or copying leaves the 0 from above.
    SetIfGiven(count, extremes.size());
  });
}
