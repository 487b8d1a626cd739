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

// Whether their boxes are more than a pixel apart, as those of most pairs are.
bool LieApart(const RotatedOutline& a, const RotatedOutline& b) {
  const auto areApartAlong = [&](float PointFloat::*axis) {
    const auto [lowA, highA] = std::ranges::minmax(a, {}, axis);
    const auto [lowB, highB] = std::ranges::minmax(b, {}, axis);
    return highA.*axis + 1 < lowB.*axis || highB.*axis + 1 < lowA.*axis;
  };
  return areApartAlong(&PointFloat::x) || areApartAlong(&PointFloat::y);
}

double SharedArea(const RotatedOutline& a, const RotatedOutline& b) {
  if (LieApart(a, b)) return 0;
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
  return HasClosePose(kept, tested, limits) ||
         (limits.overlap != kNoLimit &&
          SharedArea(kept.corners, tested.corners) / keptArea > limits.overlap * 0.01);
}

void SuppressOverlappingMatches(Matches& matches, const DuplicateLimits& limits, TemplateSize size,
                                bool scaleInvariant) {
  DropRepeats(matches, [&](const GeometricMatch& kept, const GeometricMatch& tested) {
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
