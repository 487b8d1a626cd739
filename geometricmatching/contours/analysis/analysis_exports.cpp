/*
 * Offers contour data, fits, curvature and overlays through paired entry points, one for C callers
 * and one for a host that works with handles. The C side returns newly allocated results, or a
 * plain status for the overlay; the host side fills the handles and pointers it was given and
 * reports through an error record. Both pass their argument checks and a body to a call wrapper,
 * and both rely on the same function for the work. Fits and curvature ask for write access because
 * their results stay with the contour image, where the info calls and the overlay find them later.
 */
#include "frame/calls/export.h"
#include "geometricmatching/contours/analysis/contour_fits.h"
#include "geometricmatching/contours/analysis/contour_overlay.h"
#include "geometricmatching/contours/analysis/curvature.h"
#include "geometricmatching/contours/list_results.h"
#include "geometricmatching/curves/model_curve.h"
#include "gw/contours.h"

using namespace GeometricMatching;

// GW_ContourCurvatureAnalysis has segments written straight into the host's array as the internal
// type, so both layouts must agree. The size is all that is checked here: a reordering of fields
// has to be made on both sides.
static_assert(sizeof(CurvatureClassSegment) == sizeof(GW_CurvatureClassSegment));
// These structs are read by callers compiled elsewhere, so their layout is fixed. With 64-bit
// pointers, the info has four pairs of pointer and count at 16 bytes, two lengths at 8, and a flag
// padded to 8: 64 + 16 + 8 = 88.
static_assert(sizeof(ContourInfo_struct) == 88 && sizeof(CurvatureClassSegment_struct) == 56);

namespace {

// Suits the reports that are plain values: the struct is copied as an array of one. Results that
// hold lists are built with NewResult and filled list by list instead.
template <class Report>
CallerResult<Report> NewReport(const Report& report) {
  return CopyToCaller(std::span(&report, 1));
}

// No segments give a null result, not an empty list, so null alone does not tell a caller that the
// call failed.
CallerResult<CurvatureClasses_struct> NewClasses(std::span<const CurvatureClassSegment> segments) {
  using Segment = CurvatureClassSegment_struct;
  if (segments.empty()) return nullptr;
  auto classes = NewResult<CurvatureClasses_struct, &CurvatureClasses_struct::segments>();
  // Release hands the array over to classes, which is the one owner from here on.
  classes->segments = NewResult<Segment, &Segment::points>(segments.size()).release();
  for (const CurvatureClassSegment& from : segments) {
    // The count rises with each segment and so covers just the elements that have been started.
    // This relies on NewResult starting it at zero.
    Segment& to = classes->segments[classes->segmentCount++];
    // The list starts as null with a count of zero, so the segment is consistent before its points
    // are copied.
    to = {from.pixelLength,
          from.realWorldLength,
          from.pixelCurvature,
          from.realWorldCurvature,
          from.label,
          nullptr,
          0};
    FillResultList(from.points, to.points, to.pointCount);
  }
  return classes;
}

}  // namespace

extern "C" ContourInfo_struct* ovraContourInfo(const GRImage_struct* contourImage) {
  using Info = ContourInfo_struct;
  return CCallReturning(40490, {Read(contourImage)}, [&] {
    const auto contour = GetContour(contourImage);
    // Both are references into the contour, so the local that holds it must stay in scope until
    // the lists are copied.
    const ContourTrack &pixel = contour->pixel, &realWorld = contour->realWorld;
    auto info = NewResult<Info, &Info::pixelPoints, &Info::realWorldPoints, &Info::pixelCurvature,
                          &Info::realWorldCurvature>();
    FillResultList(pixel.points, info->pixelPoints, info->pixelPointCount);
    FillResultList(realWorld.points, info->realWorldPoints, info->realWorldPointCount);
    FillResultList(pixel.curvature, info->pixelCurvature, info->pixelCurvatureCount);
    FillResultList(realWorld.curvature, info->realWorldCurvature, info->realWorldCurvatureCount);
    // The lengths are worked out from the points at each call, in the unit of the track concerned.
    info->pixelLength = PolylineLength(pixel.points);
    info->realWorldLength = PolylineLength(realWorld.points);
    // The pixel track alone decides this; the fit of the real-world track is not looked at.
    info->hasFit = pixel.fit != nullptr;
    return info;
  });
}

// The outputs are optional: a host may pass null for a handle or a pointer it has no use for. The
// same contour is read for all of them, so the values belong together.
extern "C" void GW_ContourInfo(GW_GRImage_struct* contourImage, GWHandle pixelPoints,
                               GWHandle realWorldPoints, GWHandle pixelCurvature,
                               GWHandle realWorldCurvature, double* pixelLength,
                               double* realWorldLength, uint32_t* hasFit, GW_Error_struct* error) {
  GWCall(40451, error, {Read(contourImage)}, [&](auto* image) {
    const auto contour = GetContour(image);
    const ContourTrack &pixel = contour->pixel, &realWorld = contour->realWorld;
    FillHostList(pixel.points, pixelPoints);
    FillHostList(realWorld.points, realWorldPoints);
    FillHostList(pixel.curvature, pixelCurvature);
    FillHostList(realWorld.curvature, realWorldCurvature);
    // The plain outputs go through SetIfGiven, since no NotNull check guards them above.
    SetIfGiven(pixelLength, PolylineLength(pixel.points));
    SetIfGiven(realWorldLength, PolylineLength(realWorld.points));
    SetIfGiven(hasFit, pixel.fit != nullptr);
  });
}

