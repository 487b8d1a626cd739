/*
 * Refines turned candidates on one pyramid level by trying nearby positions and degrees.
 * Candidates at the same position form a group, for which the scorer fills one field of scores
 * over the union of their degrees. Each candidate then picks its best pose from that field within
 * its own reach. Groups run in parallel, and the list is cleaned and sorted only after they have
 * finished.
 */
#include "patternmatching/pyramidal/search/angle_search.h"

#include <cfloat>
#include <map>

#include "frame/parallel.h"
#include "patternmatching/pyramidal/search/level_scorer.h"
#include "platform/services/regions/rectangles.h"

namespace PatternMatching {
namespace {

// The candidates of one position, which share the work on the image and on each degree.
using Group = std::vector<Candidate*>;

std::vector<Group> GroupByPosition(Candidates& candidates) {
  std::map<std::pair<float, float>, size_t> indices;
  std::vector<Group> groups;
  for (Candidate& candidate : candidates) {
    const auto [entry, isNew] = indices.try_emplace({candidate.x, candidate.y}, groups.size());
    if (isNew) groups.emplace_back();
    // The groups point into `candidates`, which must therefore not be resized or sorted while they
    // are in use.
    groups[entry->second].push_back(&candidate);
  }
  return groups;
}

std::vector<int> DegreesAround(const Group& group, const Search& search, int reach) {
  std::vector<int> degrees;
  for (const Candidate* candidate : group) {
    const int middle = int(candidate->angle);
    for (int degree = std::max(middle - reach, 0); degree <= std::min(middle + reach, 360);
         ++degree) {
      if (search.context.IsDegreeSearched(degree) &&
          search.learnt.rotation->entryOfDegree[degree] != 0)
        degrees.push_back(degree);
    }
  }
  // Neighbouring candidates overlap: 10 and 12 with a reach of 2 give 8 to 14, seven degrees
  // instead of ten. Ascending order also lets the lowest degree win ties in BestPoseAround.
  std::ranges::sort(degrees);
  degrees.erase(std::unique(degrees.begin(), degrees.end()), degrees.end());
  return degrees;
}

// With the score 0 if there is none. Among equal scores the lowest column, row and degree wins, but
// never a position ahead.
Candidate BestPoseAround(const Candidate& candidate, const SearchLevel& level, const Reach& reach,
                         const std::vector<int>& degrees, const LevelScorer& scorer) {
  Candidate best;
  const auto visit = [&](Point_struct p) {
    for (size_t i = 0; i < degrees.size(); ++i) {
      // The list serves the whole group, so it may hold degrees beyond this candidate's reach.
      // They are skipped, not removed, because i is also the pattern's index in the scorer.
      if (std::abs(degrees[i] - int(candidate.angle)) > reach.degrees) continue;
      if (const double score = scorer.at(i, p); score - best.score > DBL_EPSILON)
        best = {float(p.x), float(p.y), score, double(degrees[i])};
    }
  };
  const Point_struct start{int(candidate.x), int(candidate.y)};
  const RectBounds near = PositionsAround(level, start, reach.pixels);
  for (int x = near.left; x < near.right; ++x) {
    for (int y = near.top; y < near.bottom; ++y) visit({x, y});
  }
  // The positions ahead are fixed before the first visit, so a better one among them does not
  // extend the search further. If the best position is the start, there are none.
  if (reach.looksAhead && best.score > 0)
    std::ranges::for_each(PositionsAhead(level, start, {int(best.x), int(best.y)}), visit);
  return best;
}

void SearchAroundGroup(const Group& group, const SearchLevel& level, const Reach& reach,
                       LevelScorer& scorer) {
  const Point_struct start{int(group[0]->x), int(group[0]->y)};
  // The extra pixel makes room for the positions ahead: with a reach of 1, a best column at +1
  // leads to +2.
  const RectBounds positions = PositionsAround(level, start, reach.pixels + reach.looksAhead);
  const LevelPatterns patterns(level, DegreesAround(group, level.search, reach.degrees));
  // If scoring is skipped, the scorer still holds an earlier group's scores. They are not read,
  // since BestPoseAround then has no position or no degree to visit.
  if (!IsEmpty(positions) && patterns.size() > 0) scorer.Score(patterns, positions);
  for (Candidate* candidate : group)
    *candidate = BestPoseAround(*candidate, level, reach, patterns.degrees(), scorer);
}

}  // namespace

void SearchAroundCandidates(Candidates& candidates, const SearchLevel& level, const Reach& reach) {
  const std::vector<Group> groups = GroupByPosition(candidates);
  const auto search = [&](LevelScorer& scorer, int begin, int end) {
    for (int i = begin; i < end; ++i) SearchAroundGroup(groups[i], level, reach, scorer);
  };
  constexpr size_t kBytesPerPixelAndDegree = 16;
  const TemplateLevel& unturned = level.search.learnt.rotation->levels[level.index][0];
  const size_t bytesEach =
      kBytesPerPixelAndDegree * unturned.width * unturned.height * (2 * reach.degrees + 1);
  ParallelRowsIn([&] { return LevelScorer(level); }, int(groups.size()), bytesEach, search,
                 WorkClass::kMatching);
  // An exact comparison is enough: a pose is accepted only if it beats 0 by more than DBL_EPSILON.
  std::erase_if(candidates, [](const Candidate& candidate) { return candidate.score == 0; });
  SortByScore(candidates);
}

}  // namespace PatternMatching
