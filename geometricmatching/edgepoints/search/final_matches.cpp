// From candidates to matches: the exact pose, the scores, and the choice.
#include "geometricmatching/edgepoints/search/search.h"
#include "geometricmatching/scoring/edge_marks.h"
#include "geometricmatching/scoring/match_lists.h"
#include "geometricmatching/scoring/pose_refinement.h"
#include "geometricmatching/scoring/turn_counts.h"
#include "platform/services/images/pixel_buffer.h"
#include "platform/services/images/pixel_types.h"
#include "threshold/defectmap/score_map.h"

namespace GeometricMatching::GHT {
namespace {

constexpr int kIterations = 5;
constexpr double kConvergence = 0.1;

// Which scores a score mode averages.
struct ScoreMix {
  explicit ScoreMix(uint32_t mode) {
    if (mode < 1 || mode > 14) return;
    const uint32_t bits = (mode + 1) / 2;
    plain = mode % 2 == 0, proximity = bits & 1, fit = bits & 2, correlation = bits & 4;
  }
  float Of(const GeometricMatch& m) const {
    const float sum = fit * m.edgeFitScore + plain * m.score + proximity * m.edgeProximityScore +
                      correlation * m.correlationScore;
    return float(double(sum) / (plain + proximity + fit + correlation));
  }

  bool plain = true, proximity = false, fit = false, correlation = false;
};

// An angle outside the ranges goes to the bound that is nearest on the circle.
float SnapAngleToRanges(float angle, std::span<const FloatInterval> ranges) {
  double nearest = HUGE_VAL, snapped = angle;
  for (const auto& [low, high] : ranges) {
    if (WithinOneTurn(-double(angle) - low) <= high - low) return angle;
    for (const double bound : {low, high}) {
      const double gap = std::abs(SignedAngle(angle + bound));
      if (gap < nearest) nearest = gap, snapped = -bound;
    }
  }
  return ReportedAngle(snapped);
}

void LimitPose(const GHT_MatchSetupData& setup, GeometricMatch& match) {
  const auto [low, high] = setup.scaleRange;
  match.scale = setup.ScaleInvariant() && low != high
                    ? Limited(match.scale, low, high)
                    : float(Limited<double>(match.scale, high - kScaleSlack, high + kScaleSlack));
  match.angle = setup.RotationInvariant()
                    ? SnapAngleToRanges(match.angle, setup.angleRanges)
                    : ReportedAngle(Limited(SignedAngle(match.angle), -kAngleSlack, kAngleSlack));
}

bool IsNearDuplicateMatch(const GeometricMatch& a, const GeometricMatch& b, double distance) {
  const auto near = [&](PointFloat p, PointFloat q) {
    return PointLength(ToDouble(p) - ToDouble(q)) <= distance;
  };
  return near(a.position, b.position) &&
         std::ranges::find_first_of(a.corners, b.corners, near) != a.corners.end();
}

// The score tells how near the edges lie that were found, and not how many were not.
float ScoreOfAllEdges(const GeometricMatch& match) { return match.score * (100 - match.occlusion); }

// With more, no score is high enough for a ScoreOfAllEdges above `least`. Below 1 percent it counts
// as none.
double MostOcclusionFor(float least) { return std::max(1.0, 100 - least / 1000.0); }

// Then no ScoreOfAllEdges is higher.
bool ShowsWholeEdge(const GeometricMatch& match) { return match.score >= 1000 && !match.occlusion; }

// The share of the points that have an edge within `reach` pixels, along the rows and columns.
double ShareOnEdges(GreyPlane edges, std::span<const DirectedPoint> points, const Placement& place,
                    int reach) {
  const auto hasEdge = [&](const DirectedPoint& point) {
    const PointDouble at = place(point.at);
    const Point_struct pixel{RoundedIndex(at.x), RoundedIndex(at.y)};
    const int right = std::min(pixel.x + reach, edges.width - 1);
    const int bottom = std::min(pixel.y + reach, edges.height - 1);
    for (int y = std::max(pixel.y - reach, 0); y <= bottom; ++y) {
      for (int x = std::max(pixel.x - reach, 0); x <= right; ++x)
        if (edges(x, y)) return true;
    }
    return false;
  };
  return double(std::ranges::count_if(points, hasEdge)) / points.size();
}

// Whether two matches lie on one part, which looks much the same at both angles.
class OtherTurns {
 public:
  OtherTurns(GreyPlane templateEdges, std::span<const DirectedPoint> points, TemplateSize size)
      : templateEdges_(templateEdges), points_(points), size_(size) {}

