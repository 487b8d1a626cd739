/*
 * Ranks candidates, removes those that repeat a better one, and carries matches from template and
 * corrected-image coordinates to pixels and real-world units. Suppression expects a list sorted
 * best first with its corners set: a grid limits which pairs are compared, then pose limits and
 * finally the shared area decide. The two calibration functions change position, corners and
 * angle; the mapping to pixels comes first, and the real-world one takes back the turn that it
 * added.
 */
#include "geometricmatching/scoring/match_lists.h"

#include "geometricmatching/scoring/pose_scores.h"
#include "geometry/sampling/projective_warp.h"
#include "geometry/side_turn.h"

namespace GeometricMatching {
namespace {

constexpr double kNoLimit = -1;

bool HasClosePose(const GeometricMatch& a, const GeometricMatch& b, const DuplicateLimits& limits) {
  if (limits.distance == kNoLimit && limits.angle == kNoLimit && limits.scale == kNoLimit)
    return false;
  const auto scaleGap = [&] {
    // Relative to the smaller scale, whichever match has it: 1 and 1.25 differ by 0.25.
    return std::max((b.scale - a.scale) / a.scale, (a.scale - b.scale) / b.scale);
  };
  // All limits that are on must hold together. The signed difference puts 359 and 1 degrees only 2
  // apart. A limit of a full turn is handled apart, since wrapping would make it 0.
  return (limits.distance == kNoLimit ||
          PointLength(ToDouble(a.position) - ToDouble(b.position)) < limits.distance) &&
         (limits.angle == kNoLimit || limits.angle >= 360 ||
          std::abs(SignedAngle(a.angle - b.angle)) < WithinOneTurn(limits.angle)) &&
         (limits.scale == kNoLimit || scaleGap() < limits.scale * 0.01);
}

// That of `a` and of the box round `b` whose sides run like those of `a`, and so never less than
// SharedArea.
double MostSharedArea(const RotatedOutline& a, const RotatedOutline& b) {
  const auto sharedAlong = [&](PointFloat end) {
    const PointDouble start = ToDouble(a[0]), side = ToDouble(end) - start;
    const double length = PointLength(side);
    double low = HUGE_VAL, high = -HUGE_VAL;
    for (const PointFloat corner : b) {
      const double at = Dot(ToDouble(corner) - start, side) / length;
      low = std::min(low, at), high = std::max(high, at);
    }
    const double rounding = 1;
    // For a side of 100 and corners of `b` from 40 to 160 along it, this gives 100 - 40 + 1 = 61.
    return std::max(0.0, std::min(high, length) - std::max(low, 0.0) + rounding);
  };
  return sharedAlong(a[1]) * sharedAlong(a[3]);
}

double SharedArea(const RotatedOutline& a, const RotatedOutline& b) {
  return std::abs(SignedPolygonArea(
      ClipPolygonToConvexPolygonD(MakeClosedQuadrilateral(a[0], a[1], a[2], a[3]),
                                  MakeClosedQuadrilateral(b[0], b[1], b[2], b[3]))));
}

void MapPoints(GeometricMatch& match, auto map) {
  match.position = ToFloat(map(ToDouble(match.position)));
  for (PointFloat& corner : match.corners) corner = ToFloat(map(ToDouble(corner)));
}

}  // namespace

void SortByScore(Matches& matches) {
  std::ranges::stable_sort(matches, std::greater(), &GeometricMatch::score);
}

void KeepLeading(Matches& matches, size_t count, double share) {
  if (count >= matches.size()) return;
  // Relies on the list being sorted best first. With a count of 10, a share of 0.8 and a tenth
  // score of 500, scores from 400 up stay, so more than 10 may be left.
  const double least = share * matches[count - 1].score;
  std::erase_if(matches, [&](const GeometricMatch& match) { return match.score < least; });
}

void SetCandidateCorners(std::span<GeometricMatch> matches, TemplateSize size) {
  for (GeometricMatch& match : matches)
    match.corners = ComputeRotatedRectCorners(match.position, size.width, size.height,
                                              float(ToRadians(match.angle)), match.scale);
}

bool IsOverlappingMatch(const GeometricMatch& kept, const GeometricMatch& tested,
                        const DuplicateLimits& limits, double keptArea) {
  if (HasClosePose(kept, tested, limits)) return true;
  if (limits.overlap == kNoLimit) return false;
  const auto isTooMuch = [&](double area) { return area / keptArea > limits.overlap * 0.01; };
  // The cheap upper bound goes first; polygons are clipped only for pairs that it cannot rule out.
  return isTooMuch(MostSharedArea(kept.corners, tested.corners)) &&
         isTooMuch(SharedArea(kept.corners, tested.corners));
}

void SuppressOverlappingMatches(Matches& matches, const DuplicateLimits& limits, TemplateSize size,
                                bool scaleInvariant) {
  if (matches.empty()) return;
  const auto [smallest, largest] = std::ranges::minmax(matches, {}, &GeometricMatch::scale);
  const double diagonal = PointLength({double(size.width), double(size.height)});
  const double share = limits.overlap * 0.01;
  // The farthest that one may lie from another that it repeats. What a match has outside the shared
  // area keeps its centre apart from that area's: by up to half a diagonal, if it is as large.
  const auto reachOf = [&](double smaller, double larger) {
    const double rounding = 1, growth = larger / smaller;
    // Without a distance limit the other pose limits may match at any distance, so position can
    // rule out no pair.
    if (limits.distance == kNoLimit) return HUGE_VAL;
    if (limits.overlap == kNoLimit) return limits.distance + rounding;
    const double unshared = (1 + growth * growth) / share - 2;  // of both, in shared areas
    // For scales of 1, an overlap limit of 80 and a template of 30 by 40, unshared is 2 / 0.8 - 2
    // = 0.5, so the reach is 0.25 * 50 + 1 = 13.5, unless the distance limit exceeds 12.5.
    return std::max(limits.distance, std::min(1.0, unshared / 2) * larger * diagonal) + rounding;
  };
  const auto repeats = [&](const GeometricMatch& kept, const GeometricMatch& tested) {
    const auto [smaller, larger] = std::minmax(kept.scale, tested.scale);
    const double reach = reachOf(smaller, larger);
    if (SquaredLength(ToDouble(kept.position) - ToDouble(tested.position)) > reach * reach)
      return false;
    const double area = scaleInvariant ? std::abs(SignedPolygonArea(kept.corners))
                                       : double(size.width) * size.height;
    return IsOverlappingMatch(kept, tested, limits, area);
  };
  // The extreme scales give the widest reach that a pair can have, which the grid needs for its
  // cells; `repeats` then applies the reach of its own pair.
  DropRepeatsWithin(reachOf(smallest.scale, largest.scale), matches, repeats);
}

void ApplyTemplateOffsets(GeometricMatch& match, PointFloat originOffset, double angleOffset) {
  // Placement reads the angle and the scale factor as they were while matching, so the position is
  // moved before the lines below change them. A scale of 1.25 ends as 125, so this must run once
  // per match.
  match.position = ToFloat(Placement(match)(ToDouble(originOffset)));
  match.angle = ReportedAngle(match.angle + angleOffset);
  match.scale *= 100;
}

void MapMatchFromCorrectedPixels(GeometricMatch& match, const ImageCalibrationView& view) {
  if (!SearchesCorrectedImage(view)) return;
  match.angle = ReportedAngle(match.angle + view.AxisTurn());
  MapPoints(match, [&](PointDouble point) {
    if (view.IsMirrored()) point.y = view.GetImageHeight() - point.y;
    TransformPointByCalibration(point, view, Towards::kPixels, WorldUnits::kCorrectedPixels);
    return point;
  });
}

GeometricMatch ConvertMatchToRealWorld(GeometricMatch match, const ImageCalibrationView& view) {
  // One that was found in the corrected image gets back the angle that it had there.
  const double turn = SearchesCorrectedImage(view) ? -view.AxisTurn()
                                                   : TurnOfSide(ToDouble(match.corners[0]),
                                                                ToDouble(match.corners[1]), view);
  // The turn was measured on corners still in pixels; MapPoints overwrites them next.
  match.angle = ReportedAngle(match.angle + turn);
  MapPoints(match, [&](PointDouble point) {
    TransformPointByCalibration(point, view, Towards::kRealWorld, WorldUnits::kReal);
    return point;
  });
  return match;
}

}  // namespace GeometricMatching
