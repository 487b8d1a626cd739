#include "geometry/fits/line_consensus.h"

#include <memory>

#include "geometry/fits/line_model.h"
#include "platform/kernels/kernel.h"

namespace {

// Coordinates apart, as vector code reads them.
class Columns {
 public:
  explicit Columns(std::span<const PointDouble> points)
      : size_(points.size()), values_(new double[2 * size_]) {
    std::ranges::transform(points, values_.get(), &PointDouble::x);
    std::ranges::transform(points, values_.get() + size_, &PointDouble::y);
  }
  size_t size() const { return size_; }
  const double* x() const { return values_.get(); }
  const double* y() const { return values_.get() + size_; }
  PointDouble operator[](size_t i) const { return {x()[i], y()[i]}; }

 private:
  size_t size_;
  std::unique_ptr<double[]> values_;
};

KERNEL_INLINE size_t CountLineInliers(const LineModel& line, const Columns& points, size_t begin,
                                      size_t end, double radius) {
  const double *x = points.x(), *y = points.y();
  size_t count = 0;
  for (size_t i = begin; i < end; ++i) count += line.Distance({x[i], y[i]}) < radius;
  return count;
}

// Lines through random pairs of points, each with the inliers that it has. It meets all points only
// if it does well in a window of them, or as well as the best line so far does in all: where most
// points are strays, no line does well. Results depend on the percentages.
class Trials {
 public:
  struct Trial {
    LineModel line;
    size_t inliers;  // of all points, or else fewer than the best line has
    size_t start;    // of the window
  };

  KERNEL_INLINE Trials(const Columns& points, double radius, const RandomPositions& random)
      : points_(points), radius_(radius), random_(random) {}

  KERNEL_INLINE Trial Next(size_t mostInliers) {
    // Many at once take three quarters of the time, but clean points need only one.
    if (next_ == drawn_) Draw(drawn_ == 0 ? 1 : kMost);
    const size_t i = next_++, start = start_[i];
    const LineModel line{{x_[i], y_[i]}, {normalX_[i], normalY_[i]}};
    size_t inliers = CountLineInliers(line, points_, start, start + window_, radius_);
    if (inliers >= promising_ || inliers * points_.size() >= mostInliers * window_)
      inliers = CountLineInliers(line, points_, 0, points_.size(), radius_);
    return {line, inliers, start};
  }

 private:
  static constexpr size_t kMost = 16;

  // A pair that is too close to give a direction leaves its trial the line of the one before; the
  // first ones then have a line without inliers.
  KERNEL_INLINE void Draw(size_t count) {
    constexpr int kMostDraws = 10000;
    constexpr double kLeastStep = 1e6 * DBL_EPSILON;
    const double *x = points_.x(), *y = points_.y();
    PointDouble point = point_, normal = normal_;
    for (size_t k = 0; k < count; ++k) {
      size_t i = 0, j = 0;
      for (int draw = 0; draw < kMostDraws && i == j; ++draw) {
        i = random_.Next();
        j = random_.Next();
      }
      const PointDouble from{x[i], y[i]}, step = PointDouble{x[j], y[j]} - from;
      if (std::max(std::abs(step.x), std::abs(step.y)) > kLeastStep) {
        point = from;
        normal = QuarterTurnClockwise(step);
      }
      x_[k] = point.x;
      y_[k] = point.y;
      normalX_[k] = normal.x;
      normalY_[k] = normal.y;
      start_[k] = std::max(random_.Next(), window_) - window_;
    }
    point_ = point;
    normal_ = normal;
    LANES_ROLLED for (size_t k = 0; k < count; ++k) {
      const double length = PointLength({normalX_[k], normalY_[k]});
      normalX_[k] /= length;
      normalY_[k] /= length;
    }
    next_ = 0;
    drawn_ = count;
  }