extern "C" int ovraContourOverlay(GRImage_struct* image, const GRImage_struct* contourImage,
                                  const ContourOverlaySettings_struct* points,
                                  const ContourOverlaySettings_struct* fit, const char* group) {
  return CCall(40484, {Write(image), Read(contourImage)}, [&] {
    constexpr ContourOverlaySettings_struct kNothing{};
    // Null settings are replaced by zeroed ones, so a caller can ask for the points or the fit
    // alone. The image and the contour image may be one and the same.
    ContourOverlay(image, contourImage, points ? *points : kNothing, fit ? *fit : kNothing,
                   group ? group : "");
  });
}

extern "C" void GW_ContourOverlay(GW_GRImage_struct* image, GW_GRImage_struct* contourImage,
                                  const ContourOverlaySettings_struct* points,
                                  const ContourOverlaySettings_struct* fit, GWHandle group,
                                  GW_Error_struct* error) {
  // Unlike the C call, this one insists on both settings but lets the contour image be null; the
  // contour of the image drawn on is then used.
  GWCall(40450, error, {Write(image), ReadIfGiven(contourImage), NotNull(points, fit)},
         [&](auto* drawnOn, auto* holder) {
           ContourOverlay(drawnOn, holder, *points, *fit, HostString(group));
         });
}

extern "C" ContourLineFitReport* ovraContourFitLine(GRImage_struct* contourImage,
                                                    double pixelRadius) {
  // The report is a copy for the caller, while the fit itself stays with the contour image. A
  // later fit of another kind takes its place.
  return CCallReturning(40493, {Write(contourImage)},
                        [&] { return NewReport(FitContourLine(contourImage, pixelRadius)); });
}

extern "C" void GW_ContourFit_Line(GW_GRImage_struct* contourImage, double pixelRadius,
                                   LineFloat* segment, LineEquation* equation,
                                   GW_Error_struct* error) {
  GWCall(40459, error, {Write(contourImage), NotNull(segment, equation)}, [&](auto* image) {
    *segment = {}, *equation = {};
    // Both outputs were cleared just before, so a fit that throws leaves zeros there and no values
    // of an earlier call. The clearing comes after the checks, because it writes through the
    // pointers they test.
    const ContourLineFitReport line = FitContourLine(image, pixelRadius);
    *segment = line.segment, *equation = line.equation;
  });
}

extern "C" ContourCircleFitReport* ovraContourFitCircle(GRImage_struct* contourImage,
                                                        double pixelRadius,
                                                        uint32_t rejectOutliers) {
  return CCallReturning(40494, {Write(contourImage)}, [&] {
    // The flag arrives as an integer so that the C interface needs no bool; any value but zero
    // turns the rejection on.
    return NewReport(FitContourCircle(contourImage, pixelRadius, rejectOutliers));
  });
}

extern "C" void GW_ContourFit_Circle(GW_GRImage_struct* contourImage, double pixelRadius,
                                     uint32_t rejectOutliers, ContourCircleFitReport* report,
                                     GW_Error_struct* error) {
  // The report must be known not to be null before the body clears it. When a check fails, the
  // body does not run and the host's report keeps its old contents.
  GWCall(40460, error, {Write(contourImage), NotNull(report)}, [&](auto* image) {
    *report = {};
    *report = FitContourCircle(image, pixelRadius, rejectOutliers);
  });
}

extern "C" ContourEllipseFitReport* ovraContourFitEllipse(GRImage_struct* contourImage,
                                                          double pixelRadius,
                                                          uint32_t rejectOutliers) {
  return CCallReturning(40495, {Write(contourImage)}, [&] {
    // The report is a temporary, which lives until NewReport has copied it.
    return NewReport(FitContourEllipse(contourImage, pixelRadius, rejectOutliers));
  });
}

extern "C" void GW_ContourFit_Ellipse(GW_GRImage_struct* contourImage, double pixelRadius,
                                      uint32_t rejectOutliers, ContourEllipseFitReport* report,
                                      GW_Error_struct* error) {
  // Follows the same order as the circle: check, clear, then fit, so that a failed fit is seen as
  // zeros.
  GWCall(40461, error, {Write(contourImage), NotNull(report)}, [&](auto* image) {
    *report = {};
    *report = FitContourEllipse(image, pixelRadius, rejectOutliers);
  });
}

