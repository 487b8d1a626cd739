/*
 * Measures the widest gap between edges in a rotated rectangle, as a sliding clamp would.
 * ClampMaxImpl moves the region, extracts curves, selects points on them and searches their hull
 * for the best closing angle; the two points found are then refined and their distance taken. The
 * Scene carries image, region, angle and plane from stage to stage. Under a calibration that is
 * not linear, the points must be moved to the hull's plane before the hull is built. Stages throw
 * on failure, and overlays are drawn last.
 */
#include "gauging/clamp/stages.h"
#include "gauging/find/coordinate_systems.h"
#include "gauging/find/find_overlays.h"
#include "geometricmatching/curves/curve_extraction.h"
#include "geometry/lines/lines.h"
#include "geometry/scatter.h"
#include "geometry/turns.h"
#include "platform/kernels/numbers.h"
#include "platform/services/attachments/overlays.h"
#include "platform/services/regions/raster.h"

namespace Clamp {
namespace {

using Curves = std::vector<GeometricMatching::ModelCurve>;

// Reads the words of the first contour as a rotated rectangle, so the caller must have checked its
// kind.
Scene SceneOf(const GRImage_struct* image, const ROI_struct* roi, const ClampOptions& options) {
  const ROIRotatedGeometry shape = ComputeInclusiveRotatedRectangle(roi->first->words);
  MaxClampSettings settings = options.settings;
  // The search looks this far to both sides of the region's direction, so 90 already covers a half
  // turn, the most that its spans of angles can hold.
  settings.angleRange = std::min(settings.angleRange, 90.);
  return {image,    roi,
          shape,    ReducedAngle(shape.angle) * kDecimalDegreesPerRadian,
          settings, float(options.curves.edgeThreshold)};
}

// An edge that crosses a low region must still be long enough.
Curves CurvesOf(const Scene& scene, CurveOptions options) {
  // In a region 8 pixels high the limit drops to about 6, so the default minimum of 10 would not
  // reject an edge that runs right across it.
  const double height = PointLength(scene.shape.corners[2] - scene.shape.corners[0]);
  options.minimumLength = std::min(options.minimumLength, Saturate<int32_t>(0.75 * height + 0.5));
  Curves curves = GeometricMatching::ExtractEdgeCurves(scene.image, options, {.roi = scene.roi});
  ThrowUnless(!curves.empty(), kNoCurveFound);
  return curves;
}

// The unit vector that a direction on the screen becomes around `pixel`.
PointDouble ConvertedDirection(const ImageCalibrationView& view, WorldUnits units,
                               PointDouble pixel, PointDouble direction) {
  // A calibration can turn a direction differently at each pixel, so two points around this one
  // are converted and their difference is scaled to length 1. If they coincide, the result is not
  // finite.
  PointDouble ends[] = {pixel - kDirectionReach * direction, pixel + kDirectionReach * direction};
  view.Convert(ends, Towards::kRealWorld, units);
  return (ends[1] - ends[0]) / PointLength(ends[1] - ends[0]);
}

// Builds axes on which the jaw keeps its corrected direction and the closing direction stands at
// right angles to it, even where the calibration skews the two.
HullPlane CorrectedPlaneAt(const ImageCalibrationView& view, PointDouble pixel, double angle) {
  const auto corrected = [&](PointDouble direction) {
    return ConvertedDirection(view, WorldUnits::kCorrectedPixels, pixel, direction);
  };
  const PointDouble closing = DirectionAt(angle), jaw = QuarterTurnClockwise(closing);
  const PointDouble along = corrected(jaw), normal = QuarterTurnClockwise(along);
  // The sign makes the normal point the way the corrected closing direction does, also when the
  // calibration mirrors the image.
  const PointDouble across = std::copysign(1., Dot(normal, corrected(closing))) * normal;
  // Each pixel axis is split into its closing and jaw parts, which are then laid along the new
  // vectors. At angle 0 the closing direction is (1, 0), so the x axis is simply `across`.
  return {view, closing.x * across + jaw.x * along, closing.y * across + jaw.y * along};
}

// Moves the points, which lie around `middle`, to the plane of the hull. Returns the calibration,
// or none if it does not hold for all of them.
ImageCalibrationView PrepareClampPoints(Scene& scene, std::vector<PointDouble>& points,
                                        PointDouble middle) {
  const ImageCalibrationView view(scene.image);
  // The points stay in pixels here, but a linear calibration is still returned, since Calibrate
  // needs it for the real distances.
  if (!view.IsCalibrated() || view.IsLinear()) return view;
  std::vector<PointDouble> corrected = points;
  // The conversion works on a copy, so on failure `points` still holds pixels and the measurement
  // goes on uncalibrated.
  if (!view.Convert(corrected, Towards::kRealWorld, WorldUnits::kCorrectedPixels)) return {};
  const HullPlane plane = CorrectedPlaneAt(view, middle, scene.angle);
  // One axis is enough to test: a NaN in either direction vector spreads to both, even when
  // multiplied by 0.
  if (!IsFinitePoint(ToFloat(plane.xAxis))) return {};
  for (size_t i = 0; i < points.size(); ++i) points[i] = plane.FromCorrected(corrected[i]);
  scene.plane = plane;
  return view;
}

// Parallel straight edges are measured from their middles to the line between them.
double JawDistance(const Jaw& first, const Jaw& second, double angle) {
  // Only the first jaw is asked for an edge, so both must have one or neither. Without edges, only
  // the gap along the closing direction counts: (0, 0) and (30, 4) at angle 0 are 30 apart.
  if (!first.edgeEnd) return std::abs(Dot(second.point - first.point, DirectionAt(angle)));
  const auto lineOf = [](const Jaw& jaw) {
    return LineFloat{ToFloat(jaw.point), ToFloat(*jaw.edgeEnd)};
  };
  // Upright edges at x = 10 and x = 50 have their bisector at x = 30, and the distance is 20 + 20
  // = 40.
  LineFloat bisector;
  ThrowIfError(GetBisectingLineImpl(bisector, lineOf(first), lineOf(second)));
  const auto toBisector = [&](const Jaw& jaw) {
    double distance;
    ThrowIfError(GetPerpendicularLineImpl(nullptr, &distance, bisector,
                                          ToFloat((jaw.point + *jaw.edgeEnd) / 2)));
    return distance;
  };
  return toBisector(first) + toBisector(second);
}

void Calibrate(ClampMaxReport& report, const ImageCalibrationView& view, PointDouble middle,
               const Jaw& first, const Jaw& second) {
  const auto real = [&](PointDouble pixel) {
    TransformPointByCalibration(pixel, view, Towards::kRealWorld, WorldUnits::kReal);
    return pixel;
  };
  const PointDouble from = real(first.point), to = real(second.point);
  PointDouble jaw, gap = to - from;
  if (first.edgeEnd) {
    // The jaws lie as their edges do, which both run down the region. The hull's angle may be
    // degrees off.
    const PointDouble firstEdge = real(*first.edgeEnd) - from,
                      secondEdge = real(*second.edgeEnd) - to;
    // Each edge is scaled to length 1 first, so that a long one does not outweigh a short one.
    // They must run the same way, or they would cancel out.
    jaw = firstEdge / PointLength(firstEdge) + secondEdge / PointLength(secondEdge);
    gap = gap + (secondEdge - firstEdge) / 2;  // from middle to middle
  } else {
    jaw = ConvertedDirection(view, WorldUnits::kReal, middle,
                             QuarterTurnClockwise(DirectionAt(report.measurement.angle)));
  }
  // This is the part of the gap at right angles to the jaws, whatever the length of `jaw`: for (0,
  // 2) and a gap of (30, 4) it is 60 / 2 = 30.
  report.measurement.realWorldDistance = std::abs(Cross(jaw, gap)) / PointLength(jaw);
  report.segment.realWorldFirst = from;
  report.segment.realWorldSecond = to;
  report.calibrated = true;
}

// An arrow that pushes the jaw inwards, and the jaw across its tip.
void DrawJaw(GRImage_struct* image, PointDouble point, PointDouble inwards, RGB_struct colour,
             std::string_view group) {
  // The half pixel moves the tip from the pixel's corner to its centre.
  const PointDouble tip = point + PointDouble{0.5, 0.5}, half = 15 * QuarterTurnClockwise(inwards);
  OverlayArrowLine(image, {ToFloat(tip - 20 * inwards), ToFloat(tip)}, colour, {}, group);
  OverlayArrowLine(image, {ToFloat(tip + half), ToFloat(tip - half)}, colour, {.headAtEnd = false},
                   group);
}

void DrawClampOverlays(GRImage_struct* image, ROI_struct* roi, const Curves& curves,
                       const ClampMaxReport& report, const ClampOptions& options) {
  const ClampOverlaySettings& overlay = options.overlay;
  const std::string_view group = options.overlayGroup;
  if (overlay.showCurves) {
    for (const auto& curve : curves)
      ThrowIfError(
          OverlaySubPixelLines(image, curve.points, overlay.curvesColor, /*width=*/1, group));
  }
  if (overlay.showSearchArea) {
    // This recolours the moved copy of the region, not the caller's.
    roi->first->colour = overlay.searchAreaColor;
    ThrowIfError(OverlayROI(image, roi, group));
  }
  if (overlay.showResult) {
    const PointDouble direction = DirectionAt(report.measurement.angle);
    DrawJaw(image, report.segment.first, direction, overlay.resultColor, group);
    // The second jaw is pushed against the closing direction, so that the two arrows oppose each
    // other.
    DrawJaw(image, report.segment.second, -1 * direction, overlay.resultColor, group);
  }
  if (overlay.showClampPoints) {
    for (const PointDouble point : {report.segment.first, report.segment.second}) {
      const auto [x, y] = NearestPixel(point);
      ThrowIfError(OverlayRect(image, {x - 1, y - 1, x + 1, y + 1}, OverlayFill::kOutline,
                               overlay.clampPointsColor, group));
    }
  }
}

}  // namespace
}  // namespace Clamp

