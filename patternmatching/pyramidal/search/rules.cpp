/*
 * Thins out the candidates of a search between its stages. On the way to a finer level,
 * KeepCarried cuts the list to the count from CarriedCount and then drops the scores at or below a
 * threshold. At the start level, LimitRequestedMatches turns the requested matches into a number
 * of candidates, and KeepBestClusters gathers neighbours around the best candidate left, within
 * the distance from ClusterRadius. Both functions that change the list do so in place and need it
 * sorted best first.
 */
#include "patternmatching/pyramidal/search/rules.h"

#include <cmath>
#include <numbers>

#include "geometry/points.h"
#include "platform/kernels/numbers.h"

namespace PatternMatching {
namespace {

constexpr int64_t kFewest = 5;

int64_t CarriedCount(int64_t held, CarryRule rule, int64_t requested, const MatchContext4& context,
                     size_t startCapacity) {
  constexpr int64_t kPerMatch = 100, kLongList = 300;
  if (rule == CarryRule::kCoarse) return held;
  int64_t count = std::min(kPerMatch * requested, held);
  // Of 1000 held, 700 lie beyond the first 300, and 700 * 0.3 + 100.5 gives 310, where one
  // requested match alone would give 100.
  if (rule == CarryRule::kTurned && startCapacity > kLongList && held > kLongList)
    count = std::max(count, int64_t(double(held - kLongList) * 0.3 + 100.5));
  if (context.candidateDivisor != 0)
    count = int64_t(float(count) / float(context.candidateDivisor) + 0.5);
  // Whatever the divisor leaves, the requested number and at least five survive, unless fewer are
  // held.
  return std::min(held, std::max({count, requested, kFewest}));
}

// In pixels of the next finer level: on `level` itself it reaches twice as far as the settings say.
float ClusterRadius(const MatchContext4& context, const LearntTemplate& learnt, int level) {
  // Takes off half of the overlap: 50 percent gives a factor of 0.75.
  const double shrink = 1 - context.overlapPercentage / 200, pixel = 1 << std::max(level - 1, 0);
  const double side = std::min(learnt.width, learnt.height);
  const float bySize = float(side * context.clusters(learnt.kind).sideFactor * shrink / pixel);
  if (!(context.minimumDistance > 0)) return bySize;
  return std::max(float(context.minimumDistance * shrink / pixel), bySize);
}

}  // namespace

void KeepCarried(Candidates& candidates, CarryRule rule, int levelsDown, int64_t requested,
                 float minimumScore, const MatchContext4& context, size_t startCapacity) {
  if (candidates.empty()) return;
  // Up to 30 % of the samples may yet be left out.
  if (rule != CarryRule::kShifted && context.tolerateOutliers)
    minimumScore = 70 * minimumScore / 100;
  const double share = rule == CarryRule::kCoarse ? std::min(0.8, 0.5 + 0.075 * levelsDown)
                                                  : std::min(0.9, 0.625 + 0.05 * levelsDown);
  const int64_t held = std::ssize(candidates), safe = std::min(held, std::max(requested, kFewest));
  // The factor 0.9 puts the threshold below a positive score of the last protected candidate, so
  // that one and all before it stay. If 900 are requested and the 900th scores 0.101, the
  // threshold is at most 0.0909.
  const double threshold = std::min(0.9 * candidates[safe - 1].score, share * minimumScore / 1000);
  candidates.resize(CarriedCount(held, rule, requested, context, startCapacity));
  std::erase_if(candidates,
                [=](const Candidate& candidate) { return candidate.score <= threshold; });
}

int LimitRequestedMatches(int requested, const MatchContext4& context, const ImageInfo* image,
                          const LearntTemplate& learnt, int level) {
  const float apart = 1 - float(context.overlapPercentage) / 100;
  const float width = float(learnt.width), height = float(learnt.height);
  // An image of 100 x 100 pixels takes 100 templates of 10 x 10 without overlap, and 400 at 50
  // percent.
  const float fits =
      float(image->width) / (apart * width) * (float(image->height) / (apart * height));
  const float matches = float(std::min(requested, Saturate<int32_t>(fits + 0.5)));
  const float radius = apart * (std::min(width, height) / float(1 << level));
  // A cluster counts for no more candidates than a circle of this radius has pixels.
  const float perMatch = std::min(float(context.clusters(learnt.kind).size),
                                  float(std::numbers::pi * radius * radius));
  return Saturate<int32_t>(matches * 1.5f * perMatch);
}

void KeepBestClusters(Candidates& candidates, int requested, const MatchContext4& context,
                      const LearntTemplate& learnt, int level) {
  const ClusterSettings& settings = context.clusters(learnt.kind);
  const float radius = ClusterRadius(context, learnt, level);
  const double perMatch = settings.perMatch + 1 - context.overlapPercentage / 200;
  Candidates kept;
  for (int clusters = Saturate<int32_t>(requested * perMatch + settings.extra);
       clusters > 0 && !candidates.empty(); --clusters) {
    // A copy, since adding to `kept` may move its elements.
    const Candidate best = kept.emplace_back(candidates.front());
    int room = std::max(settings.size, 1) - 1;
    size_t left = 0;
    for (const Candidate& other : std::span(candidates).subspan(1)) {
      if (!(PointLength({other.x - best.x, other.y - best.y}) < radius)) {
        // Closes the gaps in place, as `left` stays behind the element being read. Near candidates
        // for which there is no room go into neither list and are dropped.
        candidates[left++] = other;
      } else if (room > 0) {
        kept.push_back(other);
        --room;
      }
    }
    candidates.resize(left);
  }
  // Candidates still left belong to no cluster and go here. The kept ones are ordered only within
  // their cluster, hence the sort.
  candidates = std::move(kept);
  SortByScore(candidates);
}

}  // namespace PatternMatching
