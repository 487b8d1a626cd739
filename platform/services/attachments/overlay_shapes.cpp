// The items that shapes, texts and regions become.
#include <algorithm>
#include <bit>

#include "platform/services/attachments/overlays.h"
#include "platform/services/regions/roi_shapes.h"

namespace {

using enum OverlayShape;

// Copies the points as doubles, so the item does not depend on the caller's array. A width of 0
// becomes 1.
template <class Point>
OverlayItem PointList(OverlayShape shape, std::span<Point> points, RGB_struct colour,
                      OverlayFill fill = OverlayFill::kOutline, uint32_t width = 1) {
  OverlayItem item{shape, std::vector<PointDouble>(points.size()), colour, fill,
                   std::max(width, 1u)};
  std::ranges::transform(points, item.points.begin(), [](const Point& point) {
    return PointDouble{double(point.x), double(point.y)};
  });
  return item;
}

// Without a symbol the picture stays null and the shape is kPoints, so a kSymbols item made here
// has its picture.
OverlayItem Marks(std::span<const Point_struct> points, RGB_struct colour,
                  const PointSymbol& symbol) {
  OverlayItem item = PointList(symbol ? kSymbols : kPoints, points, colour);
  item.picture = symbol;
  return item;
}

// Turns the exclusive right and bottom of a box into the centres of its last pixels. Left 10, top
// 20, right 15 and bottom 30 give the points (10, 20) and (14, 29).
OverlayItem Boxed(OverlayShape shape, const RectBounds& box, RGB_struct colour,
                  OverlayFill fill = OverlayFill::kOutline) {
  const PointDouble first{double(box.left), double(box.top)};
  return {shape, {first, {box.right - 1.0, box.bottom - 1.0}}, colour, fill};
}

// Builds the item inside StatusOf, so that a code thrown by `make` is returned like one from
// adding it. `make` is called once, which lets callers move their arguments into the item.
template <class Make>
Status Add(GRImage_struct* image, std::string_view group, Make make) {
  return StatusOf([&] { return AddOverlayItem(image, make(), group); });
}

template <class Point>
Status AddPolyline(GRImage_struct* image, std::span<const Point> points, RGB_struct colour,
                   uint32_t width, std::string_view group) {
  return Add(image, group,
             [&] { return PointList(kPolyline, points, colour, OverlayFill::kOutline, width); });
}

// A ring becomes two arcs, the inner one first, and for a partial ring two straight ends. Each arc
// is kept as the box around its circle: centre (50, 50) with radii 10 and 20 gives (40, 40) to
// (60, 60) and (30, 30) to (70, 70).
void AppendAnnulus(const int32_t* words, RGB_struct colour, std::vector<OverlayItem>& items) {
  const ROIAnnulus ring = ConvertToROIAnnulus(words);
  const auto [x, y] = ring.centre;
  const double start = AngleDegrees(words[4]), sweep = AnnulusSweepDegrees(words);
  for (const double r : {ring.innerRadius, ring.outerRadius}) {
    items.push_back({kArc, {{x - r, y - r}, {x + r, y + r}}, colour});
    items.back().startAngle = start;
    // The end is not brought back below 360: a start of 300 with a sweep of 90 ends at 390, so the
    // end stays above the start for a positive sweep.
    items.back().endAngle = start + sweep;
  }
  // A full ring is closed already; lines across it would show a cut that is not there.
  if (sweep == 360) return;
  // The order matters: the first two points form the line at the start angle, the last two the one
  // at the end angle.
  const Point_struct ends[] = {ring.innerStart, ring.outerStart, ring.innerEnd, ring.outerEnd};
  items.push_back(PointList(kPolyline, std::span(ends).first(2), colour));
  items.push_back(PointList(kPolyline, std::span(ends).last(2), colour));
}

void AppendContour(const ROIContour_struct& contour, const PointSymbol& symbol,
                   std::vector<OverlayItem>& items) {
  // The words are read by fixed index below, so the contour has to be checked before that.
  ThrowIfError(ValidateROIContour(&contour));
  const int32_t* words = contour.words;
  const auto points = ContourPoints(&contour);
  switch (contour.kind) {
    case OVRA_CONTOUR_POINT:
      return items.push_back(Marks(points.first(1), contour.colour, symbol));
    case OVRA_CONTOUR_RECT:
    case OVRA_CONTOUR_OVAL:
      return items.push_back(Boxed(contour.kind == OVRA_CONTOUR_RECT ? kRect : kOval,
                                   {words[0], words[1], words[2], words[3]}, contour.colour));
    case OVRA_CONTOUR_ANNULUS:
      return AppendAnnulus(words, contour.colour, items);
    case OVRA_CONTOUR_ROTATED_RECT: {
      // The last two corners are swapped so that the polygon runs around the rectangle; in the
      // order a, b, c, d its sides would cross.
      const auto [a, b, c, d] = ComputeInclusiveRotatedRectangle(words).corners;
      return items.push_back({kPolygon, {a, b, d, c}, contour.colour});
    }
    default:
      // The remaining kinds are plain lists of points, and differ here only in whether the last
      // point is joined to the first.
      return items.push_back(
          PointList(HasClosingPoint(contour.kind) ? kPolygon : kPolyline, points, contour.colour));
  }
}

}  // namespace

Status OverlayLine(GRImage_struct* image, Point_struct from, Point_struct to, RGB_struct colour,
                   uint32_t width, std::string_view group) {
  // The temporary array lasts until the call returns, which is enough because the points are
  // copied.
  return OverlayLines(image, std::array{from, to}, colour, width, group);
}