  bool operator()(const GeometricMatch& a, const GeometricMatch& b) const {
    constexpr double kLeastTurn = 10;
    const PointDouble way = ToDouble(b.position) - ToDouble(a.position);
    return PointLength(way) <= a.scale * size_.Reach() &&
           std::abs(SignedAngle(b.angle - a.angle)) >= kLeastTurn && LookAlike(a, b);
  }
  bool LookAlike(const GeometricMatch& a, const GeometricMatch& b) const {
    constexpr double kLeastShare = 0.75;
    return SharedEdge(a, b, /*reach=*/3) >= kLeastShare;
  }
  // The share of the edge in `b` that lies within `reach` pixels of that in `a`.
  double SharedEdge(const GeometricMatch& a, const GeometricMatch& b, int reach) const {
    const PointDouble way = ToDouble(b.position) - ToDouble(a.position);
    const PointDouble centre = Placement({}, -a.angle, 1 / a.scale)(way) + size_.ReferencePoint();
    const Placement seenFromA(centre, b.angle - a.angle, b.scale / a.scale);
    return ShareOnEdges(templateEdges_, points_, seenFromA, reach);
  }

 private:
  GreyPlane templateEdges_;
  std::span<const DirectedPoint> points_;
  TemplateSize size_;
};

bool IsAdmitted(const Search& search, const GeometricMatch& match) {
  return match.score >= search.minimumScore && IsOcclusionAdmitted(search.setup, match);
}

// Finds how a part is turned that looks much the same in several turns.
class PartTurns {
 public:
  // `sharpen` moves a match to the exact pose near it, at any angle.
  PartTurns(const Search& search, const EdgePointIndex& edges, GreyPlane edgeImage,
            std::span<const DirectedPoint> points, const OtherTurns& areTurns,
            FunctionRef<void(GeometricMatch&)> sharpen)
      : search_(search),
        edges_(edges),
        edgeImage_(edgeImage),
        points_(points),
        areTurns_(areTurns),
        sharpen_(sharpen) {}

  // Turns the match about its middle to where most of its points meet an edge, at the angles that
  // the ranges admit or at the others.
  GeometricMatch BestTurn(GeometricMatch match, bool admitted) const {
    const PointDouble middle = search_.model.middle, seen = Placement(match)(middle);
    const TurnCounts counts(edges_, seen, search_.model.pointsFromMiddle, match.scale);
    const auto best = counts.Best([&](double clockwise) { return Admits(clockwise) == admitted; });
    match.angle = ReportedAngle(-ToDegrees(best.clockwise)), match.position = {};
    match.position = ToFloat(seen - Placement(match)(middle));
    return match;
  }
  // Whether the part lies in a turn outside the angle ranges.
  bool IsOutside(const GeometricMatch& match) const {
    constexpr double kWhole = 0.97, kLeastShown = 0.7, kLeastTold = 0.5;
    if (AdmitsAll() || ShownShare(match) >= kWhole) return false;
    GeometricMatch outside = BestTurn(match, /*admitted=*/false);
    sharpen_(outside);
    const double shown = ShownShare(outside);
    if (shown < kLeastShown || Admits(-ToRadians(outside.angle))) return false;
    GeometricMatch inside = BestTurn(outside, /*admitted=*/true);
    sharpen_(inside);
    if (!Admits(-ToRadians(inside.angle))) LimitPose(search_.setup, inside);
    // Only the edge that the two turns do not share tells them apart. Without any, it is inside.
    const double telling = 1 - areTurns_.SharedEdge(inside, outside, /*reach=*/2);
    return telling > 1 - kWhole && shown - ShownShare(inside) > kLeastTold * telling;
  }