extern "C" ContourSplineFit_struct* ovraContourFitSpline(GRImage_struct* contourImage,
                                                         uint32_t degree,
                                                         uint32_t controlPointCount) {
  return CCallReturning(40496, {Write(contourImage)}, [&] {
    // The fit comes before the allocation, so a degree or a number of control points that is
    // refused costs no result.
    const SplineEquation spline = FitContourSpline(contourImage, degree, controlPointCount);
    auto fit = NewResult<ContourSplineFit_struct, &ContourSplineFit_struct::points>();
    FillResultList(spline.points, fit->points, fit->pointCount);
    return fit;
  });
}

extern "C" void GW_ContourFit_Spline(GW_GRImage_struct* contourImage, uint32_t degree,
                                     uint32_t controlPointCount, GWHandle points,
                                     GW_Error_struct* error) {
  GWCall(40462, error, {Write(contourImage)}, [&](auto* image) {
    // The list is taken from a temporary, which lives until FillHostList returns.
    FillHostList(FitContourSpline(image, degree, controlPointCount).points, points);
  });
}

extern "C" ContourPolynomialFit_struct* ovraContourFitPolynomial(GRImage_struct* contourImage,
                                                                 uint32_t order) {
  using Fit = ContourPolynomialFit_struct;
  return CCallReturning(40497, {Write(contourImage)}, [&] {
    const PolynomialEquation polynomial = FitContourPolynomial(contourImage, order);
    // Two lists are owned here, so both pointer members are named. An order of 2 gives three
    // coefficients, while the points follow the contour.
    auto fit = NewResult<Fit, &Fit::points, &Fit::coefficients>();
    FillResultList(polynomial.points, fit->points, fit->pointCount);
    FillResultList(polynomial.coefficients, fit->coefficients, fit->coefficientCount);
    return fit;
  });
}

extern "C" void GW_ContourFit_Polynominal(GW_GRImage_struct* contourImage, uint32_t order,
                                          GWHandle coefficients, GWHandle points,
                                          GW_Error_struct* error) {
  GWCall(40463, error, {Write(contourImage)}, [&](auto* image) {
    const PolynomialEquation polynomial = FitContourPolynomial(image, order);
    // Both handles have the same type, so the compiler does not notice if they are swapped:
    // coefficients come first in the parameters, points second.
    FillHostList(polynomial.coefficients, coefficients);
    FillHostList(polynomial.points, points);
  });
}

extern "C" ContourCurvature_struct* ovraContourComputeCurvature(GRImage_struct* contourImage,
                                                                uint32_t kernelSize) {
  using Curvature = ContourCurvature_struct;
  return CCallReturning(40485, {Write(contourImage)}, [&] {
    // The returned contour already has the new curvature, so both lists are read from it without
    // fetching it again. Holding it keeps the lists alive while they are copied.
    const auto contour = ComputeContourCurvature(contourImage, kernelSize);
    auto result = NewResult<Curvature, &Curvature::pixel, &Curvature::realWorld>();
    FillResultList(contour->pixel.curvature, result->pixel, result->pixelCount);
    FillResultList(contour->realWorld.curvature, result->realWorld, result->realWorldCount);
    return result;
  });
}

extern "C" void GW_ContourComputeCurvature(GW_GRImage_struct* contourImage, uint32_t kernelSize,
                                           GWHandle pixelCurvature, GWHandle realWorldCurvature,
                                           GW_Error_struct* error) {
  GWCall(40452, error, {Write(contourImage)}, [&](auto* image) {
    // The same values also stay with the image, and GW_ContourInfo returns them afterwards without
    // a kernel size.
    const auto contour = ComputeContourCurvature(image, kernelSize);
    FillHostList(contour->pixel.curvature, pixelCurvature);
    FillHostList(contour->realWorld.curvature, realWorldCurvature);
  });
}

extern "C" CurvatureClasses_struct* ovraContourClassifyCurvature(GRImage_struct* contourImage,
                                                                 uint32_t kernelSize,
                                                                 const CurvatureRange* ranges,
                                                                 uint32_t rangeCount) {
  // Null ranges are refused even with a count of zero. The ranges are used in place as a span, so
  // the caller's array must hold rangeCount elements.
  return CCallReturning(40486, {Write(contourImage), NotNull(ranges)}, [&] {
    TypedArray1D<CurvatureClassSegment> segments;
    ClassifyContourCurvature(contourImage, kernelSize, {ranges, rangeCount}, segments);
    // Each segment gets a copy of its points, so the result does not depend on the local array.
    return NewClasses(segments);
  });
}

extern "C" void GW_ContourCurvatureAnalysis(GW_GRImage_struct* contourImage, uint32_t kernelSize,
                                            GWHandle ranges, GWHandle segments,
                                            GW_Error_struct* error) {
  GWCall(40453, error, {Write(contourImage)}, [&](auto* image) {
    // The segments are built directly in the host's array, each with its own handle to points,
    // which the host has to dispose of. This is where the equal size of the two segment types is
    // needed.
    ClassifyContourCurvature(image, kernelSize, HostElements<const CurvatureRange>(ranges),
                             *CZRGWArray<CurvatureClassSegment>(segments));
  });
}
