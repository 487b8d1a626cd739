#include "geometry/fits/line_fit.h"

#include <cfloat>
#include <optional>

#include "geometry/fits/point_set.h"
#include "geometry/lines/lines.h"
#include "platform/kernels/kernel.h"

namespace {

// Holding a point of the line keeps distances exact far from the origin.
struct Line {
  PointDouble point, unitNormal;

  double Distance(PointDouble p) const { return std::abs(Dot(unitNormal, p - point)); }
  double SquaredDistance(PointDouble p) const { return Distance(p) * Distance(p); }
  LineEquation Equation() const {
    return NormalizeLineEquation({unitNormal.x, unitNormal.y, -Dot(unitNormal, point)});
  }
};

// Through the centroid, across the direction of least scatter. Nothing when the scatter is the same
// in all directions.
std::optional<Line> LineOfScatter(PointDouble centroid, const Scatter& scatter) {
  const double excess = (scatter.xx - scatter.yy) / 2;
  const double anisotropy = PointLength({excess, scatter.xy});
  if (!(anisotropy > 64 * DBL_EPSILON * (scatter.xx + scatter.yy))) return {};
  // Of the eigenvector's two forms, the one without cancellation.
  const PointDouble normal = excess >= 0 ? PointDouble{0 - scatter.xy, anisotropy + excess}
                                         : PointDouble{anisotropy - excess, 0 - scatter.xy};
  return Line{centroid, normal / PointLength(normal)};
}

std::optional<Line> LeastSquaresLine(std::span<const PointDouble> points) {
  const PointDouble centroid = CentroidOf(points);
  Scatter scatter;
  for (const PointDouble p : points) scatter.Add(p - centroid);
  return LineOfScatter(centroid, scatter);
}

// Coordinates apart, as vector code reads them.
struct Columns {
  std::vector<double> x, y;

