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

bool IsAdmitted(const Search& search, const GeometricMatch& match) {
  return match.score >= search.minimumScore && IsOcclusionAdmitted(search.setup, match);
}

struct Rivals {
  std::span<GeometricMatch> matches;
  std::span<const size_t> candidates;  // the index of each one's candidate, in rising order
};

// Brings candidates to their exact poses, scores them and chooses.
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

  // Works on the candidates from `begin` to `end`, whose rivals take their places if they are
  // better.
  void Refine(std::span<GeometricMatch> candidates, size_t begin, size_t end,
              const Rivals& rivals) const {
    const size_t work = 10'000 * edges_.templatePoints.size();
    const std::span part = candidates.subspan(begin, end - begin);
    ForEachInParallel(part, work, [&](GeometricMatch& match) {
      const bool hasRivals =
          std::ranges::binary_search(rivals.candidates, size_t(&match - candidates.data()));
      RefineOne(match, -1, hasRivals ? 100 : MostAdmittedOcclusion(search_.setup));
      if (hasRivals && !ShowsWholeEdge(match)) TakeBestTurn(match);
    });
    std::vector<size_t> open;  // the rivals that may still win
    for (size_t i = 0; i < rivals.matches.size(); ++i) {
      const size_t candidate = rivals.candidates[i];
      if (candidate >= begin && candidate < end && !ShowsWholeEdge(candidates[candidate]))
        open.push_back(i);
    }
    ForEachInParallel(open, work, [&](size_t i) {
      const float least = ScoreOfAllEdges(candidates[rivals.candidates[i]]);
      RefineOne(rivals.matches[i], least, MostOcclusionFor(least));
    });
    for (const size_t i : open) {
      const GeometricMatch& rival = rivals.matches[i];
      GeometricMatch& candidate = candidates[rivals.candidates[i]];
      if (ScoreOfAllEdges(rival) > ScoreOfAllEdges(candidate) &&
          (turns_.AreOnOnePart(candidate, rival) || !IsAdmitted(search_, candidate)))
        candidate = rival;
    }
    SetCandidateCorners(part, search_.model.size);
  }

  // The matches among refined candidates, best first.
  Matches Choose(std::span<const GeometricMatch> candidates) const {
    Matches distinct;
    for (const GeometricMatch& match : candidates) {
      if (!IsAdmitted(search_, match)) continue;
      const auto isTwin = [&](const GeometricMatch& other) {
        const bool isOtherBetter = ScoreOfAllEdges(other) >= ScoreOfAllEdges(match);
        return IsNearDuplicateMatch(other, match, search_.DuplicateDistance()) ||
               turns_.AreOnOnePart(other, match) ||
               turns_.SeesNoMore(isOtherBetter ? match : other, isOtherBetter ? other : match);
      };
      const auto isBetterTwin = [&](const GeometricMatch& other) {
        return ScoreOfAllEdges(other) >= ScoreOfAllEdges(match) && isTwin(other);
      };
      if (std::ranges::any_of(distinct, isBetterTwin)) continue;
      std::erase_if(distinct, isTwin);
      const size_t place =
          std::ranges::count_if(distinct, [&](auto& other) { return other.score >= match.score; });
      distinct.insert(distinct.begin() + place, match);
    }
    Matches inside;
    for (const GeometricMatch& match : distinct) {
      if (inside.size() == search_.matchCount) break;
      if (!turns_.IsOutside(match, [&](GeometricMatch& turned) { Sharpen(turned); }))
        inside.push_back(match);
    }
    return inside;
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
  // Gives a match up, with a ScoreOfAllEdges of 0 or at most `least`, once it cannot get above that
  // or has more occlusion than the caller can use.
  void RefineOne(GeometricMatch& match, float least, double mostOcclusion) const {
    Sharpen(match);
    const bool isQuick = search_.Mode() == kQuickSearch;
    if (isQuick) ScoreByPartners(edges_.imagePoints, edges_.templatePoints, match);
    LimitPose(search_.setup, match);
    if (!isQuick) {
      if (!scorer_.Score(match, mostOcclusion)) {
        match.score = 0, match.occlusion = 100;
        return;
      }
    } else if (mix_.fit) {
      match.edgeFitScore = scorer_.EdgeFitScore(match);  // the score stays that of its partners
    }
    MixScores(match, least);
  }

  // Moves a match to the exact pose near it, at any angle.
  void Sharpen(GeometricMatch& match) const {
    constexpr int kIterations = 5;
    constexpr double kConvergence = 0.1;
    const GHTMatchOptions& options = search_.setup.options;
    if (options.skipPoseRefinement) return;
    const bool reversed = options.contrastMode == kEitherContrast
                              ? correlator_.IsPolarityReversed(match)
                              : options.contrastMode == kReversedContrast;
    RefinePose(edges_.imagePoints, edges_.templatePoints, across_,
               reversed ? PartnerRule::kReversedDirection : PartnerRule::kSameDirection,
               kIterations, kConvergence, match);
  }

  // Works out the further scores in the mix while the match can still get above `least`.
  void MixScores(GeometricMatch& match, float least) const {
    // Until they are known, these are as high as they can be.
    if (mix_.correlation) match.correlationScore = 1000;
    if (mix_.proximity) match.edgeProximityScore = 1000;
    const auto mixScores = [&, plain = match.score] {
      match.score = plain;
      match.score = mix_.Of(match);
    };
    mixScores();
    if (ScoreOfAllEdges(match) <= least) return;
    if (mix_.correlation) correlator_.Score(match);  // the quicker one first
    mixScores();
    if (ScoreOfAllEdges(match) <= least) return;
    if (mix_.proximity) ScoreProximity(match);
    mixScores();
  }

  void ScoreProximity(GeometricMatch& match) const {
    match.edgeProximityScore = EdgeProximityScore(edges_.imageMarks, edges_.templateMarks, match);
  }

  // The votes lie some degrees apart, and what tells the turn may lie between them.
  void TakeBestTurn(GeometricMatch& match) const {
    constexpr double kLeastTurn = 2;
    GeometricMatch turned = turns_.BestTurn(match, /*admitted=*/true);
    if (std::abs(SignedAngle(turned.angle - match.angle)) < kLeastTurn ||
        !turns_.LookAlike(match, turned))
      return;
    const float least = ScoreOfAllEdges(match);
    RefineOne(turned, least, MostOcclusionFor(least));
    if (ScoreOfAllEdges(turned) > least) match = turned;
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
                         Matches candidates, std::span<const size_t> rivalOf) {
  const ComparedEdges compared(search, edges);
  const Refinement refinement(search, compared);
  const size_t count = candidates.size() - rivalOf.size();
  const std::span first = std::span(candidates).first(count);
  const Rivals rivals{std::span(candidates).subspan(count), rivalOf};
  // Mostly the leading candidates show whole parts, and then no other could take their place.
  const std::span leading = first.first(std::min(search.matchCount, count));
  refinement.Refine(first, 0, leading.size(), rivals);
  Matches matches;
  if (std::ranges::all_of(leading, ShowsWholeEdge)) matches = refinement.Choose(leading);
  if (matches.size() < search.matchCount) {
    refinement.Refine(first, leading.size(), count, rivals);
    matches = refinement.Choose(first);
  }
  refinement.AddFurtherScores(matches);
  return matches;
}

}  // namespace GeometricMatching::GHT
