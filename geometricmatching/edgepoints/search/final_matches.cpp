// From candidates to matches: the exact pose, the scores, and the choice.
#include "geometricmatching/edgepoints/search/part_turns.h"
#include "geometricmatching/edgepoints/search/search.h"
#include "geometricmatching/scoring/match_lists.h"
#include "geometricmatching/scoring/pose_refinement.h"
#include "platform/services/images/pixel_buffer.h"
#include "platform/services/images/pixel_types.h"

namespace GeometricMatching::GHT {
namespace {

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

// Brings candidates to their exact poses, and chooses among them: of all poses on a part, the most
// like it counts.
class Refinement {
 public:
  Refinement(const Search& search, const ComparedEdges& edges)
      : search_(search),
        edges_(edges),
        turns_(search, edges),
        mix_(search.setup.options.scoreMode),
        correlator_{PixelsOf<PixelU8>(search.image), search.model.correlation, search.model.size,
                    search.view},
        across_(WaysAcrossEdges(edges.templatePoints, PartnerRule::kSameDirection)),
        scorer_(edges.imageMarks, search.model.edgeModels) {}

  // The exact poses near the candidates, but for those that show too little of a part. The score of
  // each is its Likeness, less what lies outside the angle ranges, until Choose gives it the one
  // that is reported.
  Matches Refine(Matches poses) const {
    constexpr double kCostOfDegree = 0.02;  // a like turn may lie inside the ranges
    ForEachInParallel(poses, WorkOfAPose(), [&](GeometricMatch& pose) {
      const bool staysRough = search_.setup.options.skipPoseRefinement;
      const double likeness = staysRough ? Likeness(pose) : Sharpen(pose);
      const float exact = pose.angle;
      LimitPose(search_.setup, pose);
      pose.score = float(likeness - kCostOfDegree * std::abs(SignedAngle(pose.angle - exact)));
    });
    std::erase_if(poses, [](const GeometricMatch& pose) { return pose.score <= 0; });
    return poses;
  }

  // Then hardly any other pose can be more like the part, though its size may be a little off. A
  // small mark changes few grey values.
  bool IsWhole(const GeometricMatch& pose) const {
    return pose.score >= (mix_.correlation ? 0.995 : 0.99 * FitOfSize(pose));
  }

  // Adds poses to the best ones of each part, and keeps the best of each, the best first.
  void Add(const Matches& poses, Matches& parts) const {
    parts.insert(parts.end(), poses.begin(), poses.end());
    SortByScore(parts);
    DropRepeats(parts, [&](const GeometricMatch& better, const GeometricMatch& pose) {
      return turns_.ShareEdge(pose, better);
    });
  }

  // Of those that are not whole. The votes lie some degrees apart, and what tells the turn may lie
  // between them.
  Matches BestTurns(Matches parts) const {
    std::erase_if(parts, [&](const GeometricMatch& part) { return IsWhole(part); });
    for (GeometricMatch& part : parts) part = turns_.BestTurn(part, /*admitted=*/true);
    return Refine(std::move(parts));
  }

  // The matches among the parts, best first, with their scores.
  Matches Choose(Matches parts) const {
    ForEachInParallel(parts, WorkOfAPose(), [&](GeometricMatch& part) { Score(part); });
    Matches matches;
    for (const GeometricMatch& part : parts) {
      if (matches.size() == search_.matchCount) break;
      if (part.score >= search_.minimumScore && IsOcclusionAdmitted(search_.setup, part) &&
          !turns_.IsOutside(part, [&](GeometricMatch& turned) { return Sharpen(turned); }))
        matches.push_back(part);
    }
    SortByScore(matches);
    SetCandidateCorners(matches, search_.model.size);
    return matches;
  }

  // Those that were asked for and are not known yet.
  void AddFurtherScores(Matches& matches) const {
    const GHTMatchOptions& options = search_.setup.options;
    const size_t work = 100 * search_.model.correlation.points.size();
    ForEachInParallel(matches, work, [&](GeometricMatch& match) {
      if (options.computeEdgeProximityScore && !mix_.proximity) ScoreProximity(match);
      if (options.computeCorrelationScore && !mix_.correlation) correlator_.Score(match);
    });
  }

