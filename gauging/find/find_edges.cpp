/*
 * Finds straight edges, circles and radial lines in a region of an image and draws them in its
 * overlay. The circle and line searches run a parallel rake, gather its edges, fit a shape to
 * their real-world points and turn the result back into pixels. When there is no shape, the fits
 * return 0 and leave the result alone; other failures travel as exceptions until StatusOf turns
 * them into a status. Drawing comes after the fit but inside the same StatusOf, so a failed
 * overlay also fails the search.
 */
#include "gauging/find/find_edges.h"

#include "gauging/edgesearch/segments.h"
#include "geometry/fits/circle_fit.h"
#include "geometry/fits/line_fit.h"
#include "geometry/lines/measurements.h"
#include "platform/services/regions/angles.h"
#include "platform/services/regions/roi_shapes.h"

namespace {

using Edges = std::vector<EdgeInfo>;

RakeSettings RakeOf(const FindSettings& settings, const EdgeFitOptions& options) {
  return {settings.edgeOptions, options.process, settings.direction, /*noProfile=*/true,
          options.stepSize};
}

// Keeps the order of the edges, so an index that a fit puts in `kept` also picks the right edge.
std::vector<PointFloat> RealPointsOf(const Edges& edges) {
  std::vector<PointFloat> points;
  for (const EdgeInfo& edge : edges) points.push_back(edge.realWorldPoint);
  return points;
}

// A number of pixels in real-world units, at the scale that holds between two edges.
float RealDistance(uint32_t pixels, const EdgeInfo& a, const EdgeInfo& b) {
  // Edges 100 pixels and 5 units apart give a scale of 0.05, so 3 pixels become 0.15. Two edges on
  // the same pixel would divide by 0 and get a scale of 1 instead.
  const float apart = SegmentLength(a.point, b.point);
  const float scale = apart == 0 ? 1 : SegmentLength(a.realWorldPoint, b.realWorldPoint) / apart;
  return scale * float(int32_t(pixels));
}

// Sets the averages of either kind of result.
void AverageKeptEdges(const Edges& edges, std::span<const int32_t> kept, auto& result) {
  // `kept` must not be empty, or the mean would be 0 divided by 0; both fits return before this
  // call when they find no shape.
  Edges used;
  double strengths = 0;
  for (const int32_t index : kept) strengths += used.emplace_back(edges[index]).strength;
  result.averageStrength = strengths / double(used.size());
  result.averageSNR = MeanSignalToNoise(used);
}

// The mean over points of the circle: those that the calibration holds for, or else all.
float RealWorldRadiusToPixels(const ImageCalibrationView& view, const CircularEdgeResult& circle) {
  constexpr int kPoints = 20;
  float sum = 0, validSum = 0, validCount = 0;
  for (int k = 0; k < kPoints; ++k) {
    const double angle = k * kTwoPi / kPoints;
    const PointDouble radius = circle.realRadius * PointDouble{std::cos(angle), std::sin(angle)};
    // A new converter for each point, so that allValid speaks of this point alone.
    PointConverter convert{view};
    const PointFloat pixel = convert.FromRealWorld(ToFloat(ToDouble(circle.realCenter) + radius));
    const float distance = SegmentLength(circle.center, pixel);
    sum += distance;
    if (convert.allValid) validSum += distance, ++validCount;
  }
  return validCount > 0 ? validSum / validCount : sum / kPoints;
}

// These two return the number of edges used.
uint32_t FitCircleToSpokeEdges(const Edges& edges, uint32_t pixelRadius,
                               const ImageCalibrationView& view, CircularEdgeResult& result) {
  if (edges.size() < 3) return 0;
  CircleFitOptions options = kDefaultCircleFitOptions;
  options.rejectOutliers = 1;
  // On a ring the first and the middle edge lie about opposite each other, as 0 and 4 of 8, while
  // the first and the last would be neighbours and give a poor scale.
  options.pixelRadius = RealDistance(pixelRadius, edges[0], edges[edges.size() / 2]);
  CircleFit fit{};
  TypedArray1D<int32_t> kept;
  const Status status =
      FitCircleCore(RealPointsOf(edges), options, fit, &kept, /*onlyOutliers=*/true);
  // Collinear points are an ordinary outcome, no circle, and give 0 rather than an error.
  if (status != kPointsCollinear) ThrowIfError(status);
  if (status != kSuccess || fit.keptCount == 0) return 0;

  AverageKeptEdges(edges, kept, result);
  result.fitError = fit.error / double(edges.size());
  result.center = result.realCenter = fit.centre;
  result.radius = result.realRadius = fit.radius;
  if (view.IsCalibrated()) {
    // The centre goes first, since RealWorldRadiusToPixels measures from result.center.
    result.center = PointConverter{view}.FromRealWorld(fit.centre);
    result.radius = RealWorldRadiusToPixels(view, result);
  }
  return fit.keptCount;
}

uint32_t FitLineToArcEdges(const Edges& edges, uint32_t pixelRadius,
                           const ImageCalibrationView& view, ConcentricEdgeResult& result) {
  if (edges.size() < 2) return 0;
  LineFitOptions options = kDefaultLineFitOptions;
  options.pixelRadius = RealDistance(pixelRadius, edges.front(), edges.back());
  LineFit fit;
  TypedArray1D<int32_t> kept;
  if (!HasFoundLine(FitLineImpl(RealPointsOf(edges), options, fit, &kept, /*onlyOutliers=*/true)))
    return 0;

  AverageKeptEdges(edges, kept, result);
  result.fitError = fit.error;
  auto [start, end] = fit.segment;
  const PointFloat innermost = edges[kept[0]].realWorldPoint;
  // The start becomes the end nearer to the first kept edge: with that edge at x = 10, a segment
  // from 50 to 10 is turned round, as 0 <= 40.
  if (SegmentLength(end, innermost) <= SegmentLength(start, innermost)) std::swap(start, end);
  result.realStart = start, result.realEnd = end;
  result.start = PointConverter{view}.FromRealWorld(start);
  result.end = PointConverter{view}.FromRealWorld(end);

  // The second point lies level with the start and to its right, so the angle is measured from the
  // x axis in pixels; 1000 sets a direction and its size does not matter.
  const PointFloat endAndRight[] = {result.end, {result.start.x + 1000, result.start.y}};
  TypedArray1D<float> degrees;
  ThrowIfError(GetAnglesImpl(endAndRight, &result.start, kAnglesAboutVertex, &degrees, nullptr));
  result.angle = degrees[0];
  return fit.keptCount;
}

// In (0, 360].
double AngleFromSearchStart(double angle, const SearchArc& arc, uint32_t direction) {
  // For an arc from 30 to 120 degrees and an edge at 50, the turn is 50 - 30 = 20, or 120 - 50 =
  // 70 clockwise, where the search begins at the end angle.
  const double turned =
      WithinOneTurn(direction == OVRA_CLOCKWISE ? arc.endAngle - angle : angle - arc.startAngle);
  return turned == 0 ? 360 : turned;
}

}  // namespace

