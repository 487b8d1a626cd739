/*
 * Judges how a template may be turned on the edges of an image: whether two poses rest on the same
 * edge, which turn fits best, and whether a match really belongs to a turn outside the angle
 * ranges. ComparedEdges holds template and image both as points and as marked pixels, and
 * PartTurns reads them without changing them. Candidate turns come from counts about a fixed
 * middle, and the caller's `sharpen` then makes them exact and rates them. Angle ranges run
 * clockwise and match angles the other way, hence the changes of sign between them.
 */
#include "geometricmatching/edgepoints/search/part_turns.h"

#include "geometricmatching/scoring/match_lists.h"
#include "geometricmatching/scoring/turn_counts.h"
#include "geometry/scatter.h"

namespace GeometricMatching::GHT {
namespace {

// An angle outside the ranges goes to the bound that is nearest on the circle.
float SnapAngleToRanges(float angle, std::span<const FloatInterval> ranges) {
  // For the range 10 to 30 and the angle 5, the bounds are 15 and 35 degrees away, so the angle
  // becomes -10. Without ranges it stays as it is, apart from the form in which it is reported.
  double nearest = HUGE_VAL, snapped = angle;
  for (const auto& [low, high] : ranges) {
    // Wrapping lets a range cross zero: in 350 to 370, the angle -5 lies 15 degrees past the low
    // bound, within the width of 20. A later range that holds the angle still wins over bounds
    // noted before.
    if (WithinOneTurn(-double(angle) - low) <= high - low) return angle;
    for (const double bound : {low, high}) {
      const double gap = std::abs(SignedAngle(angle + bound));
      if (gap < nearest) nearest = gap, snapped = -bound;
    }
  }
  return ReportedAngle(snapped);
}

// Within `reach` pixels, along the rows and columns.
bool HasEdgeNear(GreyPlane edges, PointDouble at, int reach) {
  // The window is a square of 2 * reach + 1 pixels a side, cut off at the borders. For a point
  // farther outside than `reach` it is empty, and the answer is false.
  const Point_struct pixel{RoundedIndex(at.x), RoundedIndex(at.y)};
  const int right = std::min(pixel.x + reach, edges.width - 1);
  const int bottom = std::min(pixel.y + reach, edges.height - 1);
  for (int y = std::max(pixel.y - reach, 0); y <= bottom; ++y) {
    for (int x = std::max(pixel.x - reach, 0); x <= right; ++x)
      if (edges(x, y)) return true;
  }
  return false;
}

}  // namespace

ComparedEdges::ComparedEdges(const Search& search, const std::vector<DirectedPoint>& ofImage)
    : templateMarks(search.model.size),
      imageMarks({search.Extent().x, search.Extent().y}),
      imagePoints(ofImage, search.Extent().y) {
  const ImageTemplateModelGHTData& model = search.model;
  // Points and directions run in parallel. These points are relative to the reference point, while
  // the marks below count from the template's corner.
  for (size_t i = 0; i < model.polarEdgePoints.size(); ++i)
    templatePoints.push_back({model.polarEdgePoints[i].Vector(), int32_t(model.edgeDirections[i])});
  for (const PointDouble point : model.learnEdgePoints) templateMarks.Mark(point);
  for (const DirectedPoint& edge : ofImage) imageMarks.Mark(edge.at + PointDouble{0.5, 0.5});
}

// Refine takes 0.02 off the score for each degree the angle moves here, so a pose pushed by 5
// degrees loses 0.1.
void LimitPose(const GHT_MatchSetupData& setup, GeometricMatch& match) {
  const auto [low, high] = setup.scaleRange;
  match.scale = setup.ScaleInvariant() && low != high
                    ? Limited(match.scale, low, high)
                    : float(Limited<double>(match.scale, high - kScaleSlack, high + kScaleSlack));
  // Without rotation the signed angle is limited, so 359 counts as -1 and stays near zero instead
  // of going to the far bound.
  match.angle = setup.RotationInvariant()
                    ? SnapAngleToRanges(match.angle, setup.angleRanges)
                    : ReportedAngle(Limited(SignedAngle(match.angle), -kAngleSlack, kAngleSlack));
}

// Counts the template points that the image shows under `match`, and how many of them fall on the
// template's edge as `other` places it. The score must still be the likeness from 0 to 1, not the
// reported one.
bool PartTurns::ShareEdge(const GeometricMatch& match, const GeometricMatch& other) const {
  constexpr int kShownReach = 1, kSharedReach = 3;
  const double radius = PointLength(search_.model.size.ReferencePoint());
  const PointDouble way = ToDouble(match.position) - ToDouble(other.position);
  // A cheap way out: with a radius of 50 and both scales 1, poses more than 100 pixels apart
  // cannot touch.
  if (PointLength(way) > (match.scale + other.scale) * radius) return false;  // apart
  const Placement inImage(match), inOther = SeenFrom(other, match);
  size_t shown = 0, shared = 0;
  for (const DirectedPoint& point : edges_.templatePoints) {
    // Hidden points count neither for nor against sharing.
    if (!HasEdgeNear(edges_.imageMarks, inImage(point.at), kShownReach)) continue;
    ++shown, shared += HasEdgeNear(edges_.templateMarks, inOther(point.at), kSharedReach);
  }
  // Neighbours share more than half if the template holds strips of them. A pose across two parts
  // does so, too, but is less like the part.
  const double leastShare = std::max(0.5, 0.8 * match.score);
  // A score of 0.9 asks for 72 percent of the shown points, one of 0.6 for half. If nothing is
  // shown, the answer is true.
  return double(shared) >= leastShare * double(shown);
}

GeometricMatch PartTurns::BestTurn(const GeometricMatch& match, bool admitted) const {
  const PointsAboutMiddle& part = search_.model.aboutMiddle;
  return BestTurnAbout(Placement(match)(part.middle), part, admitted, match);
}

bool PartTurns::IsOutside(const GeometricMatch& match,
                          FunctionRef<double(GeometricMatch&)> sharpen) const {
  constexpr double kLeastGain = 0.04;  // noise alone favours one of two like turns by less
  if (AdmitsAll()) return false;
  GeometricMatch inside = match;
  // Sharpening ignores the ranges, so a match that was held at a bound may slide out of them here.
  const double shown = sharpen(inside);
  if (!Admits(-ToRadians(inside.angle))) return true;
  // Likeness ends at 1, so from 0.96 on no rival can win by enough, and the costly turns are
  // spared.
  if (shown + kLeastGain >= 1) return false;
  for (GeometricMatch turned : {BestTurn(match, /*admitted=*/false), TurnOutOnItsEdge(match)}) {
    // With 0.80 shown, a rival needs more than 0.84. Its angle is tested after sharpening, which
    // may have brought it back into the ranges.
    if (sharpen(turned) > shown + kLeastGain && !Admits(-ToRadians(turned.angle))) return true;
  }
  return false;
}

GeometricMatch PartTurns::BestTurnAbout(PointDouble seen, const PointsAboutMiddle& part,
                                        bool admitted, GeometricMatch match) const {
  // The scale stays fixed while turns are counted; only turns on the wanted side of the ranges may
  // win.
  const TurnCounts counts(edges_.imagePoints, seen, part.points, match.scale);
  const auto best = counts.Best([&](double clockwise) { return Admits(clockwise) == admitted; });
  TurnTo(best.clockwise, part.middle, seen, match);
  return match;
}

// Takes the middle from the image's edges around the match, so it depends less on the match's
// exact position than BestTurn does.
GeometricMatch PartTurns::TurnOutOnItsEdge(const GeometricMatch& match) const {
  constexpr double kMargin = 10;  // pixels, within which edges count for a score
  std::vector<PointDouble> own, shown;
  for (const DirectedPoint& point : edges_.templatePoints) own.push_back(point.at);
  PointsAboutMiddle part{CentroidOf(own), {}};
  for (const PointDouble point : own) part.points.push_back(PolarPoint::Of(point - part.middle));
  // Needs at least one template point, as the maximum of an empty list is undefined.
  const double farthest = std::ranges::max(part.points, {}, &PolarPoint::radius).radius;
  const double reach = match.scale * farthest + kMargin;
  const PointDouble middle = Placement(match)(part.middle), margin{reach, reach};
  edges_.imagePoints.ForEachIn(middle - margin, middle + margin, [&](const DirectedPoint& edge) {
    // Cuts the box down to a circle; edges in its corners would pull the centroid aside.
    if (PointLength(edge.at - middle) <= reach) shown.push_back(edge.at);
  });
  // Without edges the match comes back unchanged, and so gains nothing in IsOutside.
  return shown.empty() ? match : BestTurnAbout(CentroidOf(shown), part, /*admitted=*/false, match);
}

bool PartTurns::AdmitsAll() const {
  return std::ranges::any_of(search_.setup.angleRanges, [](const FloatInterval& range) {
    // One range alone must span the circle, less the slack at both ends.
    return range.second - range.first >= 360 - 2 * kAngleSlack;
  });
}

// A part just outside is reported at the bound.
bool PartTurns::Admits(double clockwise) const {
  return std::ranges::any_of(search_.setup.angleRanges, [&](const FloatInterval& range) {
    // Shifting by the slack and widening by twice as much extends both ends alike: with slack s,
    // 10 to 30 admits 10 - s to 30 + s.
    return WithinOneTurn(ToDegrees(clockwise) - range.first + kAngleSlack) <=
           range.second - range.first + 2 * kAngleSlack;
  });
}

// Takes points of the template in `b` to its pixels in `a`.
Placement PartTurns::SeenFrom(const GeometricMatch& a, const GeometricMatch& b) const {
  const PointDouble way = ToDouble(b.position) - ToDouble(a.position);
  // Undoes the turn and scale of `a`: if it is unturned at scale 2, a way of 20 pixels in the
  // image is 10 in the template. The reference point is added because marks count from the corner.
  const PointDouble centre =
      Placement({}, -a.angle, 1 / a.scale)(way) + search_.model.size.ReferencePoint();
  return Placement(centre, b.angle - a.angle, b.scale / a.scale);
}

}  // namespace GeometricMatching::GHT
