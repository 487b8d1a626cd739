/*
 * Exports contour extraction in two forms, a C function that takes plain pointers and functions
 * whose lists arrive as host handles, together with self tests that run single stages of the same
 * work. Arguments are first turned into a ContourSearch, then ExtractContourImpl, TraceContour or
 * ContourCollector does the work, and the resulting lists are copied out. Each body runs as a
 * lambda inside CCallReturning or GWCall, and its checks report failure by throwing. A body that
 * needs lists from the extraction fills them after it, so an extraction that throws leaves them
 * unfilled.
 */
#include "frame/calls/export.h"
#include "geometricmatching/contours/extraction/contour_extraction.h"
#include "geometricmatching/contours/list_results.h"
#include "platform/services/images/pixel_types.h"
#include "platform/services/regions/rectangles.h"
#include "private/contour_details.h"

using namespace GeometricMatching;

// Host arrays are read and written below directly as CurveDetail records, so its layout has to
// stay that of GW_CurveDetail. A field added to one alone would shift what the other side reads.
static_assert(sizeof(CurveDetail) == sizeof(GW_CurveDetail) && sizeof(CurveDetail) == 96);
static_assert(sizeof(ConnectionScore) == 64);

namespace {

constexpr uint32_t kExtractContourId = 40448, kPrivateId = 40181;

// Unlike ovraExtractContour, which falls back to kDefaultCurveParameters, the callers of this one
// must supply parameters: null throws kNullPointer.
ContourSearch HostSearch(uint32_t direction, const CurveParameters* parameters,
                         GWHandle constraints, uint32_t selection) {
  ThrowUnless(parameters, kNullPointer);
  return {direction, *parameters, HostElements<const ConnectionConstraint>(constraints), selection};
}

bool NamesAnImage(const GW_GRImage_struct* reference) { return reference && reference->image; }

// Coordinates must be strictly between -16777216 and 16777216. The test is written as what must
// hold, so a NaN, which compares false, is refused too. Only the points and the closed flag are
// taken over from the record.
ModelCurve InputCurve(const CurveDetail& detail) {
  constexpr double kLargestCoordinate = 1 << 24;
  ThrowUnless(!detail.points.empty(), kTooFewPoints);
  for (const auto [x, y] : detail.points)
    ThrowUnless(std::abs(x) < kLargestCoordinate && std::abs(y) < kLargestCoordinate,
                kInternalError);
  return {{detail.points.begin(), detail.points.end()}, detail.closed != 0};
}

// Clears `labels` to the size of `image`, and returns what paints one point into it.
auto LabelPainter(const GRImage_struct* image, GRImage_struct* labels) {
  ThrowUnless(labels->type == OVRA_IMAGE_U8, kTypeNotSupported);
  ThrowIfError(ResizeImage(labels, image->width, image->height));
  ThrowIfError(ClearImage(labels));
  // The pixel view is taken after the resize, so that it describes the image at its new size.
  // Coordinates are cut towards zero, so (10.7, 3.2) paints pixel (10, 3); points outside are
  // skipped. Only the low eight bits of the value are kept: 256 would paint 0.
  return [labels, pixels = WritablePixelsOf<PixelU8>(labels)](PointDouble point, uint64_t value) {
    const Point_struct at{int(point.x), int(point.y)};
    if (IsInside(labels, at)) pixels(at.x, at.y) = uint8_t(value);
  };
}

}  // namespace

