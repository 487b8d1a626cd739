#include "geometry/fits/line_fit.h"

#include "geometry/fits/line_consensus.h"
#include "geometry/fits/line_model.h"

namespace {

std::optional<LineModel> LeastSquaresLine(std::span<const PointDouble> points) {
  const PointDouble centroid = CentroidOf(points);
  Scatter scatter;
  for (const PointDouble p : points) scatter.Add(p - centroid);
  return LineOfScatter(centroid, scatter);
}

struct Refinement {
  float minimumScore;
  uint32_t maxFits;
  float normaliser;  // the sum of squared distances that scores 0
};

struct RefinedLine {
  LineModel line;
  bool valid;
};

// Drops the worst point and fits again until the score is reached; `set` keeps the points of the
// last fit that gave a line.
RefinedLine RefineLineByRemoval(PointSet& set, const Refinement& refinement) {
  const float minimumScore = std::clamp(refinement.minimumScore, 0.0f, 1000.0f);
  const double allowed = (1 - minimumScore / 1000.0) * refinement.normaliser;
  std::optional<LineModel> line;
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
LineFloat LineEndpointsFromPoints(std::span<const PointDouble> points, const LineModel& line) {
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

// Whether a side runs into bends, such as the round corners of a plate, beyond the straight part
// that `line` was fitted to. Uneven sides do not: they are bowed by less than a sixth of their
// length, or are threads, whose tops lie along most of it.
bool EndsInBend(const LineModel& line, const PointSet& straight, const PointSet& side) {
  const auto along = [&](PointDouble p) { return Cross(line.unitNormal, p); };
  const auto [start, end] = std::ranges::minmax(straight.points, {}, along);
  const auto [first, last] = std::ranges::minmax(side.points, {}, along);
  const PointDouble chord = last - first;
  const double bow = std::abs(Cross(chord, line.point - first)) / PointLength(chord);
  return bow > PointLength(chord) / 6 && along(end - start) < 0.7 * along(chord);
}

// `set` is some of the `points`.
LineFit FitLineToSet(std::span<const PointFloat> points, PointSet set, const Refinement& refinement,
                     TypedArray1D<int32_t>* usedPoints, bool onlyOutliers = false) {
  ThrowUnless(set.size() >= 2, kTooFewPoints);
  auto [line, valid] = RefineLineByRemoval(set, refinement);
  if (onlyOutliers && set.size() < points.size()) {
    PointSet side = set;
    const LineModel whole = TakeBackAllButOutliers(
        line, side, PointSet(points),
        [&](const auto& taken) { return LeastSquaresLine(taken).value_or(line); });
    if (!EndsInBend(line, set, side)) {
      line = whole;
      set = std::move(side);
    }
  }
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
                   TypedArray1D<int32_t>* usedPoints, bool onlyOutliers) {
  return RunLineFit(points, usedPoints, [&] {
    int32_t budget = options.maxIterations;
    PointSet set(points);
    if (budget != 1) {
      if (!KeepLineConsensus(set, options.pixelRadius, onlyOutliers)) {
        set = PointSet(points);
      } else if (budget == 0) {
        budget = INT32_MAX;
      }
    }
    size_t mostFits = MostFits(budget, points.size());
    // Less than half of the points that a line can spare are outliers, as for circles: of a bowed
    // side with few edges only two would be left.
    if (onlyOutliers) mostFits = std::min(mostFits, (set.size() - 2) / 2);
    const Refinement refinement{options.minimumScore, uint32_t(mostFits),
                                options.pixelRadius * options.pixelRadius * float(set.size())};
    fit = FitLineToSet(points, std::move(set), refinement, usedPoints, onlyOutliers);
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
