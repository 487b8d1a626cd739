// The search for a circle or an ellipse along a rim with chips or burrs. Midway between the rim and
// a chip lies a shape that has both within the radius, and a search for the most inliers takes it.
#pragma once

#include "geometry/fits/consensus.h"

// Looks for the shape that most of the points lie close to. A Search has, besides what
// FindConsensus needs:
//   kLeastClose      the least share of all points, without a sample, that is close to a rim
template <class Search>
class RimSearch {
 public:
  using Shape = typename Search::Shape;

  // The points are in random order. `close` is the search with the radius of Closeness.
  RimSearch(const PointSet& points, const Search& search, const Search& close)
      : set_(points), points_(points.points), search_(search), close_(close) {}

  // Chips mostly lie together: then the points outside some arc are all of the rim. Others are left
  // to chance.
  std::optional<Shape> Run() {
    constexpr size_t kArcs = 10;
    constexpr int32_t kTrials = 50;
    const std::vector<PointDouble> ring = TwiceRoundTheRim();
    for (size_t i = 0; i < kArcs; ++i)
      Try(FittedTo<Search>(
          std::span(ring).subspan(i * points_.size() / kArcs, points_.size() * 3 / 5)));
    if (IsRim()) return best_;

    PointSet inliers = set_;
    best_.reset();
    loss_ = double(points_.size());
    Try(FindConsensus(inliers, kTrials, close_));
    return IsRim() ? best_ : std::nullopt;
  }

 private:
  std::vector<PointDouble> TwiceRoundTheRim() const {
    const PointDouble middle = CentroidOf(points_);
    std::vector<std::pair<double, PointDouble>> byAngle;
    byAngle.reserve(points_.size());
    for (const PointDouble p : points_)
      byAngle.emplace_back(std::atan2(p.y - middle.y, p.x - middle.x), p);
    std::ranges::sort(byAngle, {}, [](const auto& entry) { return entry.first; });
    std::vector<PointDouble> ring;
    ring.reserve(2 * points_.size());
    for (int round = 0; round < 2; ++round)
      for (const auto& entry : byAngle) ring.push_back(entry.second);
    return ring;
  }

  // Keeps the shape if it has less loss than the best. The loss is a sum of squared distances in
  // which a point that is not close counts for 1; the number of close points does not tell a rim
  // from a shape that leans towards a chip.
  bool Try(const std::optional<Shape>& shape) {
    if (!shape) return false;
    const double unit = close_.radius * close_.radius;
    double loss = 0;
    for (size_t i = 0; i < points_.size() && loss < loss_; ++i)
      loss += std::min(1.0, shape->SquaredDistance(points_[i]) / unit);
    if (!(loss < loss_)) return false;
    best_ = shape;
    loss_ = loss;
    return true;
  }

  // Before it judges the best shape, it fits it to its close points as long as that lessens the
  // loss.
  bool IsRim() {
    if (!best_) return false;
    std::vector<PointDouble> close;
    do {
      close.clear();
      std::ranges::copy_if(points_, std::back_inserter(close),
                           [&](PointDouble p) { return close_.IsInlier(*best_, p); });
    } while (Try(FittedTo<Search>(close)));
    const auto inliers =
        std::ranges::count_if(points_, [&](PointDouble p) { return search_.IsInlier(*best_, p); });
    // A shape is close to as many points as it takes to give it, whatever they are. A chip has an
    // edge, so hardly any other points are within the radius; lobes leave the shape gradually.
    const double confirming = double(close.size()) - Search::kSampleSize;
    return confirming >= Search::kLeastClose * double(points_.size() - Search::kSampleSize) &&
           double(close.size()) >= 0.95 * double(inliers);
  }

  const PointSet& set_;
  const std::span<const PointDouble> points_;
  const Search &search_, &close_;
  std::optional<Shape> best_;
  double loss_ = double(points_.size()) / 2;  // more is not worth a closer look
};

// Where the inliers that a first search left in `set` do not lie close to one shape, looks for a
// rim. If there is one, `set` gets its inliers among all `points`.
template <class Search>
std::optional<typename Search::Shape> FindRim(PointSet& set, const PointSet& points,
                                              const Search& search) {
  if (set.size() <= Search::kSampleSize) return {};
  Search close = search;
  close.radius *= Closeness::kRadius;
  const auto fitted = Search::Fitted(set.points);
  const auto closePoints =
      std::ranges::count_if(set.points, [&](PointDouble p) { return close.IsInlier(fitted, p); });
  if (!Closeness{size_t(closePoints), set.size(), points.size()}.IsDoubtful()) return {};

  // Every n-th of many points tells as much, and leaves out no part of the rim.
  constexpr size_t kEnough = 256;
  const size_t step = (points.size() + kEnough - 1) / kEnough;
  PointSet some = points;
  for (size_t i = 0; i * step < points.size(); ++i) some.Swap(i, i * step);
  some.Truncate((points.size() + step - 1) / step);
  some.Shuffle();
  const auto rim = RimSearch<Search>(some, search, close).Run();
  if (!rim) return {};
  set = points;
  set.KeepIf([&](PointDouble p) { return search.IsInlier(*rim, p); });
  return rim;
}