  const Columns& points_;
  const double radius_;
  const size_t window_ = points_.size() * 30 / 100, promising_ = points_.size() * 12 / 100;
  RandomPositions random_;
  PointDouble point_{}, normal_{};  // of the last line, before it has its length
  size_t next_ = 0, drawn_ = 0;
  double x_[kMost], y_[kMost], normalX_[kMost], normalY_[kMost];
  size_t start_[kMost];
};

// The line of least squares through the inliers of `line`.
KERNEL_INLINE std::optional<LineModel> RefitToInliers(const LineModel& line, const Columns& points,
                                                      double radius) {
  double count = 0;
  PointDouble sum{};
  Scatter scatter;
  for (size_t i = 0; i < points.size(); ++i) {
    const PointDouble p = points[i];
    const double weight = line.Distance(p) < radius;
    const PointDouble offset = weight * (p - line.point);
    count += weight;
    sum = sum + offset;
    scatter.Add(offset);
  }
  const PointDouble mean = sum / count;
  scatter.xx -= sum.x * mean.x;
  scatter.xy -= sum.x * mean.y;
  scatter.yy -= sum.y * mean.y;
  return LineOfScatter(line.point + mean, scatter);
}

struct Consensus {
  std::optional<LineModel> line;  // nothing when no line has an inlier
  size_t count = 0;               // of its inliers
  size_t start = 0;               // of the last window, if the line has 51 % of the points; else 0
};

// Two near points give a line that leans and misses some at its ends. A line through all that it
// has found may have more.
KERNEL_INLINE void GatherInliers(Consensus& found, const Columns& points, double radius) {
  while (found.count < points.size()) {
    const auto line = RefitToInliers(*found.line, points, radius);
    const size_t count = line ? CountLineInliers(*line, points, 0, points.size(), radius) : 0;
    if (count <= found.count) break;
    found.line = line;
    found.count = count;
  }
}

// The best random line that has 51 % of the points, after as many trials as hardly ever miss a
// better one; or else the best of all.
KERNEL Consensus FindConsensus(const Columns& points, const RandomPositions& random,
                               double radius) {
  constexpr double kSure = 9;  // so many expected hits miss a line once in exp(9) sets
  const size_t count = points.size(), target = count * 51 / 100;
  // 10 % of the pairs, from 26 to 212 points; as many trials miss no line of a tenth of any number.
  const size_t mostTrials = std::clamp<size_t>(count * (count - 1) / 20, 32, 2250);

  Consensus best;
  Trials trials(points, radius, random);
  size_t start = 0;
  for (size_t trial = 0; trial < mostTrials && best.count < count; ++trial) {
    const double share = double(best.count) / double(count);
    if (best.count >= target && double(trial) * share * share >= kSure) break;
    const auto [line, inliers, windowStart] = trials.Next(best.count);
    start = windowStart;
    if (inliers <= best.count) continue;
    best = {line, inliers};
    const bool isPair = inliers == 2;  // a line through it again is the same
    if (!isPair) GatherInliers(best, points, radius);
  }
  if (best.count >= target) best.start = start;
  return best;
}

// The same, but a line that leans between an edge and a step in it gives way to one that most of
// the points lie close to. `radius` is then `besideStep`.
Consensus FindCloseConsensus(const Columns& points, const RandomPositions& random, double& radius,
                             double besideStep) {
  const double closeRadius = Closeness::kRadius * radius;
  const size_t count = points.size();
  const auto countInliers = [&](const Consensus& found, double within) {
    return found.line ? CountLineInliers(*found.line, points, 0, count, within) : 0;
  };
  const Consensus found = FindConsensus(points, random, radius);
  if (!Closeness{countInliers(found, closeRadius), found.count, count}.IsDoubtful()) return found;
  const Consensus closer = FindConsensus(points, random, closeRadius);
  const size_t inliers = countInliers(closer, besideStep);
  if (!Closeness{closer.count, inliers, count}.IsCertain()) return found;
  radius = besideStep;
  return closer;
}

}  // namespace

bool KeepLineConsensus(PointSet& set, double radius, bool onlyOutliers) {
  const RandomPositions random = set.Shuffle();
  const double besideStep = onlyOutliers ? 2 * Closeness::kRadius * radius : radius;
  const Consensus found = FindCloseConsensus(Columns(set.points), random, radius, besideStep);
  if (!found.line) return false;
  set.StartAt(found.start);  // the order decides between equally bad points
  set.KeepIf([&](PointDouble p) { return found.line->Distance(p) < radius; });
  return true;
}
