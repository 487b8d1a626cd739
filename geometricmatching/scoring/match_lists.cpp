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
    return std::max((b.scale - a.scale) / a.scale, (a.scale - b.scale) / b.scale);
  };
  return (limits.distance == kNoLimit ||
          PointLength(ToDouble(a.position) - ToDouble(b.position)) < limits.distance) &&
         (limits.angle == kNoLimit || limits.angle >= 360 ||
          std::abs(SignedAngle(a.angle - b.angle)) < WithinOneTurn(limits.angle)) &&
         (limits.scale == kNoLimit || scaleGap() < limits.scale * 0.01);
}

// By their boxes, and so never less than SharedArea.
double MostSharedArea(const RotatedOutline& a, const RotatedOutline& b) {
  const auto sharedAlong = [&](float PointFloat::*axis) {
    const auto [lowA, highA] = std::ranges::minmax(a, {}, axis);
    const auto [lowB, highB] = std::ranges::minmax(b, {}, axis);
    const double rounding = 1;
    return std::max(
        0.0, std::min(highA.*axis, highB.*axis) - std::max(lowA.*axis, lowB.*axis) + rounding);
  };
  return sharedAlong(&PointFloat::x) * sharedAlong(&PointFloat::y);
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
  return isTooMuch(MostSharedArea(kept.corners, tested.corners)) &&
         isTooMuch(SharedArea(kept.corners, tested.corners));
}

void SuppressOverlappingMatches(Matches& matches, const DuplicateLimits& limits, TemplateSize size,
                                bool scaleInvariant) {
  const double squaredDiagonal =
      SquaredLength(PointDouble{double(size.width), double(size.height)});
  DropRepeats(matches, [&](const GeometricMatch& kept, const GeometricMatch& tested) {
    // The circles round most pairs are apart.
    const double gap = SquaredLength(ToDouble(kept.position) - ToDouble(tested.position));
    const double scale = (double(kept.scale) + tested.scale) / 2;
    if (limits.distance != kNoLimit && gap > limits.distance * limits.distance &&
        gap > scale * scale * squaredDiagonal + 1)
      return false;
    const double area = scaleInvariant ? std::abs(SignedPolygonArea(kept.corners))
                                       : double(size.width) * size.height;
    return IsOverlappingMatch(kept, tested, limits, area);
  });
}

void ApplyTemplateOffsets(GeometricMatch& match, PointFloat originOffset, double angleOffset) {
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
  match.angle = ReportedAngle(match.angle + turn);
  MapPoints(match, [&](PointDouble point) {
    TransformPointByCalibration(point, view, Towards::kRealWorld, WorldUnits::kReal);
    return point;
  });
  return match;
}

}  // namespace GeometricMatching