Status OverlayLines(GRImage_struct* image, std::span<const Point_struct> points, RGB_struct colour,
                    uint32_t width, std::string_view group) {
  return AddPolyline(image, points, colour, width, group);
}

Status OverlaySubPixelLines(GRImage_struct* image, std::span<const PointFloat> points,
                            RGB_struct colour, uint32_t width, std::string_view group) {
  return AddPolyline(image, points, colour, width, group);
}

Status OverlaySubPixelLines(GRImage_struct* image, std::span<const PointDouble> points,
                            RGB_struct colour, uint32_t width, std::string_view group) {
  return AddPolyline(image, points, colour, width, group);
}

Status OverlayPolygon(GRImage_struct* image, std::span<const Point_struct> corners,
                      OverlayFill fill, RGB_struct colour, std::string_view group) {
  return Add(image, group, [&] { return PointList(kPolygon, corners, colour, fill); });
}

Status OverlayRect(GRImage_struct* image, const RectBounds& box, OverlayFill fill,
                   RGB_struct colour, std::string_view group) {
  return Add(image, group, [&] { return Boxed(kRect, box, colour, fill); });
}

Status OverlayOval(GRImage_struct* image, const RectBounds& box, OverlayFill fill,
                   RGB_struct colour, std::string_view group) {
  return Add(image, group, [&] { return Boxed(kOval, box, colour, fill); });
}

Status OverlayArc(GRImage_struct* image, const RectBounds& box, double startAngle, double endAngle,
                  OverlayFill fill, RGB_struct colour, std::string_view group) {
  // The box has exclusive right and bottom edges, while OverlayArc2 takes the centres of the
  // corner pixels, hence the 1 taken off.
  return OverlayArc2(image, {double(box.left), double(box.top)},
                     {box.right - 1.0, box.bottom - 1.0}, startAngle, endAngle, fill, colour,
                     /*width=*/1, group);
}

Status OverlayArc2(GRImage_struct* image, PointDouble topLeft, PointDouble bottomRight,
                   double startAngle, double endAngle, OverlayFill fill, RGB_struct colour,
                   uint32_t width, std::string_view group) {
  return Add(image, group, [&]() -> OverlayItem {
    return {kArc, {topLeft, bottomRight}, colour, fill, std::max(width, 1u), startAngle, endAngle};
  });
}

// An item has one colour, so the points are split into runs of neighbours with equal colour, which
// keeps their order of drawing. With own colours red, red, blue for five points and blue as the
// common colour, the first two become one item and the last three another.
Status OverlayPoints(GRImage_struct* image, std::span<const Point_struct> points, RGB_struct colour,
                     std::string_view group, std::span<const RGB_struct> ownColours,
                     const PointSymbol& symbol) {
  return StatusOf([&] {
    const auto colourOf = [&](size_t i) {
      // Points beyond the end of `ownColours` take the common colour. As one 32-bit number a
      // colour can be compared whole, alpha included.
      return std::bit_cast<uint32_t>(i < ownColours.size() ? ownColours[i] : colour);
    };
    std::vector<OverlayItem> runs;  // of one colour each
    // The point at `first` matches itself, so each run has at least one point and the loop moves
    // on.
    for (size_t first = 0, end = 0; first < points.size(); first = end) {
      while (end < points.size() && colourOf(end) == colourOf(first)) ++end;
      runs.push_back(Marks(points.subspan(first, end - first),
                           std::bit_cast<RGB_struct>(colourOf(first)), symbol));
    }
    // All runs go in with one edit. Without points there are no runs, but the group is still
    // created if it is missing.
    return AddOverlayItems(image, runs, group);
  });
}

std::vector<OverlayItem> OverlayItemsOf(const ROI_struct* roi, const PointSymbol& symbol) {
  std::vector<OverlayItem> items;
  for (const ROIContour_struct& contour : ContoursOf(roi)) {
    // Kinds with a negative minimum are left out without an error; a malformed contour of another
    // kind makes the whole call throw.
    if (MinimumWordCount(contour.kind) >= 0) AppendContour(contour, symbol, items);
  }
  return items;
}

Status OverlayROI(GRImage_struct* image, const ROI_struct* roi, std::string_view group,
                  const PointSymbol& symbol) {
  return StatusOf([&] {
    ThrowUnless(roi, kNullPointer);
    // The items are complete before the image is touched, so a bad contour leaves no part of the
    // region behind.
    std::vector<OverlayItem> items = OverlayItemsOf(roi, symbol);
    return AddOverlayItems(image, items, group);
  });
}

Status OverlayText(GRImage_struct* image, Point_struct origin, OverlayLabel label,
                   RGB_struct colour, std::string_view group) {
  return Add(image, group, [&] {
    OverlayItem item = PointList(kText, std::span(&origin, 1), colour);
    // Held by a shared pointer, so later copies of the item do not copy the text.
    item.label = std::make_shared<OverlayLabel>(std::move(label));
    return item;
  });
}

Status OverlayBitmap(GRImage_struct* image, Point_struct topLeft, OverlayPicture picture,
                     std::string_view group) {
  return Add(image, group, [&] {
    // The item's colour stays at its default, because the cells of the picture bring their own
    // colours.
    OverlayItem item = PointList(kBitmap, std::span(&topLeft, 1), {});
    item.picture = std::make_shared<OverlayPicture>(std::move(picture));
    return item;
  });
}