// Null `parameters` select the defaults and a null `contourImage` asks for no picture, but the
// region is required. The points and source points are returned in one result, which is created
// only once the extraction has succeeded.
extern "C" ExtractedContourPoints_struct* ovraExtractContour(
    GRImage_struct* image, ROI_struct* roi, uint32_t direction, const CurveParameters* parameters,
    const ConnectionConstraint* constraints, uint32_t constraintCount, uint32_t selection,
    GRImage_struct* contourImage) {
  using Points = ExtractedContourPoints_struct;
  return CCallReturning(
      40483, {Require(roi, kBadRegion), Write(image), WriteIfGiven(contourImage)}, [&] {
        const auto [contour, sourcePoints] =
            ExtractContourImpl(image, contourImage, roi,
                               {direction, parameters ? *parameters : kDefaultCurveParameters,
                                CallerElements(constraints, constraintCount), selection});
        auto result = NewResult<Points, &Points::points, &Points::sourcePoints>();
        FillResultList(contour->pixel.points, result->points, result->pointCount);
        FillResultList(sourcePoints, result->sourcePoints, result->sourcePointCount);
        if (contourImage) MoveToCorner(roi);  // last, as a failure must not move it
        return result;
      });
}

extern "C" void GW_ExtractContour(GW_GRImage_struct* image, const GW_ROI* roi, uint32_t direction,
                                  const CurveParameters* parameters, GWHandle constraints,
                                  uint32_t selection, GWHandle points, GWHandle sourcePoints,
                                  GW_GRImage_struct* contourImage, GW_Error_struct* error) {
  // Remembers whether the caller named a contour image of its own. If not, the extraction is given
  // nullptr, whatever destination WriteOrInPlace hands to the lambda.
  const bool separate = NamesAnImage(contourImage);
  GWCall(kExtractContourId, error, {Write(image), WriteOrInPlace(contourImage)},
         [&](auto* source, auto* destination) {
           const ExtractedContour extracted =
               ExtractContourImpl(source, separate ? destination : nullptr, AutoROI::OrEmpty(roi),
                                  HostSearch(direction, parameters, constraints, selection));
           FillHostList(extracted.contour->pixel.points, points);
           FillHostList(extracted.sourcePoints, sourcePoints);
         });
}

// The curve records are the product here, written through the gatherer while the extraction runs;
// the contour it returns is dropped. `level` 0 gathers with neither option, 1 removes overlaps,
// and 2 or more also gathers after connecting. A `filter` other than zero restricts nothing by
// itself but passes the selection points on to the gatherer.
extern "C" void GW_ExtractContourDetails(GW_GRImage_struct* image, GW_GRImage_struct* contourImage,
                                         const GW_ROI* roi, uint32_t direction, uint32_t selection,
                                         const CurveParameters* parameters, GWHandle constraints,
                                         GWHandle /*scores*/, GWHandle details, int32_t level,
                                         int32_t filter, GWHandle selectionPoints,
                                         GW_Error_struct* error) {
  const bool separate = NamesAnImage(contourImage);
  // Settled before the call because it decides the function id given to GWCall. An unnamed contour
  // image does not count as missing; one that is named but is no image does.
  const bool imagesExist =
      NamesAnImage(image) && IsImage(image->image) && (!separate || IsImage(contourImage->image));
  // A missing image is reported as an error of GW_ExtractContour.
  GWCall(imagesExist ? kPrivateId : kExtractContourId, error,
         {Write(image), WriteOrInPlace(contourImage)}, [&](auto* source, auto* destination) {
           // The gatherer holds only a pointer into this wrapper, which therefore has to live
           // until the extraction has returned.
           const CZRGWArray<CurveDetail> records(details);
           DetailGatherer gatherer{
               .details = &*records, .afterConnecting = level > 1, .removeOverlaps = level > 0};
           if (filter) gatherer.selectionPoints = HostElements<const PointDouble>(selectionPoints);
           ExtractContourImpl(source, separate ? destination : nullptr, AutoROI::OrEmpty(roi),
                              HostSearch(direction, parameters, constraints, selection), gatherer);
         });
}

