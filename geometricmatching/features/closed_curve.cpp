/*
 * Matches whole closed curves by correlating their outlines, resampled to a fixed number of
 * points, at the possible starting points. The length of a correlation value tells how well the
 * shapes agree and its direction gives the turn between them, so one pass yields both score and
 * angle. Scale comes separately, from the ratio of the two sizes. SymmetryOrder correlates a curve
 * with itself in the same way, and the order stored in a feature decides how many turns
 * GenerateMatches looks for.
 */
#include "geometricmatching/features/closed_curve.h"

#include "geometricmatching/features/target_features.h"
#include "geometry/scatter.h"

namespace GeometricMatching {
namespace {

constexpr double kLeastCorrelation = 0.99;

// 0 to 1: best is large, long and out of round, by up to a third of the radius. Fixed, since learnt
// templates rank by it.
double ShapeStrength(std::span<const PointDouble> points, double length) {
  const PointDouble centroid = CentroidOf(points);
  double sum = 0, squares = 0;
  for (const PointDouble point : points) sum += PointLength(point - centroid);
  const double radius = sum / double(points.size());
  for (const PointDouble point : points)
    squares += std::pow(PointLength(point - centroid) - radius, 2);
  const double deviation = std::sqrt(squares / double(points.size()));
  // Rises with the deviation up to one pixel, then falls with it, capped at 3: radius 30 gives 1.5
  // for a deviation of 0.05, and 3 for a deviation of 5, where the quotient is 6.
  const double outOfRound = std::min(deviation <= 1 ? deviation * radius : radius / deviation, 3.0);
  // Each of the four terms reaches 150 at most, hence the division by 600. A circle of radius 30
  // and length 188 gets 60 + 150 + 0 + 0, a strength of 0.35.
  const double score = 2 * std::min(radius, 75.0) + std::min(length, 150.0) +
                       8 * std::min(deviation, 18.75) + 50 * outOfRound;
  return std::min(1.0, score / 600);
}

struct Peak {
  double score, angle;
};

// The admitted turns under which the shapes agree, whichever way round the target was traced.
std::vector<Peak> AgreeingTurns(const NormalizedCurve& learnt, const NormalizedCurve& target,
                                const MatchOptions& options) {
  const auto forward = target.Lap();
  const std::vector<PointDouble> reversed(forward.rbegin(), forward.rend());
  std::vector<Peak> peaks;
  for (const auto lap : {std::span(reversed), forward}) {
    for (const PointDouble value : CorrelateCyclically(lap, learnt)) {
      // Written as a negation so that a correlation that is not a number is dropped too.
      if (!(PointLength(value) >= kLeastCorrelation)) continue;
      const Peak peak{PointLength(value), FeatureAngle(value)};
      if (AngleAdmittedRadians(options, peak.angle)) peaks.push_back(peak);
    }
  }
  // GenerateMatches relies on this order: the first peak is the best, and the first one found near
  // an angle is the strongest there.
  std::ranges::stable_sort(peaks, std::greater(), &Peak::score);
  return peaks;
}

}  // namespace

ClosedCurveFeature::ClosedCurveFeature(const ModelCurve& closed)
    : Feature(FeatureKind::kClosedCurve),
      curve(closed.points, kSampleCount),
      source(&closed),
      length(PolylineLength(closed.points)) {
  // Sampled as densely as the outline itself, so that location and size do not suffer from the
  // coarse sampling of `curve`. The feature keeps a pointer to `closed`, which must outlive it.
  const NormalizedCurve dense(closed.points, closed.points.size());
  location = dense.centroid;
  // Not the norm itself, which grows with the number of points as well.
  size = dense.norm / std::sqrt(double(closed.points.size()));
  strength = ShapeStrength(closed.points, length);
}

void ClosedCurveFeature::UpdateSizeRanges(SizeRanges& ranges) const {
  ranges.closedCurveLengths.Widen(length);
}

FeatureReport ClosedCurveFeature::Report() const {
  return {ClosedCurveReportData{ToFloat(location), length}, ToFloats(source->points)};
}

void ClosedCurveFeature::GenerateMatches(const TargetFeatures& target, const MatchOptions& options,
                                         MatchCandidates& candidates) const {
  for (const ClosedCurveFeature& other : target.features.closedCurves) {
    MatchCandidate candidate = CandidateWith(other);
    candidate.scale = other.size / size;
    if (!ScaleAdmitted(options, candidate.scale)) continue;
    const std::vector<Peak> peaks = AgreeingTurns(curve, other.curve, options);
    // A symmetric curve fits in several turns: a candidate for each.
    for (int32_t turn = 0; turn < symmetryOrder && !peaks.empty(); ++turn) {
      // The turns are counted from the best peak: with order 4 and a best angle of 10 degrees,
      // peaks are sought near 10, 100, 190 and 280. A turn that the options exclude has no peak
      // and is skipped.
      const double expected = turn * kTwoPi / symmetryOrder + peaks[0].angle;
      const auto peak = std::ranges::find_if(peaks, [&](const Peak& p) {
        return std::abs(SignedRadians(p.angle - expected)) < kFeatureAngleTolerance;
      });
      if (peak == peaks.end()) continue;
      candidate.score = peak->score, candidate.angle = peak->angle;
      candidates.push_back(candidate);
    }
  }
}

int32_t SymmetryOrder(const ModelCurve& curve, const SymmetrySearch& search) {
  const NormalizedCurve shape(curve.points, search.sampleCount);
  const std::vector<PointDouble> correlation = CorrelateCyclically(shape.Lap(), shape);
  const auto repeatsAt = [&](double shift) {
    // The threshold applies to the square: 900 asks for a correlation of about 0.949.
    return 1000 * SquaredLength(correlation[size_t(shift)]) >= search.correlationThreshold;
  };
  const auto fits = [&](int32_t order) {
    const double step = double(search.sampleCount) / order;
    // A turn rarely falls on a whole sample, so either neighbour may match: 50 samples and order 3
    // try shifts 16 or 17, then 33 or 34. The bound on the upper neighbour keeps the index within
    // the correlation.
    for (int32_t i = 1; i < order && std::ceil(i * step) < search.sampleCount; ++i)
      if (!repeatsAt(std::floor(i * step)) && !repeatsAt(std::ceil(i * step))) return false;
    return std::ceil(step) < search.sampleCount;  // or nothing was compared
  };
  // The highest order goes first, because a curve that repeats in four turns also passes for two.
  for (int32_t order = search.maxOrder; order >= std::max(search.minOrder, 2); --order)
    if (fits(order)) return order;
  return 1;
}

}  // namespace GeometricMatching
