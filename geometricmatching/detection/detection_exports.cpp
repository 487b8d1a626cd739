/*
 * Puts four shape detectors behind two C interfaces. The ovra functions return an array for the
 * caller and report its length through count; the GW functions fill an array behind a host handle.
 * Both kinds go through one template each, DetectForC or DetectForHost, which turns the caller's
 * options into a ShapeSearch, runs the detector inside a guarded call and hands over the shapes. A
 * detector reports failure by a Status, which ThrowIfError raises inside that guarded call, so
 * that nothing is handed over after an error.
 */
#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "geometricmatching/curves/curve_options.h"
#include "geometricmatching/detection/shape_detection.h"
#include "gw/shape_detection.h"
#include "platform/services/regions/roi.h"

namespace {

// Callers of the C interface read these records directly, so their layout is fixed. A circle takes
// 8 bytes for its centre and 8 each for radius and score, 24 in all; a rectangle takes 32 for its
// corners and 32 for four doubles.
static_assert(sizeof(DetectedCircle) == 24 && sizeof(DetectedEllipse) == 40);
static_assert(sizeof(DetectedLine) == 40 && sizeof(DetectedRectangle) == 64);

// The shape that a detector has here lets the templates below deduce Limits and Shape from the
// function passed in. Limits is deduced from the limits pointer too, and the two must agree or the
// call does not compile.
template <class Limits, class Shape>
using Detector = Status (*)(const ShapeSearch&, const Limits&, std::vector<Shape>&);

// Null options give default options without ranges. Otherwise the scale range goes in first and
// the angle ranges follow it.
ShapeDetectionOptions ConvertShapeSearchOptions(const ShapeSearchOptions_struct* given) {
  if (!given) return {};
  // Each flag is one bit of the mode. The scale range is passed on even when the scale bit is
  // clear; the tests expect it to have no effect then.
  ShapeDetectionOptions options{bool(given->mode & OVRA_GEOMETRIC_ROTATION),
                                bool(given->mode & OVRA_GEOMETRIC_SCALE),
                                bool(given->mode & OVRA_GEOMETRIC_OCCLUSION),
                                {{OVRA_RANGE_SCALE, given->minimumScale, given->maximumScale}}};
  for (const auto [low, high] : CallerElements(given->angleRanges, given->angleRangeCount))
    options.ranges.push_back({OVRA_RANGE_ANGLE, low, high});
  return options;
}

// Shared body of the ovra functions. Null comes back both on failure and when no shape was found,
// so a caller must ask for the error to tell them apart. The default of name is evaluated where
// DetectForC is called, and so yields the name of the exported function.
template <class Limits, class Shape>
Shape* DetectForC(uint32_t id, Detector<Limits, Shape> detect, const GRImage_struct* image,
                  const Limits* limits, const CurveOptions* curveOptions,
                  const ShapeSearchOptions_struct* options, const ROI_struct* roi, int32_t* count,
                  const char* name = __builtin_FUNCTION()) {
  // Stands in only when options is null; a given options struct supplies its own minimum, even if
  // that is 0.
  constexpr double kDefaultMinimumScore = 800;
  // Done before the arguments are checked, so that a call refused for a null pointer still leaves
  // 0 in count.
  SetIfGiven(count, 0);
  const auto engine = [&] {
    std::vector<Shape> shapes;
    // Null curve options fall back to the defaults, but limits has no default and is dereferenced
    // here, which is why it is among the pointers checked below.
    ThrowIfError(detect({image, ConvertShapeSearchOptions(options),
                         curveOptions ? *curveOptions : kDefaultCurveOptions,
                         options ? options->minimumScore : kDefaultMinimumScore, roi},
                        *limits, shapes));
    // The copy comes before count is set: should it throw, count stays 0 and does not promise
    // elements that were never returned.
    auto result = shapes.empty() ? CallerResult<Shape>() : CopyToCaller<Shape>(shapes);
    SetIfGiven(count, shapes.size());
    return result;
  };
  return CCallReturning(id, {NotNull(image, limits), Read(image)}, engine, name);
}

// Serves the shapes whose records the host reads unchanged. Rectangles take the overload below,
// which wins as a non-template; it must stay declared ahead of DetectForHost, or this template
// would be picked for them.
template <class Shape>
void FillHostShapes(const std::vector<Shape>& shapes, GWHandle handle) {
  CZRGWArray<Shape>(handle)->Assign(shapes);
}

// GW_DetectedRectangle as the engines see it.
struct RectangleRecord {
  // Holds five points, the first corner being repeated at the end.
  TypedArray1D<PointFloat> corners;
  double angle, width, height, score;

