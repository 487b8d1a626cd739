// The formulas of all measurements, the same in pixels and in real-world units.
#include <cmath>
#include <numbers>

#include "particles/measurement/context.h"

namespace {

using std::numbers::pi;
using Particle = ParticleMeasurementContext;
using Sides = PointDouble;

// Gives 0 in place of a NaN for a negative value, which Ellipse and Rectangle pass when no real
// shape fits.
double RootOrZero(double value) { return value > 0 ? std::sqrt(value) : 0; }
// Long by short, as Ellipse and Rectangle put the longer one in x. The ellipse case below tests
// for a zero y before it calls this.
double Ratio(Sides sides) { return sides.x / sides.y; }
// The context is not const because its accessors work a group out on first use and keep it, so
// that naming one several times in a formula costs little.
double Area(Particle& p) { return p.extent().area; }

// Width in x and height in y, so that PointLength of the result is the diagonal.
Sides Box(Particle& p) {
  const Particle::Extent& extent = p.extent();
  return {extent.right - extent.left, extent.bottom - extent.top};
}

// The axes of an ellipse of the same area and perimeter, which is taken as pi sqrt(2 (a^2 + b^2)).
// If no ellipse has both, they are equal.
Sides Ellipse(Particle& p) {
  // For half axes a and b, `squares` is a^2 + b^2, from the perimeter, and `product` is 2ab, from
  // the area pi a b.
  const double squares = p.perimeter() * p.perimeter() / (2 * pi * pi), product = 2 * Area(p) / pi;
  // These are a + b and a - b. An area of 2 pi and a squared perimeter of 10 pi^2 give squares = 5
  // and product = 4, hence 3 and 1, and so the axes 4 and 2.
  const double sum = RootOrZero(squares + product), difference = RootOrZero(squares - product);
  // Full axes, not halves, with the longer one first; a difference of 0 makes them equal.
  return {sum + difference, sum - difference};
}

// The sides of a rectangle of the same area and perimeter; equal if no rectangle has both.
Sides Rectangle(Particle& p) {
  // For sides l and s this is 2 (l - s), since the squared perimeter is 4 (l + s)^2 and the area
  // is l s.
  const double root = RootOrZero(p.perimeter() * p.perimeter() - 16 * Area(p));
  // A perimeter of 10 and an area of 4 give a root of 6, and so the sides 4 and 1. With a root of
  // 0 both are a quarter of the perimeter.
  return {(p.perimeter() + root) / 4, (p.perimeter() - root) / 4};
}

// The direction of the main axis in degrees, from 0 to below 180, counter-clockwise on the screen
// from the direction of the rows.
double Orientation(const SpatialMoments& central) {
  // Half the angle of atan2, which is why the factor is 90 and not 180. The sign is turned because
  // y grows downwards: a particle that falls to the right has a positive xy and, if xx equals yy,
  // gets -45, which becomes 135 below.
  const double angle = -90 * std::atan2(2 * central.xy, central.xx - central.yy) / pi;
  // An angle of exactly 0 becomes 180 here as well, so that the next line handles it together with
  // those just below 0.
  const double positive = angle <= 0 ? angle + 180 : angle;
  return float(positive) == 180 ? 0 : positive;  // level but for rounding, also in float records
}

// Relies on the order of the two ends: as `start` has the smaller y, the angle falls between 0 and
// 180. From (0, 0) to (3, 3) atan2 gives -45, and the result is 135. A level pair starts at its
// right end and gives 180, unlike the moments, which give 0.
double Orientation(const FeretDiameter& feret) {
  const double angle =
      180 * std::atan2(feret.start.y - feret.end.y, feret.end.x - feret.start.x) / pi;
  return angle < 0 ? angle + 180 : angle;
}

// Compares the squared area with the spread along both axes: 1 for an ideal disc or upright
// ellipse, and about 0.95 for an ideal square.
double MomentRatio(const SpatialMoments& central) {
  const double product = central.xx * central.yy;
  // A row of single pixels has no spread in y when only pixel centres are summed; without this
  // line it would divide by 0.
  if (product <= 0) return 0;
  // Small particles can exceed 1 when summed by pixel centres: 2 x 2 pixels have an area of 4 and
  // xx = yy = 1, which gives 16 / (4 pi), about 1.27.
  return std::min(1.0, central.area * central.area / (4 * pi * std::sqrt(product)));
}

}  // namespace

