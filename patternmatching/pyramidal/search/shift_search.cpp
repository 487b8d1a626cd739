/*
 * Finds a template that is shifted but not turned. MatchShiftOnly takes the peaks of a coarse
 * level's score map as candidates and lets Descend carry them down one level at a time to level 0.
 * On each level a Descent first scores the surroundings of all candidates in parallel, and then
 * follows the candidates one after another, best first, so that no two of them end at one
 * position. What is left at level 0 is thinned out, moved to the template's centre, refined and
 * given its final scores.
 */
#include <array>

#include "frame/parallel.h"
#include "patternmatching/candidates/thinning.h"
#include "patternmatching/levels/pyramid.h"
#include "patternmatching/pyramidal/search/final_scores.h"
#include "patternmatching/pyramidal/search/overlaps.h"
#include "patternmatching/pyramidal/search/refinement.h"
#include "patternmatching/pyramidal/search/rules.h"
#include "patternmatching/pyramidal/search/start_level.h"
#include "platform/services/regions/rectangles.h"

namespace PatternMatching {
namespace {

Candidates SearchStartLevel(const SearchLevel& level) {
  constexpr int kDefaultCandidates = 200;
  const Search& search = level.search;
  const int asked = search.context.candidateCount;
  const int capacity = asked > 0 ? std::min(asked, kMostCandidates) : kDefaultCandidates;
  // The map takes scores above half of the minimum: 800 gives a threshold of 0.4. Capacity 0 means
  // that no poses are collected, as the candidates come from the peaks of the map.
  const StartLevelScores scores =
      ScanStartLevel(level, LevelPatterns(level), search.minimumScore * 0.5 / 1000, /*capacity=*/0);
  return ScanScoreMapPeaksU16(scores.map(), /*allowance=*/search.usesGradients() ? 1 : 0, capacity);
}

// Follows candidates on the next finer level. Each position serves only the first that reaches it,
// so they go in turn. Scoring, which is nearly all of the work, is done before, on all cores.
class Descent {
 public:
  // `level` is kept by reference and must outlive the object, whereas `candidates` is read only
  // here.
  Descent(const SearchLevel& level, const Candidates& candidates)
      : level_(level),
        reach_(level.search.LooksAhead(level.index) ? kFarthest : 1),
        scores_(candidates.size()),
        visited_(size_t(level.image->width) * level.image->height) {
    const LevelPatterns pattern(level);
    const size_t samplesOfCandidate =
        pattern[0].level->sampleCount * std::tuple_size_v<PositionScores>;
    const auto score = [&](LevelScorer& scorer, int begin, int end) {
      // Each thread writes only the scores of its own candidates, so no lock is needed.
      for (int i = begin; i < end; ++i) {
        const RectBounds around = PositionsAround(level, StartOf(candidates[i]), reach_);
        if (IsEmpty(around)) continue;
        scorer.Score(pattern, around);
        double* next = scores_[i].data();
        // Packed without gaps: where the image's edge leaves 4 of 5 columns, a row takes 4
        // entries. Follow computes its index in the same way.
        for (int y = around.top; y < around.bottom; ++y) {
          for (int x = around.left; x < around.right; ++x) *next++ = scorer.at(0, {x, y});
        }
      }
    };
    ParallelRowsIn([&] { return LevelScorer(level); }, int(candidates.size()), samplesOfCandidate,
                   score, WorkClass::kMatching);
  }