// Takes the curves from the caller instead of tracing them, then runs the later stages one by one
// and reports the state between them.
extern "C" void SelfTest_InputAndProcessCurves(
    GW_GRImage_struct* image, const GW_ROI* roi, uint32_t direction, uint32_t selection,
    const CurveParameters* parameters, GWHandle constraints, GWHandle curves, GWHandle scores,
    GWHandle detailsBefore, GWHandle detailsAfter, uint32_t* chosen, GW_Error_struct* error) {
  GWCall(kPrivateId, error, {Read(image)}, [&](auto* source) {
    ContourCollector collector(source, AutoROI::OrEmpty(roi),
                               HostSearch(direction, parameters, constraints, selection));
    ThrowUnless(source->type == OVRA_IMAGE_U8, kTypeNotSupported);
    std::ranges::transform(*CZRGWArray<CurveDetail>(curves), std::back_inserter(collector.curves),
                           InputCurve);
    // The order matters: the scores describe a network in which nothing has been joined, so they
    // and the first details are gathered after the overlaps have gone but before ConnectAndSelect
    // changes the curves.
    collector.RemoveOverlaps();
    FillHostList(collector.ConnectionScores(), scores);
    collector.GatherCurveDetails(*CZRGWArray<CurveDetail>(detailsBefore));
    SetIfGiven(chosen, collector.ConnectAndSelect());
    collector.GatherCurveDetails(*CZRGWArray<CurveDetail>(detailsAfter));
  });
}

// A `curveIndex` of 0 paints all curves into `labels`; a positive one returns the points of that
// curve, counted from 0, and leaves the labels alone. An index past the end, or a negative one,
// returns nothing and is no error.
extern "C" void SelfTest_TraceContours(GW_GRImage_struct* image, GW_GRImage_struct* labels,
                                       const GW_ROI* roi, uint32_t direction,
                                       const CurveParameters* parameters, int32_t /*unused*/,
                                       GWHandle constraints, int32_t curveIndex, GWHandle points,
                                       uint32_t useDestination, GW_Error_struct* error) {
  GWCall(kPrivateId, error, {Read(image), Write(labels)}, [&](auto* source, auto* painted) {
    TypedArray1D<CurveDetail> curves;
    TraceContour(source, AutoROI::OrEmpty(roi),
                 HostSearch(direction, parameters, constraints, OVRA_CONTOUR_NEAREST), {&curves});
    ThrowUnless(!useDestination, kNotAnImage);
    if (curveIndex > 0 && size_t(curveIndex) < curves.size())
      FillHostList(curves[curveIndex].points, points);
    if (curveIndex != 0) return;
    const auto paint = LabelPainter(source, painted);
    // Labels start at 1, since LabelPainter has cleared the background to 0.
    for (size_t i = 0; i < curves.size(); ++i) {
      for (const PointDouble point : curves[i].points) paint(point, i + 1);
    }
  });
}

// Shows where the search lines run without tracing anything. Every seed is painted with a value
// that falls along its line.
extern "C" void SelfTest_TraceSeedPoints(GW_GRImage_struct* image, GW_GRImage_struct* labels,
                                         const GW_ROI* roi, uint32_t direction,
                                         const CurveParameters* parameters,
                                         GW_Error_struct* error) {
  GWCall(kPrivateId, error, {Read(image), Write(labels), NotNull(parameters)},
         [&](auto* source, auto* painted) {
           const auto paint = LabelPainter(source, painted);
           const AutoROI region = AutoROI::OrEmpty(roi);
           ThrowUnless(GetROIContourCount(region) == 1, kContourBadRegion);
           ThrowUnless(parameters->searchStep > 0, kCurveBadRowStep);
           // A region of another kind gives a blank label image, already sized and cleared, rather
           // than the error that the SearchPath constructor would throw.
           if (!HasSearchLines(region->first)) return;
           // The first point of a line gets 255, the next 254, and so on to 0. Index 256 wraps
           // round to 255 again, as the painter keeps the low byte.
           SearchPath(region, direction)
               .ForEachSeed(parameters->searchStep, *source,
                            [&](PointDouble point, uint64_t index) { paint(point, 255 - index); });
         });
}
