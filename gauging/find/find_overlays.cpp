/*
 * Draws search regions, search paths, edges and results into an image's overlay. Each method of
 * FindOverlays handles one kind of finding: it checks the matching optional colour before using
 * it, then passes pixel shapes to the helpers above. The calls share nothing but the colours and
 * the group name, so they can come in any order. Failed drawing is thrown, except that
 * OverlaySearchArea passes over any failure but a lack of memory.
 */
#include "gauging/find/find_overlays.h"

#include "gauging/edgesearch/segments.h"
#include "platform/services/attachments/overlays.h"
#include "platform/services/regions/roi_shapes.h"

namespace {

// The offsets are applied before truncation. Around (10.6, 20.2) with before 1 and after 2, the
// corners (9.6, 19.2) and (12.6, 22.2) become 9, 19, 12, 22, in the order left, top, right,
// bottom.
RectBounds BoxAround(PointFloat centre, double before, double after) {
  const Point_struct low = TruncatedPixel(ToDouble(centre) - PointDouble{before, before});
  const Point_struct high = TruncatedPixel(ToDouble(centre) + PointDouble{after, after});
  return {low.x, low.y, high.x, high.y};
}

void OverlayDot(GRImage_struct* image, const RectBounds& box, RGB_struct colour,
                std::string_view group) {
  ThrowIfError(OverlayOval(image, box, OverlayFill::kFilled, colour, group));
}

void OverlayArrowHead(GRImage_struct* image, PointFloat tip, PointFloat tail, RGB_struct colour,
                      std::string_view group) {
  constexpr double kLength = 6, kSpread = 0.35;
  // The angle runs from tail to tip, so the barbs are reached by going back from the tip, 0.35
  // radians to either side: 6 * cos(0.35) = 5.64 pixels back and 6 * sin(0.35) = 2.06 aside. The
  // outline repeats the tip to close the triangle.
  const double angle = std::atan2(tip.y - tail.y, tip.x - tail.x);
  const auto barb = [&](double at) {
    return TruncatedPixel(ToDouble(tip) - kLength * PointDouble{std::cos(at), std::sin(at)});
  };
  const Point_struct outline[] = {TruncatedPixel(tip), barb(angle - kSpread), barb(angle + kSpread),
                                  TruncatedPixel(tip)};
  ThrowIfError(OverlayLines(image, outline, colour, 1, group));
}

// Only on the second path and the last but one, or on a single path: arrows on every path would
// hide the image.
ArrowParts ArrowOfPath(size_t index, size_t count) {
  // Counting from 0, five paths get heads on 1 and 3, three paths only on 1, and two paths on
  // both, since 0 + 2 == 2.
  return {.headAtEnd = index == 1 || index + 2 == count || count == 1};
}

void OverlayFoundLine(GRImage_struct* image, const LineFloat& pixels, const LineFloat& real,
                      RGB_struct colour, std::string_view group) {
  constexpr float kMostPoints = 1 << 20;
  const ImageCalibrationView view(image);
  if (!view.IsNonLinear())
    return OverlayArrowLine(image, pixels, colour, {.headAtEnd = false}, group);

  // About one point for each pixel of length: 100.3 gives 100. The lower limit of 1 keeps the step
  // below from being divided by zero, and the upper one bounds the memory.
  std::vector<Point_struct> points(size_t(Limited(SegmentLength(pixels), 1.0f, kMostPoints) + 0.5));
  const float step = SegmentLength(real) / float(points.size());
  const PointFloat direction = UnitDirection(real.start, real.end);
  PointConverter convert{view};
  for (size_t k = 0; k < points.size(); ++k) {
    // The steps are even in real-world units, where the line is straight, and each point is
    // converted back to a pixel. Stepping between the two pixel ends would draw a chord instead of
    // the bend.
    const PointFloat pixel =
        convert.FromRealWorld(MovedAlong(real.start, direction, float(k) * step));
    points[k] = TruncatedPixel(ToDouble(pixel) + PointDouble{0.5, 0.5});
  }
  ThrowIfError(OverlayPoints(image, points, colour, group));
}

}  // namespace

void OverlayArrowLine(GRImage_struct* image, const LineFloat& line, RGB_struct colour,
                      ArrowParts parts, std::string_view group) {
  if (parts.line)
    ThrowIfError(
        OverlayLine(image, TruncatedPixel(line.start), TruncatedPixel(line.end), colour, 1, group));
  if (parts.headAtStart) OverlayArrowHead(image, line.start, line.end, colour, group);
  if (parts.headAtEnd) OverlayArrowHead(image, line.end, line.start, colour, group);
}

