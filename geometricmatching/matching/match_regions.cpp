// Where a hypothesis expects a further feature.
#include "geometricmatching/features/match_options.h"
#include "geometricmatching/matching/relationship.h"

namespace GeometricMatching {
namespace {

void Include(SearchBox& box, PointDouble p) {
  box = {{std::min(box.lowerCorner.x, p.x), std::min(box.lowerCorner.y, p.y)},
         {std::max(box.upperCorner.x, p.x), std::max(box.upperCorner.y, p.y)}};
}

SearchBox SquareBox(PointDouble centre, double reach) {
  return {centre - PointDouble{reach, reach}, centre + PointDouble{reach, reach}};
}

// Bounds a piece of a ring by its four corners. These miss the bulge of the outer arc where it
// crosses an axis, which is added last.
SearchBox SectorBox(PointDouble centre, double inner, double outer, double middle, double spread) {
  const auto at = [&](double radius, double angle) {
    return centre + PolarPoint{radius, angle}.Vector();
  };
  SearchBox box = SquareBox(at(inner, middle - spread), 0);
  Include(box, at(inner, middle + spread));
  Include(box, at(outer, middle - spread));
  Include(box, at(outer, middle + spread));
  // With middle 80 and spread 20 degrees, end is 100 and pastAxis 10; that is within the 40
  // degrees covered, so the outer point at 90 joins the box. One crossing is looked for, which is
  // enough while the sector is narrower than a quarter turn; AngleTolerance keeps it to 44
  // degrees.
  const double end = PositiveRadians(middle + spread), pastAxis = std::fmod(end, kQuarterTurn);
  if (pastAxis <= 2 * spread) Include(box, at(outer, end - pastAxis));
  return box;
}

SearchBox ComputeBox(const MatchHypothesis& h, std::optional<double> angle, PolarPoint offset,
                     const MatchOptions& options) {
  std::pair<double, double> scales = options.scaleRange;
  // Wide enough for what IsDistanceConsistent admits of a small part.
  if (h.HasScale()) scales = {h.scale, h.matchedCount ? h.scale : std::max(1.0, h.scale)};
  // For a root of scale 1 and a radius of 100, tolerance is 20 and slack 0.6, so the feature is
  // sought from 80 * 0.6 = 48 to 120 / 0.6 = 200 pixels away. After two more features slack is
  // 0.9, and the range narrows to 72 to 133.
  const double slack = 1 - h.ScaleTolerance(), tolerance = h.DistanceTolerance(offset.radius);
  const double outer = (offset.radius + tolerance) * scales.second / slack;
  if (!MatchHypothesis::IsFar(offset.radius) || !angle) return SquareBox(h.position, outer);
  return SectorBox(h.position, (offset.radius - tolerance) * scales.first * slack, outer,
                   *angle + offset.angle, h.AngleTolerance());
}

}  // namespace

void Relationship::CollectCandidates(const MatchHypothesis& h, const TargetFeatures& target,
                                     const MatchOptions& options, FeatureList& found) const {
  // One feature's angle is too rough to find the centre of an arc by.
  const bool rough = related->kind == FeatureKind::kArc && h.matchedCount == 0 && h.HasScale();
  MatchRegion region;
  // Left unset, the angle makes ComputeBox fall back to a square around the position.
  if (h.HasAngle() && !rough) region.angle = h.angle;
  region.box = region.centreBox = ComputeBox(h, region.angle, {span, bearing}, options);
  // For a rectangle the box becomes the hull of the boxes around its sideMiddles, while centreBox
  // stays the one around {span, bearing}.
  if (related->kind == FeatureKind::kRectangle) {
    region.box = ComputeBox(h, region.angle, sideMiddles[0], options);
    for (const PolarPoint middle : std::span(sideMiddles).subspan(1)) {
      const SearchBox box = ComputeBox(h, region.angle, middle, options);
      Include(region.box, box.lowerCorner), Include(region.box, box.upperCorner);
    }
  }
  related->CollectTargetsInRegion(target, options, region, found);
}

}  // namespace GeometricMatching