  // `index` is the candidate's. With the score 0 if there is nothing to be found.
  Candidate Follow(const Candidate& candidate, size_t index) {
    const Point_struct start = StartOf(candidate);
    const RectBounds scored = PositionsAround(level_, start, reach_);
    Candidate best;
    const auto visit = [&](Point_struct p) {
      // An element of vector<bool> is a proxy, so the assignment below sets the flag in `visited_`
      // itself, although `visited` looks like a copy.
      auto visited = visited_[size_t(p.y) * level_.image->width + p.x];
      if (visited || !level_.area.Admits(p.x, p.y)) return;
      visited = true;
      const int i = (p.y - scored.top) * (scored.right - scored.left) + p.x - scored.left;
      // Of equal scores the first visited wins. A position is used up even if its score is no
      // better, so a later candidate that meets only such positions ends with the score 0.
      if (const double score = scores_[index][i]; score > best.score)
        best = {float(p.x), float(p.y), score};
    };
    const RectBounds near = PositionsAround(level_, start, 1);
    for (int x = near.left; x < near.right; ++x) {
      for (int y = near.top; y < near.bottom; ++y) visit({x, y});
    }
    // These positions must lie within `scored`, or the index computed in `visit` would miss the
    // candidate's scores.
    if (reach_ > 1 && best.score > 0)
      std::ranges::for_each(PositionsAhead(level_, start, {int(best.x), int(best.y)}), visit);
    return best;
  }

 private:
  static constexpr int kFarthest = 2;
  // Of the positions around a start that lie within the level's bounds, row by row.
  using PositionScores = std::array<double, (2 * kFarthest + 1) * (2 * kFarthest + 1)>;

  static Point_struct StartOf(const Candidate& candidate) {
    return {int(candidate.x), int(candidate.y)};
  }

  const SearchLevel& level_;
  int reach_;
  std::vector<PositionScores> scores_;  // by candidate
  std::vector<bool> visited_;
};

void Descend(Candidates& candidates, const SearchLevel& level) {
  const Search& search = level.search;
  // Works on the scores of the coarser level, before the candidates move.
  KeepCarried(candidates, CarryRule::kShifted, search.learnt.maximumLevel - level.index,
              search.requested, search.minimumScore, search.context);
  const std::vector<TemplateLevel>& boxes = search.learnt.shift->levels;
  // From a box 5 wide to one 11 wide, x = 10 becomes 2 * (10 - 2) + 5 = 21.
  for (Candidate& candidate : candidates)
    MoveToFinerLevel(candidate, boxes[level.index + 1], boxes[level.index]);
  Descent descent(level, candidates);
  // Only entry `i` is overwritten, after it has been read, so the later candidates are still those
  // that were scored.
  for (size_t i = 0; i < candidates.size(); ++i) candidates[i] = descent.Follow(candidates[i], i);
  std::erase_if(candidates, [](const Candidate& candidate) { return candidate.score == 0; });
  // The next KeepCarried needs the best first, and so does the order in which the next Descent
  // hands out positions.
  SortByScore(candidates);
}

}  // namespace

Candidates MatchShiftOnly(const Search& search) {
  const LearntTemplate& learnt = search.learnt;
  ThrowUnless(learnt.shift.has_value(), kShiftNotLearned);
  const ImagePyramid pyramid(search.image, search.templateImage, search.startLevel,
                             learnt.info.filterMode);
  Candidates candidates = SearchStartLevel({search, pyramid[search.startLevel], search.startLevel});
  // Does nothing if the search starts on level 0.
  for (int level = search.startLevel - 1; level >= 0; --level)
    Descend(candidates, {search, pyramid[level], level});

  // A length that limits a squared distance, so only matches a few pixels apart are meant.
  RemoveCloseMatches(candidates, (learnt.width + learnt.height) / 14.0);
  // Up to here the positions are middle pixels of the box, and MoveToCentre then turns them into
  // the template's centre.
  RemoveOverlappingMatches(candidates, search.context, learnt.width, learnt.height);
  const TemplateLevel& finest = learnt.shift->levels[0];
  for (Candidate& candidate : candidates) MoveToCentre(candidate, learnt, finest);
  RefineCandidatePositions(candidates, pyramid[0], learnt, search.context,
                           search.requested + kSpareMatches);
  FinishMatches(candidates, {search, pyramid[0], 0}, finest);
  return candidates;
}

}  // namespace PatternMatching
