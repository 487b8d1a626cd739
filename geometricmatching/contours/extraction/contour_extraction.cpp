/*
 * Traces one contour inside a region and attaches it to the searched image, or to a second image
 * that receives the region's box. TraceContour turns seeds along the search path into edge curves,
 * lets the collector prune, connect and choose, and brings the chosen curve into a fixed
 * direction. ExtractContourImpl runs it first, so a failed search throws before either image is
 * changed. With a destination, pixels, points and the copied region all shift by the box's corner
 * and so keep matching.
 */
#include "geometricmatching/contours/extraction/contour_extraction.h"

#include "calibration/view/subimage.h"
#include "calibration/view/view.h"
#include "frame/objects/image_holder.h"
#include "geometricmatching/curves/curve_extraction.h"
#include "geometry/solvers/directions.h"
#include "geometry/turns.h"
#include "platform/services/regions/angles.h"
#include "platform/services/regions/rectangles.h"
#include "platform/services/regions/roi_shapes.h"

namespace GeometricMatching {
namespace {

// Judged by its first tenth, as seen from its centroid.
bool RunsClockwise(std::span<const PointDouble> points) {
  // The difference is taken towards growing angles, so more than half a turn means that the angle
  // really fell. From 10 to 334 degrees it is 324, hence clockwise by 36; from 350 to 26 it
  // becomes 386 - 350 = 36, hence not.
  const PointDouble centre = MeanAtEnd(points, CurveEnd::kFirst, points.size());
  const double first = AngleOfVector(points[0] - centre);
  const double later = AngleOfVector(points[points.size() / 10] - centre);
  return (first > later ? later + kTwoPi : later) - first > std::numbers::pi;
}

// Up or to the left, as the region lies.
bool RunsBackwards(std::span<const PointDouble> points, const SearchPath& path) {
  constexpr double k30Degrees = 0.5235987755982989, k60Degrees = 1.0471975511965976;
  constexpr double k210Degrees = 3.665191429188092, k240Degrees = 4.1887902047863905;
  // Angles count from the path's own reference, so a turned region is judged as if it were
  // upright. Both ranges span 180 degrees with one open bound, so a reversed curve falls outside:
  // a sideways chord at 90 degrees turns to 270 and stays.
  const double chord =
      ReducedAngle(AngleOfVector(points.back() - points.front()) - path.ReferenceAngle());
  return path.IsSideways() ? chord >= k30Degrees && chord < k210Degrees
                           : chord >= k60Degrees && chord < k240Degrees;
}

Contour ContourOf(ModelCurve curve, const SearchPath& path, const ImageCalibrationView& view) {
  // Reversed before the copy below, so that pixel and real-world points agree index by index.
  if (curve.closed ? RunsClockwise(curve.points) : RunsBackwards(curve.points, path))
    std::ranges::reverse(curve.points);
  Contour contour;
  contour.closed = curve.closed;
  contour.pixel.points = std::move(curve.points);
  if (view.IsCalibrated()) {
    contour.realWorld.points = contour.pixel.points;
    view.PixelToRealWorld(contour.realWorld.points);
  }
  return contour;
}

// What lies outside the source is 0.
void CopyBox(const GRImage_struct* source, const RectBounds& box, GRImage_struct* destination) {
  ThrowUnless(destination->type == source->type, kTypesDiffer);
  const Rect_struct rect = RectOf(box);
  // An intermediate image of the box's size: if the box cannot be copied, this throws while the
  // destination still has its pixels.
  const AutoImage part(source->type, rect.width, rect.height);
  ThrowIfError(CopyImageRect(source, box, part, {0, 0}));
  if (ImageCalibrationView(source).IsCalibrated())
    ThrowIfError(CopyCalibrationForSubimage(source, destination, {box.left, box.top}));
  ThrowIfError(CopyImagePixels(part, destination));
}

void MoveToDestination(const GRImage_struct* source, GRImage_struct* destination,
                       const RectBounds& box, Contour& contour) {
  contour.offset = PixelCentre({box.left, box.top});
  // The corner goes through the source's calibration, as the real-world points did.
  PointDouble realWorldOffset = contour.offset;
  ImageCalibrationView(source).PixelToRealWorld({&realWorldOffset, 1});
  for (PointDouble& point : contour.pixel.points) point = point - contour.offset;
  for (PointDouble& point : contour.realWorld.points) point = point - realWorldOffset;

  KeepOriginal(destination);  // the results need memory, and the contour took longer than a copy
  CopyBox(source, box, destination);
}

}  // namespace

CurveOptions CurveOptionsOf(const CurveParameters& parameters) {
  // Bound by position: the names must follow the order of the fields in CurveParameters.
  const auto [mode, threshold, filterSize, minimumLength, step, endGap, subpixel] = parameters;
  return {mode, threshold, filterSize, minimumLength, step, step, endGap, false, subpixel};
}

Contour TraceContour(const GRImage_struct* image, const ROI_struct* roi,
                     const ContourSearch& search, const DetailGatherer& gatherer) {
  CheckSearchRegion(roi);
  ContourCollector collector(image, roi, search);
  const int step = search.parameters.searchStep;
  ThrowUnless(step > 0, kCurveBadRowStep);
  const auto walk = [&](FunctionRef<void(PointDouble)> trace) {
    collector.path().ForEachSeed(step, *image, [&](PointDouble seed, uint64_t) { trace(seed); });
  };
  const SeedWalker seeds(walk);
  collector.curves =
      ExtractEdgeCurves(image, CurveOptionsOf(search.parameters), {.roi = roi, .seeds = &seeds});

  if (gatherer.removeOverlaps) collector.RemoveOverlaps();
  if (gatherer.selectionPoints) collector.KeepCurvesNearPoints(*gatherer.selectionPoints);
  if (gatherer.details && !gatherer.afterConnecting)
    collector.GatherCurveDetails(*gatherer.details);
  const uint32_t selected = collector.ConnectAndSelect();
  // Must come before the move below, which takes the selected curve out of the list.
  if (gatherer.details && gatherer.afterConnecting) collector.GatherCurveDetails(*gatherer.details);

  Contour contour = ContourOf(std::move(collector.curves[selected]), collector.path(),
                              ImageCalibrationView(image));
  contour.curveParameters = search.parameters;
  return contour;
}

void MoveToCorner(ROI_struct* roi) {
  const RectBounds box = roi->bounds;
  ThrowIfError(MoveROIContour(roi->first, -box.left, -box.top));
  UpdateROIBoundingRect(roi);
}

ExtractedContour ExtractContourImpl(GRImage_struct* source, GRImage_struct* destination,
                                    const ROI_struct* roi, const ContourSearch& search,
                                    const DetailGatherer& gatherer) {
  Contour contour = TraceContour(source, roi, search, gatherer);
  // Copied before the points are shifted, so callers still get positions in the source.
  std::vector<PointDouble> sourcePoints = contour.pixel.points;
  contour.region = std::make_shared<ContourRegion>();
  ThrowIfError(CopyROI(roi, contour.region->roi));
  if (destination) {
    MoveToDestination(source, destination, roi->bounds, contour);
    MoveToCorner(contour.region->roi);
  }
  return {AttachContourToImage(destination ? destination : source, std::move(contour)),
          std::move(sourcePoints)};
}

}  // namespace GeometricMatching