ClampMaxReport ClampMaxImpl(GRImage_struct* image, const ROI_struct* roi,
                            const ClampOptions& options) {
  using namespace Clamp;
  const ROIContour_struct* contour = GetROIContour(roi, 0);
  ThrowUnless(contour && contour->kind == OVRA_CONTOUR_ROTATED_RECT, kBadRegion);
  const AutoROI moved;
  ThrowIfError(TransformROIImpl(roi, options.reference, options.measurement, moved));
  Scene scene = SceneOf(image, moved, options);

  const Curves curves = CurvesOf(scene, options.curves);
  std::vector<PointDouble> points = SelectClampPoints(scene, curves);
  // Taken while the points are still in pixels, because the calibration is evaluated around this
  // pixel.
  const PointDouble middle = CentroidOf(points);
  const ImageCalibrationView calibration = PrepareClampPoints(scene, points, middle);
  const ClampCandidate best = SearchClampAngles(scene, BuildHullVertices(scene, std::move(points)));
  const auto [first, second] = RefineClampPoints(scene, best, options.refinement);

  const double distance = JawDistance(first, second, best.angle);
  // The real values start as copies of the pixel values and stay so when no calibration holds.
  ClampMaxReport report{{distance, distance, best.angle, best.relativeAngle},
                        {first.point, second.point, first.point, second.point},
                        /*calibrated=*/false};
  if (calibration.IsCalibrated()) Calibrate(report, calibration, middle, first, second);
  DrawClampOverlays(image, moved, curves, report, options);
  return report;
}