Status FindEdgeImpl(GRImage_struct* image, const ROI_struct* roi, const FindSettings& settings,
                    const StraightEdgeOptions& options, TypedArray1D<StraightEdge>& straightEdges,
                    UsedEdges& usedEdges) {
  const Status status = StatusOf([&] {
    TypedArray1D<SearchLineReport> lines;
    ThrowIfError(StraightEdgeImpl(image, roi, {settings.edgeOptions, options, settings.direction},
                                  straightEdges, usedEdges, lines));
    settings.show.OverlaySearchLines(image, lines);
    settings.show.OverlaySearchArea(image, roi);
    for (const SearchLineReport& line : lines)
      settings.show.OverlayEdgeMarks(image, line.found.edges, /*rectangles=*/true, options.mode);
    settings.show.OverlayStraightEdgeResults(image, straightEdges);
  });
  // Reset runs in its own StatusOf, so a failure in it cannot replace the status of the search.
  if (status != kSuccess) (void)StatusOf([&] { straightEdges.Reset(); });
  return status;
}

Status FindCircularEdgeImpl(GRImage_struct* image, const ROI_struct* roi,
                            const FindSettings& settings, const EdgeFitOptions& options,
                            uint32_t& pointCount, CircularEdgeResult& result) {
  return StatusOf([&] {
    pointCount = 0;
    TypedArray1D<SearchLineReport> spokes;
    ThrowIfError(ParallelSpoke(image, roi, RakeOf(settings, options), spokes));
    const Edges edges = FirstEdgesOf(spokes);
    pointCount =
        FitCircleToSpokeEdges(edges, options.maxPixelRadius, ImageCalibrationView(image), result);
    settings.show.OverlaySearchLines(image, spokes);
    settings.show.OverlaySearchArea(image, roi);
    if (edges.size() >= 3) settings.show.OverlayEdgePoints(image, edges);
    settings.show.OverlayCircleResult(image, result.center, result.radius);
  });
}

Status FindConcentricEdgeImpl(GRImage_struct* image, const ROI_struct* roi,
                              const FindSettings& settings, const EdgeFitOptions& options,
                              uint32_t& pointCount, ConcentricEdgeResult& result) {
  return StatusOf([&] {
    pointCount = 0;
    TypedArray1D<SearchArcReport> arcs;
    ThrowIfError(ParallelConcentricRake(image, roi, RakeOf(settings, options), arcs));
    const Edges edges = FirstEdgesOf(arcs);
    pointCount =
        FitLineToArcEdges(edges, options.maxPixelRadius, ImageCalibrationView(image), result);
    // arcs[0] exists here, as a count above 0 needs edges and these come from the arcs.
    if (pointCount > 0) {
      result.angleFromSearchStart =
          AngleFromSearchStart(result.angle, arcs[0].path, settings.direction);
    }
    settings.show.OverlaySearchArcs(image, arcs, settings.direction);
    settings.show.OverlaySearchArea(image, roi);
    if (edges.size() >= 2) settings.show.OverlayEdgePoints(image, edges);
    settings.show.OverlayLineResult(image, result);
  });
}