// Needs a particle selected in the context. The formulas don't depend on each other, so ids can
// come in any order; an id without a case leaves the switch and reaches the throw.
double ComputeMeasurement(ParticleMeasurementContext& p, uint32_t id) {
  // clang-format off
  switch (id) {
    case OVRA_PARTICLE_CENTRE_X:                return p.extent().sumX / Area(p);
    case OVRA_PARTICLE_CENTRE_Y:                return p.extent().sumY / Area(p);
    case OVRA_PARTICLE_FIRST_PIXEL_X:           return p.FirstPixel().x;
    case OVRA_PARTICLE_FIRST_PIXEL_Y:           return p.FirstPixel().y;
    case OVRA_PARTICLE_LEFT:                    return p.extent().left;
    case OVRA_PARTICLE_TOP:                     return p.extent().top;
    case OVRA_PARTICLE_RIGHT:                   return p.extent().right;
    case OVRA_PARTICLE_BOTTOM:                  return p.extent().bottom;
    case OVRA_PARTICLE_FERET_START_X:           return p.feret().start.x;
    case OVRA_PARTICLE_FERET_START_Y:           return p.feret().start.y;
    case OVRA_PARTICLE_FERET_END_X:             return p.feret().end.x;
    case OVRA_PARTICLE_FERET_END_Y:             return p.feret().end.y;
    // Runs and their counts don't go through a virtual method, so these positions stay in pixels
    // even in a calibrated context.
    case OVRA_PARTICLE_LONGEST_RUN_LEFT:        return p.longestRun().begin;
    // A run's end lies one past its last pixel: begin 3 and end 7 cover the columns 3 to 6.
    case OVRA_PARTICLE_LONGEST_RUN_RIGHT:       return p.longestRun().end - 1;
    case OVRA_PARTICLE_LONGEST_RUN_ROW:         return p.longestRun().y;
    case OVRA_PARTICLE_WIDTH:                   return Box(p).x;
    case OVRA_PARTICLE_HEIGHT:                  return Box(p).y;
    case OVRA_PARTICLE_DIAGONAL:                return PointLength(Box(p));
    case OVRA_PARTICLE_PERIMETER:               return p.perimeter();
    case OVRA_PARTICLE_HULL_PERIMETER:          return p.hull().perimeter;
    case OVRA_PARTICLE_HOLES_PERIMETER:         return p.holesPerimeter();
    case OVRA_PARTICLE_FERET_DIAMETER:          return p.feret().length;
    case OVRA_PARTICLE_ELLIPSE_MAJOR_AXIS:      return Ellipse(p).x;
    case OVRA_PARTICLE_ELLIPSE_MINOR_AXIS:      return Ellipse(p).y;
    case OVRA_PARTICLE_FERET_ELLIPSE_MINOR_AXIS:
      // The minor axis of an ellipse with the hull's area and the Feret diameter as its major
      // axis, from area = pi / 4 * major * minor.
      return 4 * p.hull().area / (pi * p.feret().length);
    case OVRA_PARTICLE_RECT_LONG_SIDE:          return Rectangle(p).x;
    case OVRA_PARTICLE_RECT_SHORT_SIDE:         return Rectangle(p).y;
    case OVRA_PARTICLE_RECT_DIAGONAL:           return PointLength(Rectangle(p));
    case OVRA_PARTICLE_FERET_RECT_SHORT_SIDE:   return p.hull().area / p.feret().length;
    case OVRA_PARTICLE_MEAN_HORIZONTAL_RUN:
      // The lengths are in the units of the context and the number of runs is a plain count; 12
      // pixels in 3 runs give 4.
      return p.SummedRunLengths().x / double(p.runs().size());
    case OVRA_PARTICLE_MEAN_VERTICAL_RUN:
      return p.SummedRunLengths().y / double(p.verticalSegments());
    case OVRA_PARTICLE_AREA_BY_PERIMETER:       return Area(p) / p.perimeter();
    // Solves area = pi d^2 / 4 for d.
    case OVRA_PARTICLE_DISC_DIAMETER:           return 2 * std::sqrt(Area(p) / pi);
    case OVRA_PARTICLE_AREA:                    return Area(p);
    case OVRA_PARTICLE_HOLES_AREA:              return p.holesArea();
    case OVRA_PARTICLE_AREA_WITH_HOLES:         return Area(p) + p.holesArea();
    case OVRA_PARTICLE_HULL_AREA:               return p.hull().area;
    case OVRA_PARTICLE_IMAGE_AREA:              return p.imageArea();
    case OVRA_PARTICLE_HOLE_COUNT:              return p.holeCount();
    case OVRA_PARTICLE_HORIZONTAL_RUN_COUNT:    return double(p.runs().size());
    case OVRA_PARTICLE_VERTICAL_RUN_COUNT:      return double(p.verticalSegments());
    case OVRA_PARTICLE_ORIENTATION:             return Orientation(p.moments().central);
    case OVRA_PARTICLE_FERET_ORIENTATION:       return Orientation(p.feret());
    case OVRA_PARTICLE_PERCENT_OF_IMAGE:        return 100 * Area(p) / p.imageArea();
    case OVRA_PARTICLE_PERCENT_OF_AREA_WITH_HOLES:
      return 100 * Area(p) / (Area(p) + p.holesArea());
    // The minor axis becomes 0 when the area vanishes beside the squared perimeter; the ratio is
    // then reported as 0 rather than as infinity.
    case OVRA_PARTICLE_ELLIPSE_AXIS_RATIO:      return Ellipse(p).y == 0 ? 0 : Ratio(Ellipse(p));
    case OVRA_PARTICLE_RECT_SIDE_RATIO:         return Ratio(Rectangle(p));
    case OVRA_PARTICLE_ELONGATION:
      // Grows with the length of the hull; an ideal disc has 4 / pi, its lowest value.
      return p.feret().length * p.feret().length / p.hull().area;
    case OVRA_PARTICLE_BOX_FILL:                return Area(p) / (Box(p).x * Box(p).y);
    case OVRA_PARTICLE_CIRCULARITY:
      // The perimeter over that of a disc of the same area: 1 for an ideal disc, about 1.13 for an
      // ideal square.
      return p.perimeter() / (2 * std::sqrt(pi * Area(p)));
    case OVRA_PARTICLE_MOMENT_RATIO:            return MomentRatio(p.moments().central);
    case OVRA_PARTICLE_SUM_X:                   return p.extent().sumX;
    case OVRA_PARTICLE_SUM_Y:                   return p.extent().sumY;
    case OVRA_PARTICLE_SUM_XX:                  return p.moments().raw.xx;
    case OVRA_PARTICLE_SUM_XY:                  return p.moments().raw.xy;
    case OVRA_PARTICLE_SUM_YY:                  return p.moments().raw.yy;
    case OVRA_PARTICLE_SUM_XXX:                 return p.moments().raw.xxx;
    case OVRA_PARTICLE_SUM_XXY:                 return p.moments().raw.xxy;
    case OVRA_PARTICLE_SUM_XYY:                 return p.moments().raw.xyy;
    case OVRA_PARTICLE_SUM_YYY:                 return p.moments().raw.yyy;
    case OVRA_PARTICLE_CENTRAL_XX:              return p.moments().central.xx;
    case OVRA_PARTICLE_CENTRAL_XY:              return p.moments().central.xy;
    case OVRA_PARTICLE_CENTRAL_YY:              return p.moments().central.yy;
    case OVRA_PARTICLE_CENTRAL_XXX:             return p.moments().central.xxx;
    case OVRA_PARTICLE_CENTRAL_XXY:             return p.moments().central.xxy;
    case OVRA_PARTICLE_CENTRAL_XYY:             return p.moments().central.xyy;
    case OVRA_PARTICLE_CENTRAL_YYY:             return p.moments().central.yyy;
    case OVRA_PARTICLE_NORMALISED_XX:           return p.moments().normalised.xx;
    case OVRA_PARTICLE_NORMALISED_XY:           return p.moments().normalised.xy;
    case OVRA_PARTICLE_NORMALISED_YY:           return p.moments().normalised.yy;
    case OVRA_PARTICLE_NORMALISED_XXX:          return p.moments().normalised.xxx;
    case OVRA_PARTICLE_NORMALISED_XXY:          return p.moments().normalised.xxy;
    case OVRA_PARTICLE_NORMALISED_XYY:          return p.moments().normalised.xyy;
    case OVRA_PARTICLE_NORMALISED_YYY:          return p.moments().normalised.yyy;
    case OVRA_PARTICLE_HU_1:                    return p.moments().invariants[0];
    case OVRA_PARTICLE_HU_2:                    return p.moments().invariants[1];
    case OVRA_PARTICLE_HU_3:                    return p.moments().invariants[2];
    case OVRA_PARTICLE_HU_4:                    return p.moments().invariants[3];
    case OVRA_PARTICLE_HU_5:                    return p.moments().invariants[4];
    case OVRA_PARTICLE_HU_6:                    return p.moments().invariants[5];
    case OVRA_PARTICLE_HU_7:                    return p.moments().invariants[6];
  }
  // clang-format on
  throw kBadParticleMeasurement;
}
