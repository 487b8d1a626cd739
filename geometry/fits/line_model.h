// The line as the fits work with it.
#pragma once

#include <cfloat>
#include <optional>

#include "geometry/fits/point_set.h"
#include "geometry/lines/lines.h"

// Holding a point of the line keeps distances exact far from the origin.
struct LineModel {
  PointDouble point, unitNormal;

  double Distance(PointDouble p) const { return std::abs(Dot(unitNormal, p - point)); }
  double SquaredDistance(PointDouble p) const { return Distance(p) * Distance(p); }
  LineEquation Equation() const {
    return NormalizeLineEquation({unitNormal.x, unitNormal.y, -Dot(unitNormal, point)});
  }
};

// Through the centroid, across the direction of least scatter. Nothing when the scatter is the same
// in all directions.
inline std::optional<LineModel> LineOfScatter(PointDouble centroid, const Scatter& scatter) {
  const double excess = (scatter.xx - scatter.yy) / 2;
  const double anisotropy = PointLength({excess, scatter.xy});
  if (!(anisotropy > 64 * DBL_EPSILON * (scatter.xx + scatter.yy))) return {};
  // Of the eigenvector's two forms, the one without cancellation.
  const PointDouble normal = excess >= 0 ? PointDouble{0 - scatter.xy, anisotropy + excess}
                                         : PointDouble{anisotropy - excess, 0 - scatter.xy};
  return LineModel{centroid, normal / PointLength(normal)};
}
