/*
 * Offers the line, circle and ellipse fits as C functions in two families. The `ovra` functions
 * take a pointer with a count and return a status or a new report; the `GW_` functions take
 * handles, write through output pointers and report failure in an error struct. Each wraps its
 * work in CCall, CCallReturning or GWCall with the checks of its arguments, then turns the points
 * into a span, runs the fit and copies the results out. The families differ in what a failure
 * leaves in the outputs, so the order of writes and checks matters.
 */
#include "gw/fits.h"

#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "geometry/fits/circle_fit.h"
#include "geometry/fits/ellipse_fit.h"
#include "geometry/fits/line_fit.h"

namespace {

// Completes `fields` with the list of used points, which the report then owns.
template <class Report>
CallerResult<Report> NewFitReport(const Report& fields, TypedArray1D<int32_t>& usedPoints) {
  // `fields` comes with a null list and a count of 0, so it has to be assigned before the list is
  // attached; afterwards it would wipe out both.
  auto report = NewResult<Report, &Report::usedPoints>();
  *report = fields;
  // With no used points the report keeps the null pointer and the count of 0.
  if (!usedPoints.empty())
    report->usedPoints = usedPoints.DetachToCaller(&report->usedCount).release();
  return report;
}

// The outputs of a circle, each of which may be null.
struct CircleOutputs {
  PointFloat* centre;
  // The defaults let ovraBestCircle name the centre and radius alone.
  double *radius, *area = nullptr, *perimeter = nullptr, *error = nullptr;

  void Write(const CircleFitBasicReport& circle) const {
    SetIfGiven(centre, circle.centre);
    SetIfGiven(radius, circle.radius);
    SetIfGiven(area, circle.area);
    SetIfGiven(perimeter, circle.perimeter);
    SetIfGiven(error, circle.error);
  }
};

void FitCircleInto(std::span<const PointFloat> points, const CircleOutputs& outputs) {
  // Cleared before the fit, so that a failing fit leaves a radius of 0 and the other outputs as
  // they were.
  SetIfGiven(outputs.radius, 0);
  CircleFitBasicReport circle;
  ThrowIfError(FitCircleImpl(points, circle));
  outputs.Write(circle);
}

void WriteEllipse(const FittedEllipse& ellipse, PointFloat* centre, LineFloat* majorAxis,
                  LineFloat* minorAxis, double* area, double* perimeter) {
  SetIfGiven(centre, ellipse.centre);
  SetIfGiven(majorAxis, ellipse.majorAxis);
  SetIfGiven(minorAxis, ellipse.minorAxis);
  SetIfGiven(area, ellipse.area);
  SetIfGiven(perimeter, ellipse.perimeter);
}

}  // namespace

extern "C" LineFitReport* ovraFitLine(const PointFloat* points, int32_t count,
                                      const LineFitOptions* options) {
  return CCallReturning(40201, {NotNull(points)}, [&] {
    LineFit fit;
    TypedArray1D<int32_t> used;
    // Without options the defaults apply. A line that misses the minimum score is no error here:
    // the report is still made and carries `valid`.
    ThrowIfError(FitLineImpl(CallerElements(points, count),
                             options ? *options : kDefaultLineFitOptions, fit, &used));
    return NewFitReport(LineFitReport{fit.segment, fit.equation, fit.valid, fit.error, nullptr, 0},
                        used);
  });
}

extern "C" void GW_LineFitting(GWHandle points, float minimumScore, int32_t maxIterations,
                               float pixelRadius, LineFloat* segment, LineEquation* equation,
                               double* fitError, int32_t* valid, GWHandle usedPoints,
                               GW_Error_struct* error) {
  GWCall(44, error, {NotNull(segment, equation)}, [&] {
    LineFit fit;
    const CZRGWArray<int32_t> used(usedPoints);
    // The options take the radius before the iterations, the reverse of this function's
    // parameters.
    ThrowIfError(FitLineImpl(HostElements<const PointFloat>(points),
                             {minimumScore, pixelRadius, maxIterations}, fit, &*used));
    *segment = fit.segment;
    *equation = fit.equation;
    // Reached only after a successful fit; a failure leaves the segment, the equation and these
    // two alone.
    SetIfGiven(fitError, fit.error);
    SetIfGiven(valid, fit.valid);
  });
}

extern "C" int ovraFitCircle(const PointFloat* points, int32_t count,
                             CircleFitBasicReport* report) {
  return CCall(40202, {NotNull(points, report), Require(count >= 3, kTooFewPoints)}, [&] {
    // Set before the fit, so a report whose fit fails has a radius of 0.
    report->radius = 0;
    return FitCircleImpl(CallerElements(points, count), *report);
  });
}

extern "C" int ovraBestCircle(const PointFloat* points, int32_t count, PointFloat* centre,
                              double* radius) {
  // Only the points are required, since the outputs are written through CircleOutputs, where
  // either may be null.
  return CCall(7, {NotNull(points)}, [&] {
    FitCircleInto(CallerElements(points, count), {centre, radius});
  });
}

extern "C" void GW_FitCircle(GWHandle points, PointFloat* centre, double* radius, double* area,
                             double* perimeter, double* fitError, GW_Error_struct* error) {
  GWCall(53, error, {}, [&] {
    FitCircleInto(HostElements<const PointFloat>(points),
                  {centre, radius, area, perimeter, fitError});
  });
}

