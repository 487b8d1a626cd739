/*
 * Lays search paths over a region and collects the edge points found on each. RakeImpl takes its
 * lines from a RakeFrame and SpokeImpl turns an angle round an annulus; both pass a line generator
 * to SearchLines, which clips and rasterises. ConcentricRakeImpl traces arcs itself and skips
 * those that leave the image. The three check the interpolation first, because FindProfileEdges
 * relies on it, and return paths and edges as two lists with matching indices.
 */
#include "gauging/firstgen/rakes.h"

#include "gauging/edgesearch/segments.h"
#include "gauging/rakes/rake_frame.h"
#include "geometry/sampling/arc_points.h"
#include "platform/services/regions/angles.h"
#include "platform/services/regions/rectangles.h"
#include "platform/services/regions/roi_shapes.h"

namespace {

// The comparison is also false for NaN, which therefore becomes 1 too.
double SpacingOf(const ProfileRakeSettings& settings) {
  return settings.spacing > 0 ? settings.spacing : 1;
}

std::vector<PointFloat> EdgePointsAlong(const GRImage_struct* image,
                                        std::span<const Point_struct> path,
                                        const ProfileRakeSettings& settings) {
  const auto edges = FindProfileEdges(image, path, settings.edge, settings.selection);
  std::vector<PointFloat> points(edges.size());
  std::ranges::transform(edges, points.begin(), &EdgeReport_v1::point);
  return points;
}

SearchedPaths<SearchLine> SearchLines(const GRImage_struct* image, uint32_t count,
                                      FunctionRef<RasterLine(uint32_t)> nextLine,
                                      const ProfileRakeSettings& settings) {
  SearchedPaths<SearchLine> searched;
  for (uint32_t i = 0; i < count; ++i) {
    // Must run once for each index, in order and before any skip, because the generator of
    // SpokeImpl advances its angle at each call.
    const RasterLine line = nextLine(i);
    RasterLine inside = line;
    if (!ClipLine(image, inside)) continue;
    // The line is recorded at full length although only the clipped copy is searched, so a
    // reported end may lie outside the image. A line without edges is recorded as well, with an
    // empty list.
    searched.paths.push_back(SearchLineOf(line));
    searched.edges.push_back(EdgePointsAlong(image, BuildBresenham(inside), settings));
  }
  return searched;
}

ROIAnnulus RingOf(const ROI_struct* roi) {
  const ROIContour_struct* contour = GetROIContour(roi, 0);
  ThrowUnless(contour && contour->kind == OVRA_CONTOUR_ANNULUS, kBadRegion);
  ThrowIfError(ValidateROIContour(contour));
  return ConvertToROIAnnulus(contour->words);
}

// The angle is in radians. Rows grow downwards, hence the minus: a quarter turn at radius 10 leads
// to 10 rows above the centre.
Point_struct PointOfRing(const ROIAnnulus& ring, double radius, double angle) {
  return TruncatedPixel(PixelCentre(ring.centre) +
                        radius * PointDouble{std::cos(angle), -std::sin(angle)});
}

}  // namespace

SearchedPaths<SearchLine> RakeImpl(const GRImage_struct* image, const ROI_struct* roi,
                                   const ProfileRakeSettings& settings) {
  settings.edge.CheckInterpolation();
  ThrowUnless(image->width > 0 || image->height > 0, kNoPixels);
  const auto direction = Limited<int32_t>(settings.direction, 0, OVRA_BOTTOM_TO_TOP);
  const RakeFrame frame = ComputeRakeFrame(roi, direction, SpacingOf(settings));
  return SearchLines(
      image, frame.LineCount(), [&](uint32_t i) { return frame.Line(i); }, settings);
}

SearchedPaths<SearchLine> SpokeImpl(const GRImage_struct* image, const ROI_struct* roi,
                                    const ProfileRakeSettings& settings) {
  settings.edge.CheckInterpolation();
  const ROIAnnulus ring = RingOf(roi);
  const double spacing = SpacingOf(settings), step = spacing / kDecimalDegreesPerRadian;
  // A spacing that divides the sector puts a spoke on its end too; only the stored degrees tell
  // that exactly. In a whole ring that spoke would be the first again: there the step's decimals
  // drop it.
  const bool isWhole = ring.startAngle == ring.endAngle;
  // A sector of 90 degrees with spacing 5 has 18 steps and so 19 spokes; a whole ring has 72.
  const double steps = isWhole ? kTwoPi / step : AnnulusSweepDegrees(roi->first->words) / spacing;
  // A sector that passes zero starts a turn earlier, so that the angle simply grows: 330 to 40
  // degrees runs from -30 to 40.
  double angle = ring.startAngle - (ring.startAngle > ring.endAngle ? kTwoPi : 0);
  const auto nextSpoke = [&](uint32_t) {
    const Point_struct inner = PointOfRing(ring, ring.innerRadius, angle);
    const Point_struct outer = PointOfRing(ring, ring.outerRadius, angle);
    angle += step;
    return settings.direction >= OVRA_OUTWARDS ? RasterLine{inner, outer}
                                               : RasterLine{outer, inner};
  };
  return SearchLines(image, CheckedPathCount(steps + 1), nextSpoke, settings);
}

SearchedPaths<int32_t> ConcentricRakeImpl(const GRImage_struct* image, const ROI_struct* roi,
                                          const ProfileRakeSettings& settings) {
  settings.edge.CheckInterpolation();
  const ROIAnnulus ring = RingOf(roi);
  ThrowUnless(ring.outerRadius != 0, kBadRegion);
  const double spacing = SpacingOf(settings);
  // An inner radius beyond the outer one counts as no distance, which leaves a single circle.
  const uint32_t count =
      CheckedPathCount(std::max(double(ring.outerRadius) - ring.innerRadius, 0.) / spacing + 1);
  // An arc that starts outside these bounds cannot lie wholly in the image. The margin of 2 leaves
  // the close cases to the exact test of the traced pixels.
  const RectBounds nearImage{-2, -2, image->width + 2, image->height + 2};

  SearchedPaths<int32_t> searched;
  // Starts at 1 if the inner radius is 0, as a circle of radius 0 has no length: 0 to 20 with
  // spacing 5 gives 5, 10, 15 and 20.
  for (uint32_t i = ring.innerRadius == 0; i < count; ++i) {
    const auto radius = int32_t(ring.innerRadius + i * spacing);
    // Spares tracing the circles that are far too large.
    if (!Contains(nearImage, PointOfRing(ring, radius, ring.startAngle))) continue;
    const auto arc =
        BuildArcPoints<Point_struct>(ring.centre, radius, ring.startAngle, ring.endAngle,
                                     settings.direction >= OVRA_COUNTER_CLOCKWISE);
    if (!std::ranges::all_of(arc, [&](Point_struct p) { return IsInside(image, p); })) continue;
    // Reached only by arcs wholly inside the image; one that is too short fails the entire call
    // instead of being skipped.
    ThrowUnless(arc.size() >= kShortestEdgePath, kTooFewPoints);
    searched.paths.push_back(radius);
    searched.edges.push_back(EdgePointsAlong(image, arc, settings));
  }
  return searched;
}