void FindOverlays::OverlaySearchArea(GRImage_struct* image, const ROI_struct* roi) const {
  if (!searchArea || GetROIContourCount(roi) == 0) return;
  // The colour is set on a copy, so the caller's region keeps its own.
  const AutoROI coloured;
  ThrowIfError(CopyROI(roi, coloured));
  coloured->colour = coloured->first->colour = *searchArea;
  const Status status = OverlayROI(image, coloured, group);
  ThrowUnless(status != kOutOfMemory, status);  // contours that were not searched may be unfit
}

void FindOverlays::OverlaySearchLines(GRImage_struct* image,
                                      std::span<const SearchLineReport> lines) const {
  for (size_t i = 0; searchLines && i < lines.size(); ++i)
    OverlayArrowLine(image, lines[i].path, *searchLines, ArrowOfPath(i, lines.size()), group);
}

void FindOverlays::OverlaySearchArcs(GRImage_struct* image, std::span<const SearchArcReport> arcs,
                                     uint32_t direction) const {
  for (size_t i = 0; searchLines && i < arcs.size(); ++i) {
    const SearchArc& arc = arcs[i].path;
    ThrowIfError(OverlayArc(image, BoxAround(arc.centre, arc.radius, arc.radius), arc.startAngle,
                            arc.endAngle, OverlayFill::kOutline, *searchLines, group));
    const auto at = [&](double degrees) {
      return ToFloat(ToDouble(arc.centre) + arc.radius * ScreenDirection(degrees));
    };
    // A line over one degree of the arc shows the way of the search. Clockwise searches start at
    // the end angle and count down, the others start at the start angle and count up.
    const LineFloat firstDegree = direction == OVRA_CLOCKWISE
                                      ? LineFloat{at(arc.endAngle), at(arc.endAngle - 1)}
                                      : LineFloat{at(arc.startAngle), at(arc.startAngle + 1)};
    OverlayArrowLine(image, firstDegree, *searchLines, ArrowOfPath(i, arcs.size()), group);
  }
}

void FindOverlays::OverlayEdgeMarks(GRImage_struct* image, std::span<const EdgeInfo> found,
                                    bool rectangles, uint32_t mode) const {
  if (!edges || found.empty()) return;
  const auto draw = rectangles ? OverlayRect : OverlayOval;
  // first(1) needs at least one element, which the check for an empty span above ensures.
  for (const EdgeInfo& edge : mode <= OVRA_FIT_STRONGEST_EDGES ? found.first(1) : found)
    ThrowIfError(draw(image, BoxAround(edge.point, 1, 1), OverlayFill::kFilled, *edges, group));
}

void FindOverlays::OverlayEdgePoints(GRImage_struct* image, std::span<const EdgeInfo> found) const {
  if (!edges) return;
  for (const EdgeInfo& edge : found) OverlayDot(image, BoxAround(edge.point, 1, 2), *edges, group);
}

void FindOverlays::OverlayStraightEdgeResults(GRImage_struct* image,
                                              std::span<const StraightEdge> lines) const {
  if (!result) return;
  for (const StraightEdge& line : lines) {
    OverlayFoundLine(image, {line.start, line.end}, {line.realStart, line.realEnd}, *result, group);
    for (const PointFloat end : {line.start, line.end})
      OverlayDot(image, BoxAround(end, 2, 2), *result, group);
  }
}

void FindOverlays::OverlayLineResult(GRImage_struct* image,
                                     const ConcentricEdgeResult& line) const {
  if (result)
    OverlayFoundLine(image, {line.start, line.end}, {line.realStart, line.realEnd}, *result, group);
}

void FindOverlays::OverlayCircleResult(GRImage_struct* image, PointFloat centre,
                                       double radius) const {
  if (!result) return;
  OverlayDot(image, BoxAround(centre, 2, 2), *result, group);
  ThrowIfError(
      OverlayOval(image, BoxAround(centre, radius, radius), OverlayFill::kOutline, *result, group));
}

void FindOverlays::OverlayAxis(GRImage_struct* image, const LineFloat& axis) const {
  if (result) OverlayArrowLine(image, axis, *result, {}, group);
}
