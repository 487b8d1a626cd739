#include "geometricmatching/contours/analysis/correspondence.h"

#include <cfloat>

#include "geometricmatching/curves/model_curve.h"
#include "geometry/solvers/directions.h"
#include "platform/kernels/numbers.h"
#include "platform/services/runtime/status.h"

namespace GeometricMatching {
namespace {

using Points = std::span<const PointDouble>;

constexpr double kTouching = 0.01;
constexpr int kWindowSteps = 10;  // to either side of the last partner

struct Nearest {
  int64_t index = 0;
  double distance = DBL_MAX;
};

// Boxes round the halves, quarters and so on of a list. Along a contour they are tight, so a search
// opens few of them, in any unit and from any distance.
class BoxTree {
 public:
  explicit BoxTree(Points points) : points_(points), boxes_(4 * points.size() / kLeaf + 2) {
    Build(1, 0, points.size());
  }

  // The first of the nearest points. A good `guess` at its index only saves time.
  Nearest Find(PointDouble point, int64_t guess) const {
    Nearest best;
    Consider(point, guess, best);
    Search(point, 1, 0, points_.size(), best);
    return best;
  }

 private:
  static constexpr size_t kLeaf = 8;
  struct Box {
    PointDouble low{HUGE_VAL, HUGE_VAL}, high{-HUGE_VAL, -HUGE_VAL};

    void Add(const Box& other) {
      low = {std::min(low.x, other.low.x), std::min(low.y, other.low.y)};
      high = {std::max(high.x, other.high.x), std::max(high.y, other.high.y)};
    }
    double DistanceTo(PointDouble p) const {
      return PointLength(
          {std::max({0.0, low.x - p.x, p.x - high.x}), std::max({0.0, low.y - p.y, p.y - high.y})});
    }
  };

  const Box& Build(size_t node, size_t first, size_t end) {
    Box& box = boxes_[node];
    if (end - first <= kLeaf) {
      for (size_t i = first; i < end; ++i) box.Add({points_[i], points_[i]});
    } else {
      box.Add(Build(2 * node, first, (first + end) / 2));
      box.Add(Build(2 * node + 1, (first + end) / 2, end));
    }
    return box;
  }

  void Consider(PointDouble point, int64_t index, Nearest& best) const {
    const double distance = PointLength(point - points_[index]);
    if (distance < best.distance || (distance == best.distance && index < best.index))
      best = {index, distance};
  }

  void Search(PointDouble point, size_t node, size_t first, size_t end, Nearest& best) const {
    if (boxes_[node].DistanceTo(point) > best.distance) return;
    if (end - first <= kLeaf) {
      for (size_t i = first; i < end; ++i) Consider(point, i, best);
    } else {
      Search(point, 2 * node, first, (first + end) / 2, best);
      Search(point, 2 * node + 1, (first + end) / 2, end, best);
    }
  }

  Points points_;
  std::vector<Box> boxes_;  // the halves of box n are 2 n and 2 n + 1
};

Nearest NearestInWindow(Points points, PointDouble point, int64_t centre, int64_t reach) {
  Nearest best;
  int64_t index = PositiveRemainder(centre - reach, points.size());
  for (int64_t k = 0; k < 2 * reach; ++k) {
    const double distance = PointLength(point - points[index]);
    if (distance < best.distance) best = {index, distance};
    if (++index == std::ssize(points)) index = 0;
  }
  return best;
}

int SamplingStep(size_t count, double ratio) {
  int step = RoundHalfAway(1 / ratio);
  while (step > count * ratio) step /= 2;
  return std::max(step, 1);
}

// Moves the pair to the measured point nearest to its partner, on the way to `limit` and before it.
void SlideTowards(PointCorrespondence& pair, int64_t limit, Points measured, Points reference) {
  for (int64_t i = pair.measured, step = limit > i ? 1 : -1; i != limit; i += step) {
    const double distance = PointLength(measured[i] - reference[pair.reference]);
    if (distance < pair.distance) pair = {i, pair.reference, distance};
  }
}

// Of the last records with one partner the first stays; two records always do.
void CollapseEndRun(auto& records) {
  while (records.size() > 2 && records.back().reference == records.end()[-2].reference)
    records.pop_back();
}

// At the end of the reference, the measured point that lies nearest to it stays.
void TidyEnd(std::vector<PointCorrespondence>& pairs, Points measured, Points reference) {
  CollapseEndRun(pairs);
  if (pairs.size() >= 2) SlideTowards(pairs.back(), pairs.end()[-2].measured, measured, reference);
}

// The reference between two partners, the shorter way round.
class ReferenceStretch {
 public:
  ReferenceStretch(Points points, int64_t first, int64_t last)
      : points_(points),
        first_(first),
        wraps_(2 * std::abs(last - first) > std::ssize(points)),
        steps_(last - first) {
    if (wraps_) steps_ += last > first ? -std::ssize(points) : std::ssize(points);
  }

  bool wraps() const { return wraps_; }
  int64_t steps() const { return steps_; }  // signed

  PointDouble operator[](int64_t offset) const {
    const int64_t count = std::ssize(points_);
    int64_t index = first_ + offset;
    if (index < 0) index += count;
    if (index >= count) index -= count;
    return points_[index];
  }

