/*
 * Measures lengths along a line and along shifted copies of it, after carrying them from a
 * reference system into a measured one. LineGaugeImpl checks its arguments, then puts both ends of
 * a copy through Carried, clips the segment to the image and hands it to Measure. The first
 * segment outside the image ends the loop.
 */
#include "gauging/firstgen/line_gauge.h"

#include "gauging/edgesearch/segments.h"
#include "geometry/points.h"
#include "platform/services/images/pixel_types.h"
#include "platform/services/regions/angles.h"
#include "platform/services/regions/raster.h"

namespace {

// The angles of the systems count clockwise here. A mirror, if any, comes before the turn.
Point_struct Carried(Point_struct point, Point_struct offset, const LineGaugeTransform2& systems) {
  const auto& [from, to] = systems;
  const int64_t x = int64_t{point.x} + offset.x, y = int64_t{point.y} + offset.y;
  const float sense = from.axisOrientation == to.axisOrientation ? 1 : -1;
  const double turn = ToRadians(sense * from.angle - to.angle);
  if (turn == 0 && sense > 0 && from.origin == to.origin)
    return {Saturate<int32_t>(x), Saturate<int32_t>(y)};

  // value - before, by way of the new origin: the roundings on that way decide on the pixel.
  const auto fromOrigin = [](int64_t value, float before, float after) {
    return float(value) + (after - before) - after;
  };
  const double u = fromOrigin(x, from.origin.x, to.origin.x);
  const double v = sense * fromOrigin(y, from.origin.y, to.origin.y);
  const double c = std::cos(turn), s = std::sin(turn);
  // The fraction is dropped twice, before and after the origin is added: 0.7 with an origin of
  // 10.5 gives 10, where a single conversion of the sum would give 11.
  const auto pixel = [](double turned, float origin) {
    return Saturate<int32_t>(float(Saturate<int32_t>(turned)) + origin);
  };
  return {pixel(v * s + u * c, to.origin.x), pixel(v * c - u * s, to.origin.y)};
}

// Without edges the length is 0. A single edge is both the first and the last, so from edge to
// edge it gives 0 too.
float Measure(const GRImage_struct* image, const RasterLine& line, uint32_t mode,
              const ProfileEdgeOptions& options) {
  const PointDouble start = PixelCentre(line.start), end = PixelCentre(line.end);
  if (mode == OVRA_GAUGE_POINT_TO_POINT) return float(PointLength(end - start));
  const auto edges = FindProfileEdges(image, BuildBresenham(line), options, OVRA_SELECT_ALL_EDGES);
  if (edges.empty()) return 0;
  const PointFloat other = mode == OVRA_GAUGE_EDGE_TO_EDGE
                               ? edges.back().point
                               : ToFloat(mode == OVRA_GAUGE_EDGE_TO_POINT ? end : start);
  return SegmentLength(edges.front().point, other);
}

}  // namespace

std::vector<float> LineGaugeImpl(const GRImage_struct* image, const Point_struct* line,
                                 std::span<const Point_struct> offsets, uint32_t mode,
                                 const ProfileEdgeOptions& options,
                                 const LineGaugeTransform2& transform) {
  ThrowUnless(mode <= OVRA_GAUGE_POINT_TO_POINT, kBadLineGaugeMode);
  ThrowUnless(IsGrey(image->type), kTypeNotSupported);
  if (mode != OVRA_GAUGE_POINT_TO_POINT) options.CheckInterpolation();
  ThrowUnless(line, kTooFewPoints);

  // An offset without a partner adds no length. The zeros set here are what remains for the lines
  // after the break.
  std::vector<float> lengths(1 + offsets.size() / 2);
  for (size_t i = 0; i < lengths.size(); ++i) {
    // Entry 0 is the line itself; entry i takes the offsets 2i - 2 and 2i - 1, counted from the
    // given line and not from the entry before.
    const auto end = [&](size_t which) {
      return Carried(line[which], i == 0 ? Point_struct{} : offsets[2 * (i - 1) + which],
                     transform);
    };
    RasterLine segment{end(0), end(1)};
    if (!ClipLine(image, segment)) break;
    lengths[i] = Measure(image, segment, mode, options);
  }
  return lengths;
}
