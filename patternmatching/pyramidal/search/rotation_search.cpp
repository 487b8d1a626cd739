#include <functional>
#include <map>

#include "patternmatching/candidates/thinning.h"
#include "patternmatching/levels/pyramid.h"
#include "patternmatching/pyramidal/search/angle_search.h"
#include "patternmatching/pyramidal/search/final_scores.h"
#include "patternmatching/pyramidal/search/overlaps.h"
#include "patternmatching/pyramidal/search/refinement.h"
#include "patternmatching/pyramidal/search/rules.h"
#include "patternmatching/pyramidal/search/start_level.h"

namespace PatternMatching {
namespace {

std::vector<int> CoarseDegrees(const Search& search) {
  const RotationLevels& rotation = *search.learnt.rotation;
  const auto folded = [](int degree) { return degree < 0 ? degree + 360 : degree; };
  std::vector<int> degrees =
      search.context.CoarseDegrees({folded(rotation.range.lower), folded(rotation.range.upper)});
  std::erase_if(degrees, [&](int degree) { return rotation.entryOfDegree[degree] == 0; });
  if (!degrees.empty() && degrees.front() == 0) std::erase(degrees, 360);
  return degrees;
}

// Whether whole degrees are left to the level after the start level, with a wider reach there. The
// template may be too small on the start level to tell them apart.
bool DefersAngles(const Search& search) {
  constexpr int kSmallSide = 8;
  if (search.startLevel >= search.learnt.maximumLevel) return true;
  int side = std::min(search.learnt.width, search.learnt.height);
  for (int level = 0; level < search.startLevel; ++level)
    side = side / 2 + side / 2 % 2;  // to even numbers, unlike the levels themselves
  return search.context.coarseAngleStep / 2 >= 2 && side <= kSmallSide;
}

// Many poses of a few places can fill the list. So the best peaks away from all of them join it.
void AddFurtherPeaks(Candidates& poses, const StartLevelScores& scores, size_t limit) {
  const int step = scores.width + 2;  // with a margin around all positions
  std::vector<bool> isTaken(size_t(step) * (scores.height + 2));
  const auto cellOf = [=](const Candidate& pose) {
    return (size_t(pose.y) + 1) * step + size_t(pose.x) + 1;
  };
  for (const Candidate& pose : poses) {
    for (const size_t row : {cellOf(pose) - step, cellOf(pose), cellOf(pose) + step})
      std::fill_n(isTaken.begin() + (row - 1), 3, true);
  }
  for (Candidate peak : ScanScoreMapPeaksU16(scores.map(), /*allowance=*/0, limit)) {
    if (isTaken[cellOf(peak)]) continue;
    peak.angle = scores.DegreesAt(int(peak.x), int(peak.y));
    poses.push_back(peak);
  }
  SortByScore(poses);
}

// The best coarse angles at the peaks of the best scores.
Candidates SearchStartLevel(const SearchLevel& level, size_t capacity) {
  constexpr int kLargerNeighbours = 2;
  constexpr size_t kFurtherPeaks = 100, kFurtherPeaksPerMatch = 3;  // more take longer
  const Search& search = level.search;
  float threshold = float(search.minimumScore * 0.5 / 1000);
  // Up to 30 % of the samples may yet be left out.
  if (search.usesGradients() && search.context.tolerateOutliers) threshold = 70 * threshold / 100;

  StartLevelScores scores =
      ScanStartLevel(level, {level, CoarseDegrees(search)}, threshold, 2 * capacity);
  std::erase_if(scores.poses, [&](const Candidate& pose) {
    return !IsPeak(scores.map(), int(pose.x), int(pose.y), kLargerNeighbours);
  });
  scores.poses.resize(std::min(scores.poses.size(), capacity));
  const size_t furtherPeaks = kFurtherPeaks + kFurtherPeaksPerMatch * size_t(search.requested - 1);
  AddFurtherPeaks(scores.poses, scores, std::min(furtherPeaks, capacity));
  return std::move(scores.poses);
}

const TemplateLevel& BoxOf(const Candidate& candidate, const LearntTemplate& learnt, int level) {
  const RotationLevels& rotation = *learnt.rotation;
  return rotation.levels[level][rotation.entryOfDegree[int(candidate.angle)]];
}

// What a search carries from level to level.
struct Plan {
  size_t capacity;  // the most candidates of the start level, further peaks aside
  int64_t wanted;   // the number of matches for which candidates are kept
};

void Descend(Candidates& candidates, const SearchLevel& level, const Plan& plan, bool seeksAngles) {
  const Search& search = level.search;
  // Grey values count the levels from the start, even if the template has higher ones.
  const int highest = search.usesGradients() ? search.learnt.maximumLevel : search.startLevel;
  KeepCarried(candidates, seeksAngles ? CarryRule::kCoarse : CarryRule::kTurned,
              highest - level.index, plan.wanted, search.minimumScore, search.context,
              plan.capacity);
  for (Candidate& candidate : candidates) {
    MoveToFinerLevel(candidate, BoxOf(candidate, search.learnt, level.index + 1),
                     BoxOf(candidate, search.learnt, level.index));
  }
  SearchAroundCandidates(candidates, level,
                         seeksAngles ? Reach{2, search.context.angleStep() / 2, false}
                                     : Reach{1, 1, search.LooksAhead(level.index)});
  RemoveDuplicateAngleMatches(candidates);
}

// The highest level below the start that shows details of the template, or 0.
int DetailedLevel(const Search& search) {
  constexpr int kDetailedSide = 40;
  const int side = std::min(search.learnt.width, search.learnt.height);
  int level = std::max(search.startLevel - 1, 0);
  while (level > 0 && side >> level < kDetailedSide) --level;
  return level;
}

// Without details a round part looks much the same at any angle, and it is chance which angles get
// this far. So the best places are tried at all of them: first in steps, then around the best ones.
void TurnBestPlaces(Candidates& candidates, const SearchLevel& level) {
  constexpr int kReach = 4, kStep = 2 * kReach + 1, kAnglesPerPlace = 2;
  constexpr double kNearlyAsGood = 0.9;
  // Of the minimum score: a good match can score this little at a wrong angle. A lower share costs
  // searches in vain more time.
  constexpr double kShareAtWrongAngle = 0.63;
  const Search& search = level.search;
  const double apart =
      std::min(search.learnt.width, search.learnt.height) / 4.0 / (1 << level.index);
  Candidates places = candidates;
  RemoveCloseMatches(places, apart * apart, search.requested);
  const double least = kShareAtWrongAngle * search.minimumScore / 1000;
  std::erase_if(places, [=](const Candidate& place) { return place.score < least; });
  if (places.empty()) return;

  Candidates turned;
  for (const Candidate& place : places) {
    for (int angle = kReach; angle < 360; angle += kStep)
      turned.push_back({place.x, place.y, 0, double(angle)});
  }
  const auto placeOf = [cell = 0.7 * apart](const Candidate& pose) {
    return std::pair{int(pose.x / cell), int(pose.y / cell)};  // its diagonal is too short for two
  };
  std::map<std::pair<int, int>, Candidates> tried;  // the best first
  const auto isWorthTurning = [&](const Candidate& pose) {
    Candidates& better = tried[placeOf(pose)];
    const bool isBesideBetter = std::ranges::any_of(better, [&](const Candidate& other) {
      return std::abs(std::remainder(other.angle - pose.angle, 360)) <= kStep;
    });
    better.push_back(pose);
    return !isBesideBetter && pose.score >= kNearlyAsGood * better[0].score;
  };
  SearchAroundCandidates(turned, level, {1, 0, false});
  std::erase_if(turned, std::not_fn(isWorthTurning));
  SearchAroundCandidates(turned, level, {1, kReach, false});

  std::map<std::pair<int, int>, int> kept;
  std::erase_if(turned,
                [&](const Candidate& pose) { return ++kept[placeOf(pose)] > kAnglesPerPlace; });
  candidates.insert(candidates.end(), turned.begin(), turned.end());
  SortByScore(candidates);
  RemoveDuplicateAngleMatches(candidates);
}

void Finish(Candidates& candidates, const SearchLevel& level, int64_t wanted) {
  const MatchContext4& context = level.search.context;
  const LearntTemplate& learnt = level.search.learnt;
  // A length that limits a squared distance, so only matches a few pixels apart are meant.
  const float closeness = float(std::min(learnt.width, learnt.height)) / 14;
  RemoveCloseMatches(candidates, closeness * (1 - context.overlapPercentage / 100));
  RemoveOverlappingMatches(candidates, context, learnt.width, learnt.height);
  for (Candidate& candidate : candidates)
    MoveToCentre(candidate, learnt, BoxOf(candidate, learnt, 0));
  RefineRotatedCandidates(candidates, level.image, learnt, context, wanted + kSpareMatches);
  FinishMatches(candidates, level, learnt.rotation->levels[0][0]);
}

}  // namespace

Candidates MatchRotated(const Search& search) {
  constexpr int kDefaultCandidates = 300;
  const LearntTemplate& learnt = search.learnt;
  const MatchContext4& context = search.context;
  const int start = search.startLevel;
  ThrowUnless(learnt.rotation.has_value(), kRotationNotLearned);
  ThrowUnless(start >= learnt.initialLevel, kBadPyramidLevel);
  const ImagePyramid pyramid(search.image, search.templateImage, start, learnt.info.filterMode);

  // With a derived number of candidates, they are also kept in clusters, a few for each place. By
  // itself that number is too small for the few matches that are sought in a busy image.
  const bool clustered = context.candidateCount < 0, defersAngles = DefersAngles(search);
  const int count =
      clustered
          ? std::max(LimitRequestedMatches(search.requested, context, search.image, learnt, start),
                     kDefaultCandidates)
          : context.candidateCount;
  Plan plan{size_t(count > 0 ? std::min(count, kMostCandidates) : kDefaultCandidates),
            search.requested};
  if (clustered)
    plan.wanted = std::max<int64_t>(plan.wanted + context.clusters(learnt.kind).extra, 1);

  const SearchLevel coarsest(search, pyramid[start], start);
  Candidates candidates = SearchStartLevel(coarsest, plan.capacity);
  if (!defersAngles) {
    KeepCarried(candidates, CarryRule::kCoarse, learnt.maximumLevel - start, plan.wanted,
                search.minimumScore, context);
    SearchAroundCandidates(candidates, coarsest, {0, context.angleStep() / 2, false});
  }
  if (clustered && start > 0)
    KeepBestClusters(candidates, search.requested, context, learnt, start);
  for (int level = start - 1; level >= 0; --level) {
    const SearchLevel next(search, pyramid[level], level);
    Descend(candidates, next, plan, defersAngles && level == start - 1);
    if (level == DetailedLevel(search)) TurnBestPlaces(candidates, next);
  }
  Finish(candidates, {search, pyramid[0], 0}, plan.wanted);
  return candidates;
}

}  // namespace PatternMatching
