/*
 * Searches an image for a template by position alone, from coarse to fine. SearchStartLevel takes
 * the peaks of a score map on the start level, Descend follows them down one pyramid level at a
 * time, and MatchShiftOnly then thins, centres and refines what is left at level 0. The order of
 * the candidates matters, because an earlier one claims positions that later ones can no longer
 * use.
 */
#include "patternmatching/candidates/refinement.h"
#include "patternmatching/candidates/rules.h"
#include "patternmatching/candidates/thinning.h"
#include "patternmatching/levels/pyramid.h"
#include "patternmatching/search/final_scores.h"
#include "patternmatching/search/start_level.h"

namespace PatternMatching {
namespace {

Candidates SearchStartLevel(const SearchLevel& level) {
  constexpr int kDefaultCandidates = 200;
  const Search& search = level.search;
  const int asked = search.context.candidateCount;
  const int capacity = asked > 0 ? std::min(asked, kMostCandidates) : kDefaultCandidates;
  // The minimum score is in thousandths and is halved here: 700 becomes 0.35, so a peak may score
  // lower on this level than the minimum asks.
  const StartLevelScores scores =
      ScanStartLevel(level, LevelPatterns(level), search.minimumScore * 0.5 / 1000, /*capacity=*/0);
  return ScanScoreMapPeaksU16(scores.map(), /*allowance=*/search.usesGradients() ? 1 : 0, capacity);
}

// Follows candidates on the next finer level. Each position serves only the first that reaches it.
class Descent {
 public:
  explicit Descent(const SearchLevel& level)
      : level_(level),
        pattern_(level),
        scorer_(level),
        visited_(size_t(level.image->width) * level.image->height) {}

  // With the score 0 if there is nothing to be found.
  Candidate Follow(const Candidate& coarse) {
    const Point_struct start{int(2 * coarse.x), int(2 * coarse.y)};
    const bool looksAhead = level_.search.LooksAhead(level_.index);
    Candidate best;
    bool scored = false;
    const auto visit = [&](Point_struct p) {
      // This is a proxy of std::vector<bool>, not a copy, so the assignment below marks the
      // position in visited_.
      auto visited = visited_[size_t(p.y) * level_.image->width + p.x];
      if (visited || !level_.area.Admits(p.x, p.y)) return;
      visited = true;
      // Scoring waits for the first free and admitted position and runs once for each candidate.
      // Its reach must also cover the positions ahead, as they are read without scoring again.
      if (!std::exchange(scored, true))
        scorer_.Score(pattern_, PositionsAround(level_, start, looksAhead ? 2 : 1));
      // On equal scores the position visited first stays, so the smaller x wins, then the smaller
      // y.
      if (const double score = scorer_.at(0, p); score > best.score)
        best = {float(p.x), float(p.y), score};
    };
    const RectBounds near = PositionsAround(level_, start, 1);
    for (int x = near.left; x < near.right; ++x) {
      for (int y = near.top; y < near.bottom; ++y) visit({x, y});
    }
    if (looksAhead && best.score > 0)
      std::ranges::for_each(PositionsAhead(level_, start, {int(best.x), int(best.y)}), visit);
    return best;
  }

 private:
  const SearchLevel& level_;
  LevelPatterns pattern_;
  LevelScorer scorer_;
  std::vector<bool> visited_;
};

void Descend(Candidates& candidates, const SearchLevel& level) {
  const Search& search = level.search;
  KeepCarried(candidates, CarryRule::kShifted, search.learnt.maximumLevel - level.index,
              search.requested, search.minimumScore, search.context);
  Descent descent(level);
  for (Candidate& candidate : candidates) candidate = descent.Follow(candidate);
  // The score is 0 if earlier candidates had claimed the positions, or if none was admitted or
  // scored above 0.
  std::erase_if(candidates, [](const Candidate& candidate) { return candidate.score == 0; });
  SortByScore(candidates);
}

}  // namespace

Candidates MatchShiftOnly(const Search& search) {
  const LearntTemplate& learnt = search.learnt;
  ThrowUnless(learnt.shift.has_value(), kShiftNotLearned);
  const ImagePyramid pyramid(search.image, search.templateImage, search.startLevel,
                             learnt.info.filterMode);
  Candidates candidates = SearchStartLevel({search, pyramid[search.startLevel], search.startLevel});
  // A candidate at (10, 7) on level 3 starts from (20, 14) on level 2. With start level 0 the loop
  // does not run.
  for (int level = search.startLevel - 1; level >= 0; --level)
    Descend(candidates, {search, pyramid[level], level});

  // For a template of 84 by 56 the value is 140 / 14.0 = 10.
  RemoveCloseMatches(candidates, (learnt.width + learnt.height) / 14.0);
  RemoveOverlappingMatches(candidates, search.context, learnt.width, learnt.height);
  const TemplateLevel& finest = learnt.shift->levels[0];
  for (Candidate& candidate : candidates) MoveToCentre(candidate, finest);
  RefineCandidatePositions(candidates, pyramid[0], learnt, search.context,
                           search.requested + kSpareMatches);
  FinishMatches(candidates, {search, pyramid[0], 0}, finest);
  return candidates;
}

}  // namespace PatternMatching
