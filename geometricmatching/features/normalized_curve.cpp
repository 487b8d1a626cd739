/*
 * Resamples a curve at equal steps, moves its centroid to 0 and scales its squares to sum to 1, so
 * that a correlation compares shape alone. The points are stored twice in a row, which lets
 * CorrelateCyclically read each shift as a plain run.
 */
#include "geometricmatching/features/normalized_curve.h"

#include "geometricmatching/curves/model_curve.h"
#include "geometry/scatter.h"
#include "platform/kernels/kernel.h"

namespace GeometricMatching {
namespace {

// Adds the product of each point and `factor`, as complex numbers, one of them conjugate.
KERNEL void AddProducts(const PointDouble* points, PointDouble factor,
                        std::span<PointDouble> sums) {
  LANES for (size_t i = 0; i < sums.size(); ++i) {
    sums[i].x += Dot(points[i], factor);
    sums[i].y += Cross(points[i], factor);
  }
}

}  // namespace

std::vector<PointDouble> EquidistantPoints(std::span<const PointDouble> source, size_t count) {
  // Filling with the last point makes the end exact, whatever rounding does to the steps.
  std::vector<PointDouble> points(count, source.back());
  points[0] = source[0];
  const double step = PolylineLength(source) / double(count - 1);
  double walked = 0;
  for (size_t j = 1, k = 1; j < source.size(); ++j) {
    const PointDouble along = source[j] - source[j - 1];
    const double length = PointLength(along);
    // One long piece may take several points. Pieces of length 0 are passed over, as the division
    // needs.
    for (; k + 1 < count && length > 0 && double(k) * step <= walked + length; ++k)
      points[k] = source[j - 1] + (double(k) * step - walked) / length * along;
    walked += length;
  }
  return points;
}

NormalizedCurve::NormalizedCurve(std::span<const PointDouble> sourcePoints, size_t count)
    : source(sourcePoints), points(EquidistantPoints(source, count)), centroid(CentroidOf(points)) {
  double squares = 0;
  for (const PointDouble point : points) squares += SquaredLength(point - centroid);
  norm = std::sqrt(squares);
  points.resize(2 * count);
  for (size_t i = 0; i < count; ++i) points[count + i] = points[i] = (points[i] - centroid) / norm;
}

std::vector<PointDouble> CorrelateCyclically(std::span<const PointDouble> lap,
                                             const NormalizedCurve& curve) {
  std::vector<PointDouble> sums(lap.size());
  // Adds lap point i to all shifts at once: sum s pairs it with curve point i + s. So `lap` may
  // have at most as many points as a lap of the curve.
  for (size_t i = 0; i < lap.size(); ++i) AddProducts(&curve.points[i], lap[i], sums);
  return sums;
}

}  // namespace GeometricMatching