  auto Arrays() { return std::tie(corners); }
};
// The host's array is written through RectangleRecord, so an element must take the same room in
// both.
static_assert(sizeof(RectangleRecord) == sizeof(GW_DetectedRectangle));

// Rectangles need a copy of their own because the host keeps the corners in a nested array, while
// DetectedRectangle holds them inline.
void FillHostShapes(const std::vector<DetectedRectangle>& rectangles, GWHandle handle) {
  const CZRGWArray<RectangleRecord> records(handle);
  records->Resize(rectangles.size());
  // The pointer is taken after Resize, which may move the elements, and advances in step with the
  // rectangles found.
  for (RectangleRecord* record = records->data(); const DetectedRectangle& found : rectangles) {
    const PointFloat* c = found.corners;
    // Corners a, b, c, d are stored as a, b, c, d, a, which closes the outline.
    record->corners.Assign(std::array{c[0], c[1], c[2], c[3], c[0]});
    record->angle = found.angle, record->width = found.width, record->height = found.height;
    // The increment moves on to the next record, so this has to be the last member written.
    record++->score = found.score;
  }
}

// Shared body of the GW functions. Unlike DetectForC it takes the minimum score as an argument of
// its own and insists on curve options.
template <class Limits, class Shape>
void DetectForHost(Detector<Limits, Shape> detect, GW_GRImage_struct* image, const Limits* limits,
                   const GW_ShapeDetectionOptions* options, double minimumScore, const GW_ROI* roi,
                   const CurveOptions* curveOptions, uint64_t* count, GWHandle found,
                   GW_Error_struct* error, const char* name = __builtin_FUNCTION()) {
  const auto engine = [&](GRImage_struct* source) {
    // The search carries only a pointer to the region, so region has to live until detect returns.
    // A region without contours restricts nothing.
    const AutoROI region = AutoROI::OrEmpty(roi);
    // These entries already carry their kind, so angle and scale ranges are copied as they come.
    const auto ranges = HostElements<const MatchRangeEntry>(options->ranges);
    const ShapeDetectionOptions converted{bool(options->rotationEnabled),
                                          bool(options->scaleEnabled),
                                          bool(options->occlusionEnabled),
                                          {ranges.begin(), ranges.end()}};
    std::vector<Shape> shapes;
    ThrowIfError(detect({source, converted, *curveOptions, minimumScore, region}, *limits, shapes));
    // The count follows the shapes, so a call that fails while filling the array leaves the
    // caller's count untouched.
    FillHostShapes(shapes, found);
    SetIfGiven(count, shapes.size());
  };
  // The four GW functions share this id; the name passed along tells which of them was called.
  GWCall(40344, error, {Read(image), NotNull(limits, options, curveOptions)}, engine, name);
}

}  // namespace

extern "C" DetectedCircleShape_struct* ovraDetectCircles(const GRImage_struct* image,
                                                         const CircleSizeRange_struct* limits,
                                                         const CurveOptions* curveOptions,
                                                         const ShapeSearchOptions_struct* options,
                                                         const ROI_struct* roi, int32_t* count) {
  return DetectForC(40345, DetectCirclesImpl, image, limits, curveOptions, options, roi, count);
}

// The order of arguments differs from the ovra function: options, score and region come before the
// curve options.
extern "C" void GW_DetectCircleShapes(GW_GRImage_struct* image,
                                      const CircleSizeRange_struct* limits,
                                      const GW_ShapeDetectionOptions* options, double minimumScore,
                                      const GW_ROI* roi, const CurveOptions* curveOptions,
                                      uint64_t* count, GWHandle circles, GW_Error_struct* error) {
  DetectForHost(DetectCirclesImpl, image, limits, options, minimumScore, roi, curveOptions, count,
                circles, error);
}

extern "C" DetectedEllipse_struct* ovraDetectEllipses(const GRImage_struct* image,
                                                      const EllipseSizeRange_struct* limits,
                                                      const CurveOptions* curveOptions,
                                                      const ShapeSearchOptions_struct* options,
                                                      const ROI_struct* roi, int32_t* count) {
  return DetectForC(40346, DetectEllipsesImpl, image, limits, curveOptions, options, roi, count);
}

extern "C" void GW_DetectEllipseShapes(GW_GRImage_struct* image,
                                       const EllipseSizeRange_struct* limits,
                                       const GW_ShapeDetectionOptions* options, double minimumScore,
                                       const GW_ROI* roi, const CurveOptions* curveOptions,
                                       uint64_t* count, GWHandle ellipses, GW_Error_struct* error) {
  DetectForHost(DetectEllipsesImpl, image, limits, options, minimumScore, roi, curveOptions, count,
                ellipses, error);
}

extern "C" DetectedRectangle_struct* ovraDetectRectangles(const GRImage_struct* image,
                                                          const RectangleSizeRange_struct* limits,
                                                          const CurveOptions* curveOptions,
                                                          const ShapeSearchOptions_struct* options,
                                                          const ROI_struct* roi, int32_t* count) {
  return DetectForC(40347, DetectRectanglesImpl, image, limits, curveOptions, options, roi, count);
}

// Each element of the result holds a handle to its own array of corners, which the receiver
// disposes of separately.
extern "C" void GW_DetectRectangleShapes(GW_GRImage_struct* image,
                                         const RectangleSizeRange_struct* limits,
                                         const GW_ShapeDetectionOptions* options,
                                         double minimumScore, const GW_ROI* roi,
                                         const CurveOptions* curveOptions, uint64_t* count,
                                         GWHandle rectangles, GW_Error_struct* error) {
  DetectForHost(DetectRectanglesImpl, image, limits, options, minimumScore, roi, curveOptions,
                count, rectangles, error);
}

extern "C" DetectedLine_struct* ovraDetectLines(const GRImage_struct* image,
                                                const LineLengthRange_struct* limits,
                                                const CurveOptions* curveOptions,
                                                const ShapeSearchOptions_struct* options,
                                                const ROI_struct* roi, int32_t* count) {
  return DetectForC(40348, DetectLinesCore, image, limits, curveOptions, options, roi, count);
}

extern "C" void GW_DetectLineShapes(GW_GRImage_struct* image, const LineLengthRange_struct* limits,
                                    const GW_ShapeDetectionOptions* options, double minimumScore,
                                    const GW_ROI* roi, const CurveOptions* curveOptions,
                                    uint64_t* count, GWHandle lines, GW_Error_struct* error) {
  DetectForHost(DetectLinesCore, image, limits, options, minimumScore, roi, curveOptions, count,
                lines, error);
}
