// The circle as the fits work with it.
#pragma once

#include "geometry/fits/point_set.h"
#include "platform/services/runtime/status.h"

struct CircleModel {
  PointDouble centre;
  double radius;

  double Distance(PointDouble p) const { return std::abs(PointLength(p - centre) - radius); }
  double SquaredDistance(PointDouble p) const {
    const double distance = Distance(p);
    return distance * distance;
  }
};

// Minimises the sum of (squared distance from the centre - squared radius)^2. About the centroid
// that is a 2 x 2 system, which loses no digits to the distance from the origin.
CircleModel LeastSquaresCircle(const auto& points) {
  ThrowUnless(points.size() >= 3, kTooFewPoints);
  const PointDouble centroid = CentroidOf(points);
  Scatter scatter;
  PointDouble first{}, third{};
  for (const auto& p : points) {
    const PointDouble offset = PointDouble{p.x, p.y} - centroid;
    scatter.Add(offset);
    first = first + offset;
    third = third + SquaredLength(offset) * offset;
  }
  ThrowUnless(!scatter.IsCollinear(), kPointsCollinear);

  // `first` is zero but for the rounding of the centroid.
  const double count = double(points.size()), meanSquare = (scatter.xx + scatter.yy) / count;
  const PointDouble moment = third - meanSquare * first;
  const PointDouble shift = PointDouble{moment.x * scatter.yy - moment.y * scatter.xy,
                                        moment.y * scatter.xx - moment.x * scatter.xy} /
                            (2 * scatter.Determinant());
  return {centroid + shift, std::sqrt(meanSquare + Dot(shift, shift - 2 / count * first))};
}
