/*
 * Finds a small template in the image by its outline as a whole. SmallPartOf turns the learnt edge
 * points into points about the outline's middle, or declines the template. PlaceOn judges one
 * image curve by size, so it yields a middle and a scale but no turn. PlaceOnOutlines has
 * TurnAbout complete a pose at such places and keeps those that FitOf rates well, while PlaceUnder
 * looks up the outline beneath an existing match.
 */
#include "geometricmatching/matching/small_part.h"

#include "geometricmatching/matching/turn_search.h"
#include "geometricmatching/scoring/match_lists.h"

namespace GeometricMatching {

// Averages the squared distance from each placed point to its nearest edge, capped at 4, and maps
// it so that a perfect fit gives 1. If all points are 1 pixel off, the fit is 0.75. The division
// needs at least one point, which SmallPartOf ensures.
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
  constexpr double kMargin = 2, kMostOutside = 0.1;
  const std::vector<ModelCurve>& curves = data.features.curves;
  const auto longest =
      std::ranges::max_element(curves, {}, [](const ModelCurve& c) { return c.points.size(); });
  if (longest == curves.end() || !longest->closed || data.curveSignature.empty() ||
      longest->points.size() < kLeastTemplateCurvePoints ||
      PolylineLength(longest->points) > kLongestOutline)
    return std::nullopt;

  // The signature counts from the template's centre but the outline from its corner, hence the
  // shift. With a size of (60, 40) and an outline at (33, 20), the middle is (3, 0), and a
  // signature point (10, 0) is stored as (7, 0).
  const ClosedCurveFeature outline(*longest);
  SmallPart part{{outline.location - data.templateSize / 2, {}}, outline.size};
  for (const PolarPoint point : data.curveSignature)
    part.points.push_back(PolarPoint::Of(point.Vector() - part.middle));
  // Small holes are not in there. Open pieces mostly run beside the outline, as its echo.
  const size_t step = SignatureStep(curves);
  for (const ModelCurve& curve : curves) {
    if (!curve.closed || curve.points.size() >= kLeastTemplateCurvePoints) continue;
    for (size_t i = 0; i < curve.points.size(); i += step)
      part.points.push_back(PolarPoint::Of(curve.points[i] - outline.location));
  }
  // A piece of texture also has some longest curve.
  double farthest = 0;
  for (const PointDouble point : longest->points)
    farthest = std::max(farthest, PointLength(point - outline.location));
  const auto isOutside = [&](PolarPoint point) { return point.radius > farthest + kMargin; };
  // Of 80 points, 8 may lie outside; a ninth rules the template out.
  if (std::ranges::count_if(part.points, isOutside) > kMostOutside * double(part.points.size()))
    return std::nullopt;
  return part;
}

std::optional<OutlinePlace> SmallPart::PlaceOn(const ModelCurve& curve,
                                               const MatchOptions& options) const {
  constexpr double kSizeTolerance = 0.13;
  const auto [least, most] = options.scaleRange;
  // A quick test that spares most outlines the measuring.
  const double girth = double(curve.points.size()) / (kTwoPi * size);
  // The size serves as a radius here. At size 10 a circle has some 63 points, so with scales from
  // 0.9 to 1.1, closed curves of 29 to 138 points go on to be measured.
  if (!curve.closed || girth <= 0.5 * least || girth >= 2 * most) return std::nullopt;
  const ClosedCurveFeature outline(curve);
  const double scale = outline.size / size;
  if (!ScaleAdmitted(options, scale, kSizeTolerance)) return std::nullopt;
  // If the tolerance lets in a scale of 1.15 where the range ends at 1.1, the place gets 1.1.
  return OutlinePlace{outline.location, std::clamp(float(scale), least, most)};
}

OutlinePlace SmallPart::PlaceUnder(const GeometricMatch& match, const TargetModelData& target,
                                   const MatchOptions& options) const {
  OutlinePlace nearest{Placement(match)(middle), match.scale};
  const PointDouble seen = nearest.middle;
  // Shrinks with each nearer outline, so the nearest wins. If none is closer than half the size,
  // the match's own place is returned.
  double least = size / 2;
  const double farthest = 3 * size * match.scale;  // all points of such an outline lie nearer
  for (const ModelCurve& curve : target.features.curves) {
    if (PointLength(curve.points[0] - seen) > farthest) continue;
    const auto place = PlaceOn(curve, options);
    if (!place || PointLength(place->middle - seen) >= least) continue;
    least = PointLength(place->middle - seen), nearest = *place;
  }
  return nearest;
}

Matches PlaceOnOutlines(const SmallPart& part, std::span<const PointDouble> found,
                        const TargetModelData& target, const MatchOptions& options) {
  constexpr double kLeastRoughFit = 0.6;
  constexpr size_t kWorkOfAPlace = 20'000;
  struct Trial {
    OutlinePlace place;
    GeometricMatch match{};
    bool fits = false;
  };
  std::vector<Trial> trials;
  for (const ModelCurve& curve : target.features.curves) {
    const auto place = part.PlaceOn(curve, options);
    const auto isHere = [&](PointDouble middle) {
      return PointLength(middle - place->middle) < part.size / 2;
    };
    // The test for an empty place must come first, as isHere reads it.
    if (!place || std::ranges::any_of(found, isHere)) continue;
    trials.push_back({*place});
  }
  if (trials.empty()) return {};

  // Fetched before the work is spread, because the first call may have to build the index, and
  // does so without a lock.
  const EdgePointIndex& edges = target.EdgePoints();
  ForEachInParallel(trials, kWorkOfAPlace, [&](Trial& trial) {
    trial.match.scale = trial.place.scale;
    trial.fits = TurnAbout(trial.place.middle, part, edges, options, trial.match) &&
                 part.FitOf(trial.match, edges) >= kLeastRoughFit;
  });
  Matches matches;
  for (const Trial& trial : trials)
    if (trial.fits) matches.push_back(trial.match);
  return matches;
}

}  // namespace GeometricMatching