  explicit Columns(std::span<const PointDouble> points) : x(points.size()), y(points.size()) {
    std::ranges::transform(points, x.begin(), &PointDouble::x);
    std::ranges::transform(points, y.begin(), &PointDouble::y);
  }
  size_t size() const { return x.size(); }
  PointDouble operator[](size_t i) const { return {x[i], y[i]}; }
};

// Keeps `line` as it is when the two points drawn are too close to give a direction.
KERNEL_INLINE void DrawLine(const Columns& points, WichmannHillState& random,
                            std::optional<Line>& line) {
  constexpr int kMostDraws = 10000;
  constexpr double kLeastStep = 1e6 * DBL_EPSILON;
  size_t i = 0, j = 0;
  for (int draw = 0; draw < kMostDraws && i == j; ++draw) {
    i = DrawPosition(random, points.size());
    j = DrawPosition(random, points.size());
  }
  const PointDouble step = points[j] - points[i];
  if (std::max(std::abs(step.x), std::abs(step.y)) > kLeastStep)
    line = Line{points[i], QuarterTurnClockwise(step) / PointLength(step)};
}

KERNEL_INLINE size_t CountLineInliers(const Line& line, const Columns& points, size_t begin,
                                      size_t end, double radius) {
  const double *x = points.x.data(), *y = points.y.data();
  size_t count = 0;
  for (size_t i = begin; i < end; ++i) count += line.Distance({x[i], y[i]}) < radius;
  return count;
}

// The line of least squares through the inliers of `line`.
std::optional<Line> RefitToInliers(const Line& line, const Columns& points, double radius) {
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
  std::optional<Line> line;  // nothing when no line has an inlier
  size_t count = 0;          // of its inliers
  size_t start = 0;          // of the last window, if the line has 51 % of the points; else 0
};

// Two near points give a line that leans and misses some at its ends. A line through all that it
// has found may have more.
void GatherInliers(Consensus& found, const Columns& points, double radius) {
  while (found.count < points.size()) {
    const auto line = RefitToInliers(*found.line, points, radius);
    const size_t count = line ? CountLineInliers(*line, points, 0, points.size(), radius) : 0;
    if (count <= found.count) break;
    found.line = line;
    found.count = count;
  }
}

// The best random line that has 51 % of the points, after as many trials as hardly ever miss a
// better one; or else the best of all. A line meets all points only if it does well in a window of
// them. Results depend on the percentages.
KERNEL Consensus FindConsensus(const Columns& points, WichmannHillState random, double radius) {
  constexpr double kSure = 9;  // so many expected hits miss a line once in exp(9) sets
  const size_t count = points.size();
  const size_t target = count * 51 / 100, window = count * 30 / 100, promising = count * 12 / 100;
  // 10 % of the pairs, up to 212 points; as many trials miss no line of a tenth of any number.
  const size_t trials = std::clamp<size_t>(count * (count - 1) / 20, 32, 2250);

  Consensus best;
  std::optional<Line> line;
  size_t first = 0;
  for (size_t trial = 0; trial < trials && best.count < count; ++trial) {
    const double share = double(best.count) / double(count);
    if (best.count >= target && double(trial) * share * share >= kSure) break;
    DrawLine(points, random, line);
    first = std::max(DrawPosition(random, count), window) - window;
    if (!line) continue;
    size_t inliers = CountLineInliers(*line, points, first, first + window, radius);
    if (inliers >= promising) {
      inliers += CountLineInliers(*line, points, first + window, count, radius) +
                 CountLineInliers(*line, points, 0, first, radius);
    }
    if (inliers <= best.count) continue;
    best = {line, inliers};
    GatherInliers(best, points, radius);
  }
  if (best.count >= target) best.start = first;
  return best;
}

// The same, but a line that leans between an edge and a step in it gives way to one that most of
// the points lie close to.
Consensus FindCloseConsensus(const Columns& points, WichmannHillState random, double radius) {
  const double closeRadius = Closeness::kRadius * radius;
  const size_t count = points.size();
  const auto countInliers = [&](const Consensus& found, double within) {
    return found.line ? CountLineInliers(*found.line, points, 0, count, within) : 0;
  };
  const Consensus found = FindConsensus(points, random, radius);
  if (!Closeness{countInliers(found, closeRadius), found.count, count}.IsDoubtful()) return found;
  const Consensus closer = FindConsensus(points, random, closeRadius);
  const bool isCertain = Closeness{closer.count, countInliers(closer, radius), count}.IsCertain();
  return isCertain ? closer : found;
}

// Leaves in `set` the inliers of that line. False when there is none.
bool KeepConsensus(PointSet& set, double radius) {
  const WichmannHillState random = set.Shuffle();
  const Consensus found = FindCloseConsensus(Columns(set.points), random, radius);
  if (!found.line) return false;
  set.StartAt(found.start);  // the order decides between equally bad points
  set.KeepIf([&](PointDouble p) { return found.line->Distance(p) < radius; });
  return true;
}

struct Refinement {
  float minimumScore;
  uint32_t maxFits;
  float normaliser;  // the sum of squared distances that scores 0
};

struct RefinedLine {
  Line line;
  bool valid;
};

// Drops the worst point and fits again until the score is reached; `set` keeps the points of the
// last fit that gave a line.
RefinedLine RefineLineByRemoval(PointSet& set, const Refinement& refinement) {
  const float minimumScore = std::clamp(refinement.minimumScore, 0.0f, 1000.0f);
  const double allowed = (1 - minimumScore / 1000.0) * refinement.normaliser;
  std::optional<Line> line;
  double sumOfSquares = INFINITY;
  size_t kept = 0;
  for (size_t count = set.size(), fits = 1;; ++fits) {
    const auto points = std::span(set.points).first(count);
    if (const auto refitted = LeastSquaresLine(points)) line = refitted, kept = count;
    // Without a line no point is worse than another, and the first one goes.
    const Residuals residuals = line ? ResidualsOf(*line, points) : Residuals{};
    if (kept == count) sumOfSquares = residuals.sumOfSquares;
    if (sumOfSquares <= allowed || fits >= refinement.maxFits || count <= 2) break;
    set.Swap(residuals.worst, --count);
  }
  ThrowUnless(line.has_value(), kNoLineFound);
  set.Truncate(kept);
  return {*line, float(1000 * (1 - sumOfSquares / refinement.normaliser)) >= minimumScore};
}

// Spans the points along the line's longer axis, and starts at the smaller y.
LineFloat LineEndpointsFromPoints(std::span<const PointDouble> points, const Line& line) {
  const PointDouble origin = line.point, normal = line.unitNormal;
  if (std::abs(normal.y) <= std::abs(normal.x)) {
    const auto [top, bottom] = std::ranges::minmax(points, {}, &PointDouble::y);
    const auto atY = [&, slope = -normal.y / normal.x](double y) {
      return ToFloat({origin.x + slope * (y - origin.y), y});
    };
    return {atY(top.y), atY(bottom.y)};
  }
  const auto [left, right] = std::ranges::minmax(points, {}, &PointDouble::x);
  const auto atX = [&, slope = -normal.x / normal.y](double x) {
    return ToFloat({x, origin.y + slope * (x - origin.x)});
  };
  const PointFloat start = atX(left.x), end = atX(right.x);
  return start.y > end.y ? LineFloat{end, start} : LineFloat{start, end};
}

// `set` is some of the `points`.
LineFit FitLineToSet(std::span<const PointFloat> points, PointSet set, const Refinement& refinement,
                     TypedArray1D<int32_t>* usedPoints) {
  ThrowUnless(set.size() >= 2, kTooFewPoints);
  const auto [line, valid] = RefineLineByRemoval(set, refinement);
  const LineFloat segment = LineEndpointsFromPoints(set.points, line);
  ThrowUnless(IsFinitePoint(segment.start) && IsFinitePoint(segment.end), kNoLineFound);
  if (usedPoints) {
    std::ranges::sort(set.indices);
    usedPoints->Assign(set.indices);
  }
  return {segment, line.Equation(), FitError(line, points), valid, uint32_t(set.size())};
}

// Checks the points, runs `body` and answers for a failure of either.
Status RunLineFit(std::span<const PointFloat> points, TypedArray1D<int32_t>* usedPoints,
                  auto body) {
  const Status status = points.size() < 2          ? kTooFewPoints
                        : !AreFinitePoints(points) ? kNoLineFound
                                                   : StatusOf(body);
  if (status != kSuccess && usedPoints) (void)StatusOf([&] { usedPoints->Reset(); });
  return status;
}

// A negative budget counts as a huge one.
uint32_t MostFits(int32_t budget, size_t pointCount) {
  return uint32_t(std::min<size_t>(uint32_t(budget), pointCount - 2));
}

}  // namespace

Status FitLineImpl(std::span<const PointFloat> points, const LineFitOptions& options, LineFit& fit,
                   TypedArray1D<int32_t>* usedPoints) {
  return RunLineFit(points, usedPoints, [&] {
    int32_t budget = options.maxIterations;
    PointSet set(points);
    if (budget != 1) {
      if (!KeepConsensus(set, options.pixelRadius)) {
        set = PointSet(points);
      } else if (budget == 0) {
        budget = INT32_MAX;
      }
    }
    const Refinement refinement{options.minimumScore, MostFits(budget, points.size()),
                                options.pixelRadius * options.pixelRadius * float(set.size())};
    fit = FitLineToSet(points, std::move(set), refinement, usedPoints);
  });
}

Status FitLineToAllPoints(std::span<const PointFloat> points, float minimumScore,
                          int32_t maxIterations, float normaliser, LineFit& fit,
                          TypedArray1D<int32_t>* usedPoints) {
  return RunLineFit(points, usedPoints, [&] {
    const Refinement refinement{minimumScore, MostFits(maxIterations, points.size()), normaliser};
    fit = FitLineToSet(points, PointSet(points), refinement, usedPoints);
  });
}