 private:
  bool AdmitsAll() const {
    return std::ranges::any_of(search_.setup.angleRanges, [](const FloatInterval& range) {
      return range.second - range.first >= 360 - 2 * kAngleSlack;
    });
  }
  // A part just outside is reported at the bound.
  bool Admits(double clockwise) const {
    return std::ranges::any_of(search_.setup.angleRanges, [&](const FloatInterval& range) {
      return WithinOneTurn(ToDegrees(clockwise) - range.first + kAngleSlack) <=
             range.second - range.first + 2 * kAngleSlack;
    });
  }
  double ShownShare(const GeometricMatch& match) const {
    return ShareOnEdges(edgeImage_, points_, Placement(match), /*reach=*/1);
  }

  const Search& search_;
  const EdgePointIndex& edges_;
  GreyPlane edgeImage_;
  std::span<const DirectedPoint> points_;
  const OtherTurns& areTurns_;
  FunctionRef<void(GeometricMatch&)> sharpen_;
};

Matches Accept(const Search& search, std::span<const GeometricMatch> candidates,
               const OtherTurns& areTurns, const PartTurns& turns) {
  Matches accepted;
  for (const GeometricMatch& match : candidates) {
    if (!IsAdmitted(search, match)) continue;
    const auto isTwin = [&](const GeometricMatch& other) {
      return IsNearDuplicateMatch(other, match, search.DuplicateDistance()) ||
             areTurns(other, match);
    };
    const auto isBetterTwin = [&](const GeometricMatch& other) {
      return ScoreOfAllEdges(other) >= ScoreOfAllEdges(match) && isTwin(other);
    };
    if (std::ranges::any_of(accepted, isBetterTwin)) continue;
    std::erase_if(accepted, isTwin);
    const size_t place =
        std::ranges::count_if(accepted, [&](auto& other) { return other.score >= match.score; });
    accepted.insert(accepted.begin() + place, match);
  }
  Matches inside;
  for (const GeometricMatch& match : accepted) {
    if (inside.size() == search.matchCount) break;
    if (!turns.IsOutside(match)) inside.push_back(match);
  }
  return inside;
}

// The pixels under the template, row by row and normalised.
void AppendPatch(const GRImage_struct* image, TemplateSize size, const Placement& place,
                 std::vector<float>& samples) {
  const size_t first = samples.size();
  ForIntegerType(image->type, [&]<class P>(P) {
    const auto pixels = PixelsOf<P>(image);
    for (int v = 0; v < size.height; ++v) {
      for (int u = 0; u < size.width; ++u) {
        const PointDouble at = place(PixelCentre({u - size.width / 2, v - size.height / 2}));
        const Point_struct pixel{Limited(Saturate<int>(at.x), 0, pixels.width - 1),
                                 Limited(Saturate<int>(at.y), 0, pixels.height - 1)};
        samples.push_back(float(PixelCentre(pixel) == at ? pixels(pixel.x, pixel.y)
                                                         : BilinearOrZero(pixels, at)));
      }
    }
  });
  NormalizeSamples(std::span(samples).subspan(first));
}

double SnappedAngle(double degrees) {
  const double whole = std::round(degrees);
  return std::abs(degrees - whole) < 0.1 ? WithinOneTurn(whole) : degrees;
}

}  // namespace

Matches RefineGHTMatches(const Search& search, const std::vector<DirectedPoint>& edges,
                         Matches candidates, std::span<const size_t> rivalOf) {
  const ImageTemplateModelGHTData& model = search.model;
  const GHTMatchOptions& options = search.setup.options;
  const ScoreMix mix(options.scoreMode);
  const EdgePointIndex index(edges, search.Extent().y);
  EdgeMarks targetEdges({search.Extent().x, search.Extent().y});
  for (const DirectedPoint& edge : edges) targetEdges.Mark(edge.at + PointDouble{0.5, 0.5});
  EdgeMarks templateEdges(model.size);
  for (const PointDouble point : model.learnEdgePoints) templateEdges.Mark(point);
  std::vector<DirectedPoint> points;
  for (size_t i = 0; i < model.polarEdgePoints.size(); ++i)
    points.push_back({model.polarEdgePoints[i].Vector(), int32_t(model.edgeDirections[i])});
  const Correlator correlator{PixelsOf<PixelU8>(search.image), model.correlation, model.size,
                              search.view};
  const auto addScores = [&](GeometricMatch& match, bool proximity, bool correlation) {
    if (proximity) match.edgeProximityScore = EdgeProximityScore(targetEdges, templateEdges, match);
    if (correlation) correlator.Score(match);
  };

  const auto across = WaysAcrossEdges(points, PartnerRule::kSameDirection);
  const CoverageScorer scorer(targetEdges, model.edgeModels);
  const auto sharpen = [&](GeometricMatch& match) {
    if (options.skipPoseRefinement) return;
    const bool reversed = options.contrastMode == kEitherContrast
                              ? correlator.IsPolarityReversed(match)
                              : options.contrastMode == kReversedContrast;
    RefinePose(index, points, across,
               reversed ? PartnerRule::kReversedDirection : PartnerRule::kSameDirection,
               kIterations, kConvergence, match);
  };
  // Gives a match up, with a ScoreOfAllEdges of 0 or at most `least`, once it cannot get above that
  // or has more occlusion.
  const auto refine = [&](GeometricMatch& match, float least, double mostOcclusion) {
    sharpen(match);
    const bool quick = search.Mode() == kQuickSearch;
    if (quick) ScoreByPartners(index, points, match);
    LimitPose(search.setup, match);
    if (!quick) {
      if (!scorer.Score(match, mostOcclusion)) {
        match.score = 0, match.occlusion = 100;
        return;
      }
    } else if (mix.fit) {
      GeometricMatch covered = match;  // a quick search keeps the score of its partners
      scorer.Score(covered);
      match.edgeFitScore = covered.edgeFitScore;
    }
    // Until they are known, these are as high as they can be.
    if (mix.correlation) match.correlationScore = 1000;
    if (mix.proximity) match.edgeProximityScore = 1000;
    const auto mixScores = [&, plain = match.score] {
      match.score = plain;
      match.score = mix.Of(match);
    };
    mixScores();
    for (const bool last : {false, true}) {  // the quicker one first
      if (ScoreOfAllEdges(match) <= least) return;
      addScores(match, last && mix.proximity, !last && mix.correlation);
      mixScores();
    }
  };
  const size_t workOfAMatch = points.size() * 10'000, count = candidates.size() - rivalOf.size();
  const OtherTurns areTurns(templateEdges, points, model.size);
  const PartTurns turns(search, index, targetEdges, points, areTurns, sharpen);
  // The votes lie some degrees apart, and what tells the turn may lie between them.
  const auto takeBestTurn = [&](GeometricMatch& match) {
    constexpr double kLeastTurn = 2;
    GeometricMatch turned = turns.BestTurn(match, /*admitted=*/true);
    if (std::abs(SignedAngle(turned.angle - match.angle)) < kLeastTurn ||
        !areTurns.LookAlike(match, turned))
      return;
    const float least = ScoreOfAllEdges(match);
    refine(turned, least, MostOcclusionFor(least));
    if (ScoreOfAllEdges(turned) > least) match = turned;
  };
  const auto refineWithRivals = [&](size_t begin, size_t end) {
    const std::span part = std::span(candidates).subspan(begin, end - begin);
    ForEachInParallel(part, workOfAMatch, [&](GeometricMatch& match) {
      const bool hasRivals =
          std::ranges::binary_search(rivalOf, size_t(&match - candidates.data()));
      refine(match, -1, hasRivals ? 100 : MostAdmittedOcclusion(search.setup));
      if (hasRivals && !ShowsWholeEdge(match)) takeBestTurn(match);
    });
    std::vector<size_t> open;  // the rivals that may still win
    for (size_t i = 0; i < rivalOf.size(); ++i) {
      if (rivalOf[i] >= begin && rivalOf[i] < end && !ShowsWholeEdge(candidates[rivalOf[i]]))
        open.push_back(i);
    }
    ForEachInParallel(open, workOfAMatch, [&](size_t i) {
      const float least = ScoreOfAllEdges(candidates[rivalOf[i]]);
      refine(candidates[count + i], least, MostOcclusionFor(least));
    });
    for (const size_t i : open) {
      const GeometricMatch& rival = candidates[count + i];
      GeometricMatch& candidate = candidates[rivalOf[i]];
      if (ScoreOfAllEdges(rival) > ScoreOfAllEdges(candidate) &&
          (areTurns(candidate, rival) || !IsAdmitted(search, candidate)))
        candidate = rival;
    }
    SetCandidateCorners(part, model.size);
  };
  // Mostly the leading candidates show whole parts, and then no other could take their place.
  const std::span leading = std::span(candidates).first(std::min(search.matchCount, count));
  refineWithRivals(0, leading.size());
  Matches matches;
  if (std::ranges::all_of(leading, ShowsWholeEdge))
    matches = Accept(search, leading, areTurns, turns);
  if (matches.size() < search.matchCount) {
    refineWithRivals(leading.size(), count);
    matches = Accept(search, std::span(candidates).first(count), areTurns, turns);
  }
  ForEachInParallel(matches, model.correlation.points.size() * 100, [&](GeometricMatch& match) {
    addScores(match, options.computeEdgeProximityScore && !mix.proximity,
              options.computeCorrelationScore && !mix.correlation);
  });
  return matches;
}

void PrepareGHTScoreMap(const Search& search, const GRImage_struct* image,
                        const GRImage_struct* templateImage, const Matches& matches) {
  const TemplateSize size = search.model.size;
  PatternSearchInputs inputs;
  inputs.templateWidth = size.width, inputs.templateHeight = size.height;
  inputs.weightImage = search.model.weightImage, inputs.maskImage = search.model.maskImage;
  inputs.matchCount = int32_t(matches.size());
  // Three points of the template: the one whose place a match gives, the pixel that is laid on a
  // pixel of the image, and the middle, by which a defect map is calibrated.
  const PointDouble halfSize{size.width / 2.0, size.height / 2.0};
  const PointDouble anchor = PixelCentre({size.width / 2, size.height / 2});
  const PointDouble middle = halfSize - PointDouble{0.5, 0.5};
  AppendPatch(templateImage, size, {anchor, 0, 1}, inputs.templateSamples);
  for (GeometricMatch match : matches) {
    MapMatchFromCorrectedPixels(match, search.view);
    const double angle = search.setup.RotationInvariant() ? SnappedAngle(match.angle) : 0;
    const PointDouble seen = Placement(ToDouble(match.position), angle, 1)(anchor - halfSize);
    const Placement patch({std::floor(seen.x + 0.5), std::floor(seen.y + 0.5)}, angle, 1);
    AppendPatch(image, size, patch, inputs.matchSamples);
    inputs.matchPositions.push_back(ToFloat(patch(middle - anchor)));
    inputs.matchAngles.push_back(angle);
  }
  AttachScoreMapCalculator(image, std::move(inputs));
}

}  // namespace GeometricMatching::GHT
