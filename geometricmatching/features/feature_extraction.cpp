/*
 * Turns curves into features, first curve by curve and then across curves. A curve with enough
 * points is cut into segments and corners and tried as a circle; only if that fails do lines and
 * arcs follow, and a shorter one is tried just as a circle or an arc. Learning finds rectangles
 * and legs within each curve, while a target gets them from the parallel lines of all its curves.
 * Results are appended to one FeatureContainers and point into its curves, so the list of curves
 * must stay as it is from the first extraction on.
 */
#include "geometricmatching/features/feature_extraction.h"

#include "frame/objects/atomic_vector.h"
#include "frame/parallel.h"
#include "geometricmatching/features/linear/linear_extraction.h"
#include "geometricmatching/features/round_extraction.h"
#include "geometry/fits/ellipse_model.h"

namespace GeometricMatching {
namespace {

// Matters for targets, since templates already leave out curves under 30 points.
constexpr size_t kLeastArcPoints = 26;
constexpr double kShortestClosedCurve = 100;

void ExtractClosedCurveFeature(const ModelCurve& curve, FeatureContainers& features,
                               const ExtractionOptionsTable& table) {
  if (!table.closedCurves || !curve.closed) return;
  const double length = PolylineLength(curve.points);
  if (length < kShortestClosedCurve || !table.closedCurves->check(length)) return;
  ClosedCurveFeature& feature = features.closedCurves.emplace_back(curve);
  // Only a learning table asks for the symmetry; features of a target keep the default order.
  if (table.symmetry) feature.symmetryOrder = SymmetryOrder(curve, *table.symmetry);
}

// What a template makes of the parallel lines within one curve.
void ExtractRectanglesOrLegs(const ModelCurve& curve, size_t firstArc, FeatureContainers& features,
                             const ExtractionOptionsTable& table) {
  // The lists may already hold features of earlier curves, so these counts mark where this curve's
  // own begin.
  const size_t firstParallelLines = features.parallelLines.size(), firstLeg = features.legs.size();
  const size_t rectangleCount = features.rectangles.size();
  ExtractParallelLines(curve, features, table);
  ExtractRectangles(features, firstParallelLines, table);
  // A rectangle takes precedence: once the curve has given one, its parallel lines are not tried
  // as legs.
  if (features.rectangles.size() > rectangleCount) return;
  ExtractLegsAlongCurves(features, firstParallelLines, table);
  if (features.legs.size() > firstLeg)  // the removal of duplicates can also shorten the list
    RemoveArcsCoveredByLegs(features.arcs, firstArc, std::span(features.legs).subspan(firstLeg));
}

// Whether a flat or a notch, which the fit passes over, tells the turn of the outline.
bool LeavesRoundShape(const ModelCurve& curve, const Circle& circle, bool learning) {
  constexpr double kTolerance = 2;
  // Of 300 points, 9 must lie more than 2 away from the ellipse when learning, but only 5 in a
  // target.
  const double leastShare = learning ? 0.03 : 0.015;  // noise must not part a flat from its partner
  const EllipseModel shape(circle.location, PolarPoint{1, circle.angle}.Vector(), circle.semiMajor,
                           circle.semiMinor);
  const auto isOff = [&](PointDouble point) {
    return shape.SquaredDistance(point) > kTolerance * kTolerance;
  };
  return std::ranges::count_if(curve.points, isOff) >= leastShare * double(curve.points.size());
}

void ExtractFromSegments(ModelCurve& curve, FeatureContainers& features,
                         const ExtractionOptionsTable& table) {
  const size_t firstCorner = features.corners.size(), firstLine = features.lines.size();
  const size_t firstCircle = features.circles.size(), firstArc = features.arcs.size();
  // Real corners go into the list first and virtual ones after them, so the count taken here can
  // later tell them apart.
  ExtractPolylineSegments(curve, table.polylines, features.corners);
  const size_t realCornerCount = features.corners.size() - firstCorner;
  if (table.corners || (table.rectangles && table.rectangles->virtualRectangles))
    GenerateVirtualCorners(curve, table.learning, features.corners);
  // Taken only now, because appending corners can move the list and leave an earlier span
  // dangling.
  const auto corners = std::span(features.corners).subspan(firstCorner);
  // A circle accounts for the whole curve, so lines and arcs are not looked for. The closed curve
  // is kept beside it only where the outline strays enough to show how far it is turned.
  if (ExtractCircleFeature(curve, corners, features, table)) {
    if (table.closedCurves && LeavesRoundShape(curve, features.circles.back(), table.learning))
      ExtractClosedCurveFeature(curve, features, table);
    return;
  }

  ExtractClosedCurveFeature(curve, features, table);
  ExtractLines(curve, features, table);
  // Virtual corners lie off the curve, so arcs are built from the real ones alone.
  ExtractConstCurveFeatures(curve, corners.first(realCornerCount), features, table);
  if (table.learning) {
    ExtractRectanglesOrLegs(curve, firstArc, features, table);
    SuppressDuplicateLines(features.lines, firstLine);
  }
  // Comes after the legs have removed the arcs they cover, so that such an arc no longer costs the
  // curve its lines.
  RemoveLinesOnArcs(features.lines, firstLine, std::span(features.circles).subspan(firstCircle),
                    std::span(features.arcs).subspan(firstArc));
  // Tried only as a last resort, when neither the whole curve nor its arcs have given a circle.
  if (!table.learning && table.corners && features.circles.size() == firstCircle)
    ExtractNotchedCircle(curve, features, table);
}

void Append(auto& list, auto& more) { std::ranges::move(more, std::back_inserter(list)); }

// extract(curves, to) makes features of each curve alone.
void ExtractInParallel(FeatureContainers& features, const auto& extract) {
  constexpr size_t kWorkOfAPoint = 100;
  // Also keeps the division by the number of curves below from being one by zero.
  if (features.curves.empty()) return;
  size_t points = 0;
  for (const ModelCurve& curve : features.curves) points += curve.points.size();
  OVRAAtomicVector<FeatureContainers> parts;
  // Each part writes to containers of its own and to the segments of its own curves, so the
  // threads share no list while they work.
  const auto extractPart = [&](int begin, int end) {
    std::vector<FeatureContainers> own(1);
    extract(std::span(features.curves).subspan(begin, end - begin), own[0]);
    parts.Append(begin, std::move(own));
  };
  // The work of a row is an average: 10 curves with 5000 points together count as 50000 each.
  ParallelRows(int(features.curves.size()), kWorkOfAPoint * points / features.curves.size(),
               extractPart, WorkClass::kMatching);
  for (FeatureContainers& part : parts.Take()) {  // one curve of a target yields no other kinds
    Append(features.corners, part.corners);
    Append(features.lines, part.lines);
    Append(features.circles, part.circles);
    Append(features.arcs, part.arcs);
    Append(features.closedCurves, part.closedCurves);
  }
}

}  // namespace

// A single point out of reach drops the whole curve. Erasing shifts the curves behind it, so this
// must happen before any feature points to them.
void EraseWildCurves(std::vector<ModelCurve>& curves) {
  std::erase_if(curves, [](const ModelCurve& curve) {
    return !std::ranges::all_of(curve.points, IsWithinReach);
  });
}

void ExtractCurveFeatures(FeatureContainers& features, const ExtractionOptionsTable& table,
                          size_t leastPoints, size_t leastSegmentedPoints) {
  const auto extract = [&](std::span<ModelCurve> curves, FeatureContainers& to) {
    for (ModelCurve& curve : curves) {
      const size_t count = curve.points.size();
      if (count < leastPoints) continue;
      // Without segments there are no corners to pass on, hence the empty lists below.
      if (count >= leastSegmentedPoints) {
        ExtractFromSegments(curve, to, table);
      } else if (!ExtractCircleFeature(curve, {}, to, table) && count >= kLeastArcPoints) {
        ExtractConstCurveFeatures(curve, {}, to, table);
      }
    }
  };
  if (table.learning) {
    extract(features.curves, features);  // compares the lines of different curves
  } else {
    ExtractInParallel(features, extract);
  }
  if (!table.corners) return;
  // Waits until the corners of all curves are in one list, as duplicates may come from different
  // curves. Those on used segments go first, so that at strength 0 they cannot displace a corner
  // that counts.
  SuppressCornersOfUsedSegments(features.corners);
  SuppressDuplicateCorners(features.corners);
}

void BuildTemplateFeatures(FeatureContainers& features, const LearnOptions& options) {
  const ExtractionOptionsTable table = LearnExtractionOptions(options);
  // Learning takes rectangles and legs from single curves, so only parallel lines and their pairs
  // are left to find across curves.
  ExtractCurveFeatures(features, table, kLeastTemplateCurvePoints);
  ExtractParallelLinesAcrossCurves(features, table);
  ExtractPairsOfParallelLines(features, table);
}

void BuildTargetFeatures(FeatureContainers& features, const ExtractionOptionsTable& table) {
  ExtractCurveFeatures(features, table);
  ExtractParallelLinesByAngle(features, table);
  ExtractPairsOfParallelLines(features, table);
  // Starting at 0 takes in the parallel lines of the whole target. Virtual rectangles are added
  // before duplicates are removed, so that one found both ways stays only once.
  ExtractRectangles(features, /*firstParallelLines=*/0, table);
  ExtractVirtualRectangles(features, table);
  RemoveDuplicateRectangles(features.rectangles);
  ExtractLegsByDirection(features, table);
}

}  // namespace GeometricMatching