extern "C" CircleFitReport* ovraFitCircle2(const PointFloat* points, int32_t count,
                                           const CircleFitOptions* options) {
  return CCallReturning(40282, {NotNull(points)}, [&] {
    // Starts from zeros, so whatever the fit leaves alone is reported as 0 and not as a stray
    // value.
    CircleFit fit{};
    TypedArray1D<int32_t> used;
    ThrowIfError(FitCircleCore(CallerElements(points, count),
                               options ? *options : kDefaultCircleFitOptions, fit, &used));
    return NewFitReport(CircleFitReport{fit.centre, fit.radius, fit.area, fit.perimeter, fit.error,
                                        fit.valid, nullptr, 0},
                        used);
  });
}

extern "C" void GW_FitCircle2(GWHandle points, double pixelRadius, PointFloat* centre,
                              double* radius, double* area, double* perimeter, double* fitError,
                              int32_t maxIterations, double minimumScore, int32_t* valid,
                              int32_t rejectOutliers, GWHandle usedPoints, GW_Error_struct* error) {
  // None of the outputs may be null, because the body reads their old values before the fit.
  GWCall(40270, error, {NotNull(centre, radius, area, perimeter, fitError, valid)}, [&] {
    // What the fit leaves alone keeps the caller's value.
    CircleFit fit{{*centre, *radius, *area, *perimeter, *fitError}, false, 0};
    const CZRGWArray<int32_t> used(usedPoints);
    const Status status =
        FitCircleCore(HostElements<const PointFloat>(points),
                      {rejectOutliers, minimumScore, pixelRadius, maxIterations}, fit, &*used);
    // Written before the status is looked at, so a failure writes too: values that the fit did not
    // touch go back as they were read, and `valid` becomes 0 unless the fit has set it.
    CircleOutputs{centre, radius, area, perimeter, fitError}.Write(fit);
    *valid = fit.valid;
    // Handed back instead of thrown at the call, which would skip the writes above.
    return status;
  });
}

extern "C" int ovraFitEllipse(const PointFloat* points, int32_t count, FittedEllipse* ellipse) {
  return CCall(40203, {NotNull(points, ellipse)}, [&] {
    *ellipse = {};
    // FitEllipseImpl assigns the ellipse only on success, so after a failure the caller finds the
    // zeros from the line before.
    return FitEllipseImpl(CallerElements(points, count), *ellipse);
  });
}

extern "C" void GW_EllipseFitting(GWHandle points, PointFloat* centre, LineFloat* majorAxis,
                                  LineFloat* minorAxis, double* area, double* perimeter,
                                  GW_Error_struct* error) {
  GWCall(33, error, {}, [&] {
    FittedEllipse ellipse;
    // A failing fit does not write `ellipse`, so the error has to leave here, before anything is
    // copied. The caller's outputs then keep their values, where ovraFitEllipse leaves zeros.
    ThrowIfError(FitEllipseImpl(HostElements<const PointFloat>(points), ellipse));
    WriteEllipse(ellipse, centre, majorAxis, minorAxis, area, perimeter);
  });
}

extern "C" FittedEllipse2* ovraFitEllipse2(const PointFloat* points, int32_t count,
                                           const FitEllipseOptions* options) {
  // Six points are required even with `rejectOutliers`, although the search itself takes five;
  // GW_FitEllipse2 lets five through to it.
  return CCallReturning(40283, {NotNull(points), Require(count >= 6, kTooFewPoints)}, [&] {
    // A search that finds nothing succeeds without writing the geometry or the error. The report
    // then holds these zeros, `valid` as false and no list.
    EllipseFit fit{};
    TypedArray1D<int32_t> used;
    // The default options do not reject outliers, and only the search writes `used`, so without
    // options the report has no list even though all points were fitted.
    ThrowIfError(FitEllipseDispatch(CallerElements(points, count),
                                    options ? *options : kDefaultEllipseFitOptions, fit, &used));
    return NewFitReport(FittedEllipse2{fit.centre, fit.majorAxis, fit.minorAxis, fit.area,
                                       fit.perimeter, fit.error, fit.valid, nullptr, 0},
                        used);
  });
}

extern "C" void GW_FitEllipse2(GWHandle points, double pixelRadius, PointFloat* centre,
                               LineFloat* majorAxis, LineFloat* minorAxis, double* area,
                               double* perimeter, double* fitError, int32_t maxIterations,
                               double minimumScore, int32_t* valid, int32_t rejectOutliers,
                               GWHandle usedPoints, GW_Error_struct* error) {
  GWCall(40269, error, {}, [&] {
    // Comes before the checks, which therefore stand in the body and not in the braces above: a
    // call that fails on a null pointer also leaves `valid` at 0.
    SetIfGiven(valid, 0);
    ThrowUnless(centre && majorAxis && minorAxis && area && perimeter, kNullPointer);
    // The error and `valid` may be null only when all points are fitted.
    ThrowUnless(!rejectOutliers || (fitError && valid), kNullPointer);
    EllipseFit fit;
    const CZRGWArray<int32_t> used(usedPoints);
    ThrowIfError(FitEllipseDispatch(HostElements<const PointFloat>(points),
                                    {rejectOutliers, minimumScore, pixelRadius, maxIterations}, fit,
                                    &*used));
    // The search found nothing, and the geometry and error in `fit` were never set, so they must
    // not be copied. The dispatch clears `keptCount` first, which makes this test sound; a fit to
    // all points has at least 6 here.
    if (fit.keptCount == 0) return;
    WriteEllipse(fit, centre, majorAxis, minorAxis, area, perimeter);
    SetIfGiven(fitError, fit.error);
    SetIfGiven(valid, fit.valid);
  });
}
