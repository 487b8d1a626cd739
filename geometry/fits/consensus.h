// The search for a circle or an ellipse among outliers: shapes through a few random points compete
// for the largest share of all points.
#pragma once

#include <array>
#include <optional>

#include "geometry/fits/point_set.h"
#include "platform/services/runtime/status.h"

// The least score that a fit among outliers is asked for, as a fraction.
inline constexpr double kLeastRobustScore = 0.01;

// The caller's budget, at least 20, but no more than there are different samples.
inline int32_t TrialCount(int32_t budget, size_t count, size_t sampleSize) {
  double samples = 1;
  for (size_t i = 0; i < sampleSize; ++i) samples = samples * double(count - i) / double(i + 1);
  return int32_t(std::min<double>(samples, std::max(budget, 20)));
}

// N of at least N points, none of them twice.
template <size_t N>
std::array<PointDouble, N> DrawSample(std::span<const PointDouble> points,
                                      RandomPositions& random) {
  std::array<PointDouble, N> sample;
  size_t taken[N];
  for (size_t i = 0; i < N; ++i) {
    do taken[i] = random.Next();
    while (std::find(taken, taken + i, taken[i]) != taken + i);
    sample[i] = points[taken[i]];
  }
  return sample;
}

// The shape of least squares, or nothing when there is none.
template <class Search>
std::optional<typename Search::Shape> FittedTo(std::span<const PointDouble> points) {
  std::optional<typename Search::Shape> shape;
  if (points.size() > Search::kSampleSize) (void)StatusOf([&] { shape = Search::Fitted(points); });
  return shape;
}

// Whether all points are inliers of the shape fitted to them, and the worst does not stand out
// among the others. Few points give way to one that does, so it is held against a shape without it.
template <class Search>
bool BelongsToAll(const typename Search::Shape& shape, std::vector<PointDouble> points,
                  const Search& search) {
  const size_t worst = ResidualsOf(shape, points).worst;
  const double distance = std::sqrt(shape.SquaredDistance(points[worst]));
  if (distance < Closeness::kRadius * search.radius) return true;
  if (!(distance < search.radius)) return false;
  const PointDouble aside = points[worst];
  points.erase(points.begin() + worst);
  const auto toOthers = FittedTo<Search>(points);
  return !toOthers ||
         toOthers->SquaredDistance(aside) <= OutlierLimit(SquaredDistances(*toOthers, points));
}

// Leaves the inliers of the best shape in `set`, shuffled. A Search has:
//   Shape, kSampleSize
//   radius                 within which a point is an inlier
//   Through(sample)         a shape, or nothing for a degenerate sample
//   Fitted(points)          the shape of least squares; throws when there is none
//   IsInlier(shape, point)
//   kLeastInWindow          the inliers below which a shape is dropped at once
//   EnoughAt(trial)         the share of inliers that ends the search before this trial
//
// A shape first meets a window of the points, and the others only if it does well there. If not,
// its share of the window counts, until a shape that has met all points leads. Results depend on
// the two shares.
//
// `onlyOutliers` is that of FitLineImpl. The shape fitted to all points is the best then if they
// are its inliers and none stands out, and `set` stays as it is: on a rim that is out of round, a
// shape through a few points leans and loses others.
template <class Search>
std::optional<typename Search::Shape> FindConsensus(PointSet& set, int32_t trials,
                                                    const Search& search,
                                                    bool onlyOutliers = false) {
  if (onlyOutliers) {
    const auto toAll = FittedTo<Search>(set.points);
    if (toAll && BelongsToAll(*toAll, set.points, search)) return toAll;
  }
  constexpr double kWindowShare = 0.3, kPromisingShare = 0.48;
  RandomPositions random = set.Shuffle();
  const size_t count = set.size(), window = size_t(std::max(kWindowShare * double(count), 1.0));
  const auto countInliers = [&](const auto& shape, size_t first, size_t length) {
    size_t inliers = 0;
    for (size_t i = first % count; length > 0; --length, i = i + 1 < count ? i + 1 : 0)
      inliers += search.IsInlier(shape, set.points[i]);
    return inliers;
  };

  std::optional<typename Search::Shape> best;
  double bestShare = -1;
  bool bestMetAll = false;
  for (int32_t trial = 0; trial < trials && bestShare < search.EnoughAt(trial); ++trial) {
    const auto shape = search.Through(DrawSample<Search::kSampleSize>(set.points, random));
    if (!shape) continue;
    const size_t first = random.Next();
    const size_t inWindow = countInliers(*shape, first, window);
    if (inWindow < Search::kLeastInWindow) continue;

    double share = double(inWindow) / double(window);
    const bool promising = share >= kPromisingShare;
    if (promising) {
      const size_t inOthers = countInliers(*shape, first + window, count - window);
      share = double(inWindow + inOthers) / double(count);
    }
    if (share > bestShare && (promising || !bestMetAll)) {
      best = shape;
      bestShare = share;
      bestMetAll = promising;
    }
  }
  if (best) set.KeepIf([&](PointDouble p) { return search.IsInlier(*best, p); });
  return best;
}
