#include "geometricmatching/matching/small_part.h"

#include "geometricmatching/matching/turn_search.h"
#include "geometricmatching/scoring/match_lists.h"

namespace GeometricMatching {

double SmallPart::FitOf(const GeometricMatch& match, const EdgePointIndex& edges) const {
  constexpr double kReach = 2;  // pixels
  constexpr PointDouble kMargin{kReach, kReach};
  const Placement place(match);
  double squares = 0;
  for (const PolarPoint point : points) {
    const PointDouble at = place(middle + point.Vector());
    double least = kReach * kReach;
    edges.ForEachIn(at - kMargin, at + kMargin, [&](const DirectedPoint& edge) {
      least = std::min(least, SquaredLength(edge.at - at));
    });
    squares += least;
  }
  return 1 - squares / (kReach * kReach * double(points.size()));
}

std::optional<SmallPart> SmallPartOf(const ImageTemplateModelData& data) {
  constexpr double kLongestOutline = 300;  // pixels
  constexpr size_t kPointStep = 4;         // as in the signature
  constexpr double kMargin = 2, kMostOutside = 0.1;
  const std::vector<ModelCurve>& curves = data.features.curves;
  const auto longest =
      std::ranges::max_element(curves, {}, [](const ModelCurve& c) { return c.points.size(); });
  if (longest == curves.end() || !longest->closed || data.curveSignature.empty() ||
      longest->points.size() < kLeastTemplateCurvePoints ||
      PolylineLength(longest->points) > kLongestOutline)
    return std::nullopt;

  const ClosedCurveFeature outline(*longest);
  SmallPart part{{outline.location - data.templateSize / 2, {}}, outline.size};
  for (const PolarPoint point : data.curveSignature)
    part.points.push_back(PolarPoint::Of(point.Vector() - part.middle));
  // Small holes are not in there. Open pieces mostly run beside the outline, as its echo.
  for (const ModelCurve& curve : curves) {
    if (!curve.closed || curve.points.size() >= kLeastTemplateCurvePoints) continue;
    for (size_t i = 0; i < curve.points.size(); i += kPointStep)
      part.points.push_back(PolarPoint::Of(curve.points[i] - outline.location));
  }
  // A piece of texture also has some longest curve.
  double farthest = 0;
  for (const PointDouble point : longest->points)
    farthest = std::max(farthest, PointLength(point - outline.location));
  const auto isOutside = [&](PolarPoint point) { return point.radius > farthest + kMargin; };
  if (std::ranges::count_if(part.points, isOutside) > kMostOutside * double(part.points.size()))
    return std::nullopt;
  return part;
}

Matches PlaceOnOutlines(const SmallPart& part, std::span<const PointDouble> found,
                        const TargetModelData& target, const MatchOptions& options) {
  constexpr double kSizeTolerance = 0.13, kLeastRoughFit = 0.6;
  constexpr size_t kWorkOfAPlace = 20'000;
  struct Place {
    PointDouble middle;
    GeometricMatch match;
    bool fits = false;
  };
  const auto [least, most] = options.scaleRange;
  // A quick test that spares most outlines the measuring.
  const auto mayFit = [least, most, size = part.size](const ModelCurve& curve) {
    const double girth = double(curve.points.size()) / (kTwoPi * size);
    return curve.closed && girth > 0.5 * least && girth < 2 * most;
  };
  std::vector<Place> places;
  for (const ModelCurve& curve : target.features.curves) {
    if (!mayFit(curve)) continue;
    const ClosedCurveFeature outline(curve);
    const double scale = outline.size / part.size;
    const auto isHere = [&](PointDouble middle) {
      return PointLength(middle - outline.location) < part.size / 2;
    };
    if (!ScaleAdmitted(options, scale, kSizeTolerance) || std::ranges::any_of(found, isHere))
      continue;
    Place& place = places.emplace_back(outline.location);
    place.match.scale = std::clamp(float(scale), least, most);
  }
  if (places.empty()) return {};

  const EdgePointIndex& edges = target.EdgePoints();
  ForEachInParallel(places, kWorkOfAPlace, [&](Place& place) {
    place.fits = TurnAbout(place.middle, part, edges, options, place.match) &&
                 part.FitOf(place.match, edges) >= kLeastRoughFit;
  });
  Matches matches;
  for (const Place& place : places)
    if (place.fits) matches.push_back(place.match);
  return matches;
}

}  // namespace GeometricMatching