 private:
  size_t WorkOfAPose() const { return 10'000 * edges_.templatePoints.size(); }

  bool IsReversed(const GeometricMatch& match) const {
    const uint32_t mode = search_.setup.options.contrastMode;
    return mode == kEitherContrast ? correlator_.IsPolarityReversed(match)
                                   : mode == kReversedContrast;
  }

  // 1 within the range. A bar among others fits some way along its place, too, if it may grow.
  double FitOfSize(const GeometricMatch& pose) const {
    constexpr double kCost = 3;
    const auto [low, high] = search_.setup.scaleRange;
    return std::max(0.0, 1 - kCost * std::max({0.f, low - pose.scale, pose.scale - high}));
  }

  // Moves a match to the exact pose near it, at any angle, and returns its Likeness.
  double Sharpen(GeometricMatch& match) const {
    constexpr int kIterations = 5;
    constexpr double kConvergence = 0.1;
    RefinePose(edges_.imagePoints, edges_.templatePoints, across_,
               IsReversed(match) ? PartnerRule::kReversedDirection : PartnerRule::kSameDirection,
               kIterations, kConvergence, match);
    return Likeness(match);
  }

  // From 0 to 1, and 0 for a match that shows too little of the part. Shading would mislead the
  // grey values, so they only count if the caller wants it.
  double Likeness(GeometricMatch& match) const {
    constexpr double kLeastShown = 0.4;  // of the edge that must not be hidden
    const double shown = ShownEdge(match) * FitOfSize(match);
    if (shown < kLeastShown * (1 - MostAdmittedOcclusion(search_.setup) / 100)) return 0;
    if (!mix_.correlation) return shown;
    correlator_.Score(match);
    constexpr double kEdgeWeight = 0.1;  // a small mark that tells the turn is little of the edge
    return std::pow(shown, kEdgeWeight) * match.correlationScore / 1000;
  }

  // How much of the template's edge the image has in its place and direction, from 0 to 1. The
  // scores count any edge within 10 pixels, and a part has some there in most of its turns.
  double ShownEdge(const GeometricMatch& match) const {
    // Parts are uneven by some percent of their size. Edges lie on whole pixels, and beyond the
    // most, any other edge would do.
    constexpr double kUnevenness = 0.03, kLeastReach = 1.5, kMostReach = 4;
    constexpr int kMostTurn = 30;  // blur and noise turn the edges of small marks
    const double reach =
        Limited(kUnevenness * match.scale * PointLength(search_.model.size.ReferencePoint()),
                kLeastReach, kMostReach);
    const int turn = int(std::round(match.angle)) + (IsReversed(match) ? 180 : 0);
    const Placement place(match);
    double sum = 0;
    for (size_t i = 0; i < across_.size(); ++i) {
      const auto& [point, learnt] = edges_.templatePoints[i];
      const DirectedPoint sought{place(point), (learnt + turn) % 360};
      const auto edge = FindPartner(edges_.imagePoints, sought, kMostTurn, reach);
      if (!edge) continue;
      const double off = Dot(*edge - sought.at, place.turn(across_[i])) / reach;
      sum += 1 - off * off;
    }
    return sum / std::max(1.0, double(across_.size()));
  }

  void Score(GeometricMatch& match) const {
    if (search_.Mode() == kQuickSearch) {
      ScoreByPartners(edges_.imagePoints, edges_.templatePoints, match);
      // The score stays that of its partners.
      if (mix_.fit) match.edgeFitScore = scorer_.EdgeFitScore(match);
    } else {
      scorer_.Score(match);
    }
    if (mix_.correlation) correlator_.Score(match);
    if (mix_.proximity) ScoreProximity(match);
    match.score = mix_.Of(match);
  }

  void ScoreProximity(GeometricMatch& match) const {
    match.edgeProximityScore = EdgeProximityScore(edges_.imageMarks, edges_.templateMarks, match);
  }

  const Search& search_;
  const ComparedEdges& edges_;
  PartTurns turns_;
  ScoreMix mix_;
  Correlator correlator_;
  std::vector<PointDouble> across_;  // the template's edge, at each of its points
  CoverageScorer scorer_;
};

}  // namespace

Matches RefineGHTMatches(const Search& search, const std::vector<DirectedPoint>& edges,
                         Matches candidates) {
  const ComparedEdges compared(search, edges);
  const Refinement refinement(search, compared);
  Matches parts;
  const auto isWhole = [&](const GeometricMatch& part) { return refinement.IsWhole(part); };
  const auto isAll = [&] {
    return size_t(std::ranges::count_if(parts, isWhole)) >= search.matchCount;
  };
  const auto isOnWholePart = [&](const GeometricMatch& candidate) {
    return std::ranges::any_of(parts, [&](const GeometricMatch& part) {
      return isWhole(part) && search.LieTogether(part, candidate);
    });
  };
  // The others mostly need no look, and take the longest.
  const auto others = candidates.begin() + std::min(search.matchCount, candidates.size());
  for (Matches poses : {Matches(candidates.begin(), others), Matches(others, candidates.end())}) {
    std::erase_if(poses, isOnWholePart);
    if (!isAll()) refinement.Add(refinement.Refine(std::move(poses)), parts);
    if (!isAll()) refinement.Add(refinement.BestTurns(parts), parts);
  }
  Matches matches = refinement.Choose(std::move(parts));
  refinement.AddFurtherScores(matches);
  return matches;
}

}  // namespace GeometricMatching::GHT