  // Among its vertices and, but for the first, the segments to them from the list's point before.
  PointDouble NearestTo(PointDouble point) const {
    PointDouble best = (*this)[0];
    double least = SquaredLength(point - best);
    const auto consider = [&](PointDouble candidate) {
      const double squared = SquaredLength(point - candidate);
      if (squared < least) least = squared, best = candidate;
    };
    for (int64_t j = 1; j <= std::abs(steps_); ++j) {
      const int64_t offset = steps_ < 0 ? -j : j;
      const PointDouble vertex = (*this)[offset], before = (*this)[offset - 1];
      consider(vertex);
      if (vertex == before) continue;  // as where a closed trace returns to its start
      const auto [foot, t] = ProjectPointOnSegmentDirection(point, vertex, before);
      if (t >= 0 && t <= 1) consider(foot);
    }
    return best;
  }

 private:
  Points points_;
  int64_t first_;
  bool wraps_;  // passes the start of the list
  int64_t steps_;
};

// From one pair up to the next, in as many steps as the side with fewer points has.
void MeasureStretch(Points reference, Points target, const PointCorrespondence& from,
                    const PointCorrespondence& to, std::vector<LineSegment>& records) {
  const ReferenceStretch stretch(reference, from.reference, to.reference);
  const bool coincide = !stretch.wraps() && from.distance < kTouching && to.distance < kTouching;
  const int64_t count = std::min(std::abs(stretch.steps()), to.measured - from.measured);
  for (int64_t k = 0; k < count; ++k) {
    const auto share = [&](int64_t steps) { return int64_t(k * (double(steps) / count) + 0.5); };
    const PointDouble point = target[from.measured + share(to.measured - from.measured)];
    const PointDouble partner =
        coincide ? stretch[share(stretch.steps())] : stretch.NearestTo(point);
    if (!coincide && records.size() == 1 && records[0].reference == partner) records.clear();
    records.push_back(SegmentBetween(point, partner));
  }
}

// A closed contour need not end where it began: by default, extraction closes gaps of 15 pixels.
bool IsOpen(Points contour) {
  constexpr double kWidestGap = 20;  // in steps from point to point, whatever their unit
  const double step = PolylineLength(contour) / double(contour.size());
  return PointLength(contour.back() - contour.front()) > kWidestGap * step;
}

}  // namespace

std::vector<PointCorrespondence> MatchContourPoints(Points measured, Points reference,
                                                    double ratio) {
  const BoxTree tree(reference);
  const int step = SamplingStep(measured.size(), ratio);
  std::vector<PointCorrespondence> pairs;
  Nearest partner;
  bool touched = false;
  for (int64_t i = 0; i < std::ssize(measured); i += step) {
    partner = touched ? NearestInWindow(reference, measured[i], partner.index, kWindowSteps * step)
                      : tree.Find(measured[i], partner.index);
    touched |= partner.distance < kTouching;
    if (pairs.size() == 1 && pairs[0].reference == partner.index) pairs.clear();
    if (pairs.size() == 1) SlideTowards(pairs[0], i, measured, reference);
    pairs.push_back({i, partner.index, partner.distance});
  }
  TidyEnd(pairs, measured, reference);
  return pairs;
}

std::vector<PointDouble> SmoothContourPoints(Points points, uint32_t kernel) {
  ThrowUnless(kernel % 2 == 1, kContourBadSmoothingKernel);
  std::vector<PointDouble> smoothed(points.begin(), points.end());
  if (kernel > points.size()) return smoothed;
  std::vector<size_t> taps;
  for (uint32_t j = 0; j < kernel; ++j) {
    if (std::min(j, kernel - 1 - j) % 32 == 0) taps.push_back(j);
  }
  for (size_t first = 0; first + kernel <= points.size(); ++first) {
    PointDouble sum{};
    for (const size_t tap : taps) sum = sum + points[first + tap];
    smoothed[first + kernel / 2] = sum / double(taps.size());
  }
  return smoothed;
}

std::vector<LineSegment> MeasureContourDistances(Points reference, Points target,
                                                 uint32_t smoothingKernel) {
  if (smoothingKernel != 0)
    return MeasureContourDistances(SmoothContourPoints(reference, smoothingKernel), target, 0);
  ThrowUnless(!reference.empty() && !target.empty(), kInternalError);
  std::vector<PointCorrespondence> pairs = MatchContourPoints(target, reference, /*ratio=*/0.1);
  // From one end of an open reference to the other there is nothing to measure to.
  const auto isGap = [&, isOpen = IsOpen(reference)](size_t i) {
    return isOpen &&
           ReferenceStretch(reference, pairs[i - 1].reference, pairs[i].reference).wraps();
  };
  while (pairs.size() > 2 && isGap(pairs.size() - 1)) {
    pairs.pop_back();
    TidyEnd(pairs, target, reference);
  }
  std::vector<LineSegment> records;
  for (size_t i = 1; i < pairs.size(); ++i) {
    if (!isGap(i)) MeasureStretch(reference, target, pairs[i - 1], pairs[i], records);
  }
  records.push_back(
      SegmentBetween(target[pairs.back().measured], reference[pairs.back().reference]));
  CollapseEndRun(records);
  return records;
}

}  // namespace GeometricMatching
