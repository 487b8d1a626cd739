// A straight edge fitted to one edge from each line of a rake.
#include "gauging/straightedge/methods.h"
#include "geometry/fits/line_fit.h"
#include "geometry/lines/lines.h"
#include "geometry/solvers/directions.h"
#include "platform/services/regions/angles.h"

namespace {

// These options are fixed, so the caller's tolerance, coverage and iterations do not reach the
// fit.
constexpr LineFitOptions kFitOptions{.minimumScore = 990, .pixelRadius = 3, .maxIterations = 200};

// Degrees in [0, 180], clockwise on the screen.
double AngleOf(const LineEquation& line) {
  // The line is ax + by + c = 0 with y pointing down, so -a/b is its slope and b = 0 means
  // vertical. For a = b = 1 the arctangent gives -45, which becomes 135.
  const double angle = line.b == 0 ? 90 : ToDegrees(std::atan(-line.a / line.b));
  return angle < 0 ? angle + 180 : angle;
}

PointFloat FootOn(const LineFloat& line, PointFloat point) {
  return ToFloat(
      ProjectPointOnSegmentDirection(ToDouble(point), ToDouble(line.start), ToDouble(line.end))
          .point);
}

}  // namespace

// Yields one line at most, whatever the line count, and an empty list as soon as a step rejects
// it.
FoundLines FitLineThroughRakeEdges(const GRImage_struct* image, const ROI_struct* roi,
                                   const StraightEdgeSearch& search,
                                   const TypedArray1D<SearchLineReport>& rake) {
  const StraightEdgeOptions& options = search.options;
  std::vector<EdgeInfo> edges = options.mode == OVRA_FIT_FIRST_EDGES
                                    ? FirstEdgesOf(rake)
                                    : OneEdgeOfEachPath(rake, StrongestEdge);
  std::erase_if(edges, [&](const EdgeInfo& e) { return !ReachesSignalToNoise(e, options.minSNR); });

  EdgeSearch scorer(image, search.edgeOptions);
  const StraightPlane plane(scorer.calibration);
  std::vector<PointFloat> points;
  // Point i belongs to edge i, so the indices in `kept` serve for `edges` as well. Weak edges have
  // to be gone by now, since a later removal would shift them.
  for (const EdgeInfo& edge : edges) points.push_back(plane.PointOf(edge));
  LineFit fit;
  TypedArray1D<int32_t> kept;
  if (!HasFoundLine(FitLineImpl(points, kFitOptions, fit, &kept, /*onlyOutliers=*/true))) return {};

  // Cut at the outermost search lines, the segment spans the whole rake even where those lines
  // gave no edge.
  const SearchLine first = plane.FromPixels(rake[0].path);
  const SearchLine last = plane.FromPixels(rake.end()[-1].path);
  LineFloat segment{IntersectLines(fit.segment, first).point,
                    IntersectLines(fit.segment, last).point};
  // A fit parallel to the search lines has no finite intersection with them.
  if (!IsFinitePoint(segment.start) || !IsFinitePoint(segment.end)) return {};
  segment = plane.ToPixels(segment);
  if (ClipSegmentToROI(segment, roi) && scorer.calibration.IsNonLinear()) {
    // The cut runs along a chord, but behind a lens the edge is bent.
    const LineFloat cut = plane.FromPixels(segment);
    // Both cut ends move to the fitted line in the plane and from there back to the bent edge in
    // pixels.
    segment = plane.ToPixels({FootOn(fit.segment, cut.start), FootOn(fit.segment, cut.end)});
  }
  // The score is measured in the image along the pixel segment, the angle in the plane from the
  // fitted line.
  const double score = scorer.MeasureLineScore(image, segment, scorer.polarity, search.direction);
  const double angle = RelativeEdgeAngle(AngleOf(fit.equation), first, search.direction);
  if (!IsInScoreWindow(score, options) || angle < options.orientation - options.angleRange ||
      angle > options.orientation + options.angleRange) {
    return {};
  }

  std::vector<EdgeInfo> used;
  for (const int32_t index : kept) used.push_back(edges[index]);
  const LineMeasures measures{.segment = segment,
                              .realAngle = angle,
                              .score = score,
                              .fitError = fit.error / double(edges.size()),
                              .averageSNR = MeanSignalToNoise(used)};
  return {{measures.Line(), used}};
}
