// The ellipse as the fits and geometric matching work with it.
#pragma once

#include <optional>
#include <span>

#include "geometry/points.h"
#include "ovra/fits.h"

class EllipseModel {
 public:
  // `direction` is a unit vector along the semi-axis `along`; either semi-axis may be the longer.
  EllipseModel(PointDouble centre, PointDouble direction, double along, double across);

  // Measured along the bisector of the point's two focal radii: exact for a circle and on the axes
  // outside the foci, otherwise slightly too long, and the less so the nearer the point.
  double SquaredDistance(PointDouble point) const;

  // The same ellipse under p -> scale * p + origin.
  EllipseModel Mapped(PointDouble origin, double scale) const {
    return {scale * centre_ + origin, direction_, scale * major_, scale * minor_};
  }

  // Throws kNoSolution when an axis ends beyond the range of floats.
  FittedEllipse Geometry() const;

 private:
  PointDouble centre_, direction_;  // towards the start of the major axis
  double major_, minor_, focus_;    // from the centre
};

EllipseModel EllipseModelFromAxes(PointFloat centre, PointFloat majorEnd, PointFloat minorEnd);

// a x^2 + b x y + c y^2 + d x + e y + f = 0
struct Conic {
  double a, b, c, d, e, f;
};

// Nothing for a conic without centre or size. A hyperbola gives the ellipse with its axes.
std::optional<EllipseModel> ConicToEllipseModel(const Conic& conic);
