/*
 * Turns a region and a search direction into lines of seed points, and measures where a point lies
 * relative to the side on which those lines start. The constructor checks the region and reduces
 * it to an origin with two corners for rectangles, or to radii and angles for rings; everything
 * else works from these. Seeds are produced by two nested walks, over the lines and along each
 * line, and both leap over what cannot touch the image.
 */
#include "geometricmatching/contours/extraction/search_path.h"

#include <algorithm>

#include "geometry/solvers/directions.h"
#include "geometry/turns.h"
#include "platform/services/regions/angles.h"
#include "platform/services/regions/roi_shapes.h"

namespace GeometricMatching {
namespace {

ROIRotatedGeometry GeometryOf(const ROIContour_struct* rectangle) {
  if (rectangle->kind == OVRA_CONTOUR_ROTATED_RECT)
    return ComputeInclusiveRotatedRectangle(rectangle->words);
  const auto [left, top] = PixelCentre(ContourPoints(rectangle)[0]);
  const auto [right, bottom] = PixelCentre(ContourPoints(rectangle)[1]);
  ROIRotatedGeometry upright{};
  std::ranges::copy(
      std::initializer_list<PointDouble>{
          {left, top}, {right, top}, {left, bottom}, {right, bottom}},
      upright.corners);
  // The angle stays 0, and the corners have the order that the constructor's table expects: upper
  // left, upper right, lower left, lower right.
  return upright;
}

// Image rows count downwards, so the sine is negated: an angle of 90 degrees gives (0, -1), which
// is up.
PointDouble Radial(double angle) { return {std::cos(angle), -std::sin(angle)}; }

// A circle round the image, with a margin for rounding.
PointDouble CentreOf(const ImageInfo& image) { return {image.width / 2.0, image.height / 2.0}; }
// Half the diagonal plus 2. An image of 640 by 480 gives 400 + 2 = 402.
double ReachOf(const ImageInfo& image) { return PointLength(CentreOf(image)) + 2; }

// At most the distance to the pixels of the image, with a margin for rounding.
double Clearance(PointDouble p, const ImageInfo& image) {
  // Zero or less inside the image and up to a pixel beyond its edge, so seeds can lie slightly
  // outside and a sink has to check bounds itself. In an image 100 wide, a point at x = 150 level
  // with it gives 49.
  return std::max({-p.x, -p.y, p.x - image.width, p.y - image.height}) - 1;
}

// The points at(0) to at(count - 1), at most a pixel apart. Leaping over what cannot be in the
// image keeps a huge region from taking for ever.
void WalkLine(double count, auto at, const ImageInfo& image, SearchPath::SeedSink sink) {
  for (double index = 0; index < count;) {
    const PointDouble point = at(index);
    const double clearance = Clearance(point, image);
    if (clearance <= 0) sink(point, uint64_t(index));
    // With points at most a pixel apart, a clearance of 49 means that none of the next 48 can
    // reach the image. The index counts the skipped points as well.
    index += clearance > 1 ? std::floor(clearance) : 1;
  }
}

// The lines 0 to count - 1 that may touch the image. Line i lies miss(i) pixels from its centre,
// which changes by at most `spacing` from line to line.
void ForEachNearLine(double count, double spacing, auto miss, const ImageInfo& image, auto walk) {
  for (double i = 0; i < count;) {
    const double clearance = std::abs(miss(i)) - ReachOf(image);
    if (clearance <= 0) walk(i);
    // At a clearance of 100 and a spacing of 8 it moves on by 12 lines. A spacing of 0 is never
    // divided by when the miss stays 0, as for rays whose origin is the centre of the image.
    i += clearance > spacing ? std::floor(clearance / spacing) : 1;
  }
}

}  // namespace

bool HasSearchLines(const ROIContour_struct* contour) {
  return contour->kind == OVRA_CONTOUR_RECT || contour->kind == OVRA_CONTOUR_ROTATED_RECT ||
         contour->kind == OVRA_CONTOUR_ANNULUS;
}

void CheckSearchRegion(const ROI_struct* roi) {
  // The count is tested first, since only then is there a first contour to look at.
  ThrowUnless(GetROIContourCount(roi) == 1 && HasSearchLines(roi->first), kBadRegion);
  ThrowIfError(ValidateROIContour(roi->first));
}

SearchPath::SearchPath(const ROI_struct* roi, uint32_t direction) : direction_(direction) {
  CheckSearchRegion(roi);
  const ROIContour_struct* contour = roi->first;
  // Rectangles go with the straight directions and rings with the others; a mixture is refused.
  ThrowUnless(direction <= OVRA_CONTOUR_CLOCKWISE &&
                  IsStraight() == (contour->kind != OVRA_CONTOUR_ANNULUS),
              kContourBadDirection);
  if (IsStraight()) {
    // The corners are 0 1 in the upper row and 2 3 in the lower one.
    struct Corners {
      int origin, lineEnd, sideEnd;
    };
    // Lines run from `origin` to `lineEnd` and start along the side from `origin` to `sideEnd`.
    // For the first direction that is from corner 0 to 1, starting on the left side from 0 to 2.
    // The rows follow the values of the direction.
    constexpr Corners kByDirection[] = {{0, 1, 2}, {1, 0, 3}, {0, 2, 1}, {2, 0, 3}};
    const ROIRotatedGeometry shape = GeometryOf(contour);
    const auto [origin, lineEnd, sideEnd] = kByDirection[direction];
    origin_ = shape.corners[origin];
    lineEnd_ = shape.corners[lineEnd];
    sideEnd_ = shape.corners[sideEnd];
    referenceAngle_ = shape.angle;
  } else {
    ThrowIfError(ConvertContourToAnnulus(contour, &annulus_));
    origin_ = PixelCentre(annulus_.centre);
    referenceAngle_ = ToRadians(annulus_.startAngle);
    sweep_ = ToRadians(AnnulusSweepDegrees(contour->words));
  }
}

bool SearchPath::IsSideways() const {
  // Depends on the order of the enumeration: the horizontal directions lie at its start and the
  // two circular ones at its end.
  return direction_ <= OVRA_CONTOUR_RIGHT_TO_LEFT || direction_ >= OVRA_CONTOUR_COUNTER_CLOCKWISE;
}

double SearchPath::StartingRadius() const {
  return direction_ == OVRA_CONTOUR_OUTWARDS ? annulus_.innerRadius : annulus_.outerRadius;
}

double SearchPath::DistanceFromSide(PointDouble point) const {
  const PointDouble ray = point - origin_, side = sideEnd_ - origin_;
  // The distance to the endless line through the side, as the cross product divided by the length
  // of the side.
  if (IsStraight()) return std::abs(Cross(ray, side)) / PointLength(side);
  if (IsRadial()) return std::abs(PointLength(ray) - StartingRadius());
  const double turn = direction_ == OVRA_CONTOUR_CLOCKWISE
                          ? ToRadians(annulus_.endAngle) - AngleOfVector(ray)
                          : AngleOfVector(ray) - referenceAngle_;
  // Angle times radius is the length of the arc, so the result is in pixels like the others: a
  // quarter turn at radius 100 gives about 157.
  return ReducedAngle(turn) * PointLength(ray);
}

// Grows towards the right hand of someone looking along the search direction, for every direction,
// which lets one rule in the joining serve them all. The unit differs (a fraction of the side, an
// angle or pixels), so only positions of the same path can be compared.
double SearchPath::PositionAlongSide(PointDouble point) const {
  const PointDouble ray = point - origin_;
  switch (direction_) {
    case OVRA_CONTOUR_LEFT_TO_RIGHT:
    case OVRA_CONTOUR_BOTTOM_TO_TOP:
      return ProjectPointOnSegmentDirection(point, origin_, sideEnd_).t;
    case OVRA_CONTOUR_RIGHT_TO_LEFT:
    case OVRA_CONTOUR_TOP_TO_BOTTOM:
      return ProjectPointOnSegmentDirection(point, sideEnd_, origin_).t;
    case OVRA_CONTOUR_OUTWARDS:
      return ReducedAngle(ToRadians(annulus_.endAngle) - AngleOfVector(ray));
    case OVRA_CONTOUR_INWARDS:
      return ReducedAngle(AngleOfVector(ray) - referenceAngle_);
    default:
      return direction_ == OVRA_CONTOUR_CLOCKWISE ? -PointLength(ray) : PointLength(ray);
  }
}

void SearchPath::ForEachSeed(int step, const ImageInfo& image, SeedSink sink) const {
  if (IsStraight()) return ForEachStraightSeed(step, image, sink);
  if (IsRadial()) return ForEachRadialSeed(step, image, sink);
  ForEachCircularSeed(step, image, sink);
}

void SearchPath::ForEachStraightSeed(int step, const ImageInfo& image, SeedSink sink) const {
  const double length = PointLength(lineEnd_ - origin_), width = PointLength(sideEnd_ - origin_);
  // A shorter line would have no points, and a length of 0 could not be divided by.
  if (length < 1) return;
  const PointDouble along = (lineEnd_ - origin_) / length, across = (sideEnd_ - origin_) / width;
  // The first line lies one pixel inside the side. A width of 50 and a step of 8 give 7 lines, at
  // 1, 9 and so on to 49.
  const auto start = [&](double i) { return origin_ + across + i * step * across; };
  const auto miss = [&](double i) { return Dot(CentreOf(image) - start(i), across); };
  ForEachNearLine(std::ceil(width / step), step, miss, image, [&](double i) {
    const auto at = [&, first = start(i)](double k) { return first + k * along; };
    WalkLine(std::floor(length), at, image, sink);
  });
}

void SearchPath::ForEachRadialSeed(int step, const ImageInfo& image, SeedSink sink) const {
  const double radius = StartingRadius(), sign = direction_ == OVRA_CONTOUR_OUTWARDS ? 1 : -1;
  const double length = std::abs(double(annulus_.outerRadius) - annulus_.innerRadius);
  const PointDouble toImage = CentreOf(image) - origin_;
  // The lines of a ring far larger than the image would all run through the same pixels.
  constexpr double kMostLinesPerPixel = 4;
  const double densest = sweep_ * (PointLength(toImage) + ReachOf(image)) * kMostLinesPerPixel;
  // The step is measured on the starting circle: a full ring of radius 100 with step 10 has 62
  // lines. The increment then spreads them evenly over the sweep. A count of 0 makes it infinite,
  // but then no line is walked.
  const double count = std::trunc(std::min(sweep_ * radius / step, densest + 1));
  const double increment = sweep_ / count;
  const auto ray = [&](double i) { return Radial(referenceAngle_ + i * increment); };
  // The ray has unit length, so the cross product is the distance of the image centre from its
  // line.
  const auto miss = [&](double i) { return Cross(toImage, ray(i)); };
  ForEachNearLine(count, increment * PointLength(toImage), miss, image, [&](double i) {
    const auto at = [&, out = ray(i)](double k) { return origin_ + (radius + sign * k) * out; };
    WalkLine(length, at, image, sink);
  });
}

void SearchPath::ForEachCircularSeed(int step, const ImageInfo& image, SeedSink sink) const {
  const bool clockwise = direction_ == OVRA_CONTOUR_CLOCKWISE;
  // A clockwise search begins at the far end of the sweep and runs back.
  const double start = referenceAngle_ + (clockwise ? sweep_ : 0), sign = clockwise ? -1 : 1;
  // Both rims count: radii from 20 to 50 with step 10 give 4 circles.
  const double count = std::floor((double(annulus_.outerRadius) - annulus_.innerRadius) / step) + 1;
  const auto radius = [&](double i) { return annulus_.innerRadius + i * step; };
  const auto miss = [&](double i) { return PointLength(CentreOf(image) - origin_) - radius(i); };
  ForEachNearLine(count, step, miss, image, [&](double i) {
    const auto at = [&, r = radius(i)](double k) {
      // Dividing by the radius makes each step one pixel of arc. Below a radius of 1 the divisor
      // is held at 1, so a radius of 0 gives a single point and no division by zero.
      return origin_ + r * Radial(start + sign * k / std::max(r, 1.0));
    };
    WalkLine(std::floor(sweep_ * radius(i)) + 1, at, image, sink);
  });
}

}  // namespace GeometricMatching
