/*
 * Breaks shapes into horizontal spans for a brush, cut to the brush's clip. A wide line becomes
 * one capsule for each segment, while a thin one goes to the brush as lines between pixels. Arcs
 * are not painted here but flattened into points, which the caller hands on to the polyline or
 * polygon function. Polygons, boxes and ovals take care not to give a pixel twice to a brush that
 * does not cover, since the second pass would show.
 */
#include "platform/services/drawing/shapes.h"

#include <cmath>

#include "platform/services/regions/rectangles.h"

namespace {

bool IsFinite(PointDouble p) { return std::isfinite(p.x) && std::isfinite(p.y); }

auto SpansOf(const Brush& brush) {
  return [&brush](int y, int first, int end) { brush.Span(y, first, end); };
}

// The pixel centres from `low` up to, but without, `high`, within [first, end).
RowSpan CentresBetween(double low, double high, int first, int end) {
  // Limited before the cast, since an int cannot hold every double. From 2.3 to 5.0 gives pixels 3
  // and 4.
  return {int(Limited<double>(std::ceil(low), first, end)),
          int(Limited<double>(std::ceil(high), first, end))};
}

// All pixels within `radius` of the segment: a convex shape, so one span in each row.
void PaintCapsule(const Brush& brush, PointDouble a, PointDouble b, double radius) {
  const RectBounds& clip = brush.clip();
  const double length = std::hypot(b.x - a.x, b.y - a.y), scale = length > 0 ? radius / length : 0;
  const PointDouble normal{(a.y - b.y) * scale, (b.x - a.x) * scale};
  const auto [top, bottom] = CentresBetween(std::min(a.y, b.y) - radius,
                                            std::max(a.y, b.y) + radius, clip.top, clip.bottom);
  for (int y = top; y < bottom; ++y) {
    double low = HUGE_VAL, high = -HUGE_VAL;
    const auto reach = [&](double x) { low = std::min(low, x), high = std::max(high, x); };
    for (const PointDouble end : {a, b}) {
      // Half the width of the round end in this row: with radius 2.5 and a row 1.5 away, the root
      // of 6.25 - 2.25 is 2.
      const double squared = radius * radius - (y - end.y) * (y - end.y);
      if (squared >= 0) reach(end.x - std::sqrt(squared)), reach(end.x + std::sqrt(squared));
    }
    for (const double side : {-1, 1}) {
      // In a level segment this divides by zero and the comparisons fail; the round ends alone
      // then give both limits.
      const double along = (y - a.y - side * normal.y) / (b.y - a.y);
      if (along >= 0 && along <= 1) reach(a.x + side * normal.x + along * (b.x - a.x));
    }
    const auto [first, end] = CentresBetween(low, high, clip.left, clip.right);
    if (first < end) brush.Span(y, first, end);
  }
}

void FillRect(const Brush& brush, const RectBounds& box) {
  const RectBounds visible = Intersection(box, brush.clip());
  for (int y = visible.top; y < visible.bottom; ++y) brush.Span(y, visible.left, visible.right);
}

class ArcFlattener {
 public:
  // `radius_` is at least the ellipse's largest radius, so the flatness test errs towards more
  // points. The tolerance is 0.05 pixels up to a width of 10 and then grows, to 0.5 at 100.
  ArcFlattener(const EllipticArc& arc, const RectBounds& clip, uint32_t width)
      : arc_(arc),
        clip_(clip),
        radius_(std::hypot(std::hypot(arc.u.x, arc.u.y), std::hypot(arc.v.x, arc.v.y))),
        margin_(width / 2.0 + 1),
        tolerance_(std::max(0.05, width / 200.0)) {}

  std::vector<PointDouble> Points() && {
    constexpr double kLargestRadius = 1e12;  // up to it, doubles place a pixel well
    // Negated so that a NaN radius is refused too. The end point reveals a centre or an angle that
    // is not finite.
    if (!(radius_ < kLargestRadius) || !IsFinite(At(arc_.start + arc_.sweep))) return {};
    points_ = {At(arc_.start)};
    Extend(arc_.start, arc_.sweep);
    return std::move(points_);
  }

 private:
  // A quarter turn gives an exact 0, or its rounding error would decide between the two pixels that
  // are nearest to the middle of an even box.
  PointDouble At(double t) const {
    constexpr double kRoundingError = 1e-14;
    const auto exact = [](double value) { return std::abs(value) < kRoundingError ? 0 : value; };
    const double cos = exact(std::cos(t)), sin = exact(std::sin(t));
    return {arc_.centre.x + arc_.u.x * cos + arc_.v.x * sin,
            arc_.centre.y + arc_.u.y * cos + arc_.v.y * sin};
  }
  bool MayShow(PointDouble a, PointDouble b, double reach) const {
    return std::max(a.x, b.x) + reach >= clip_.left && std::min(a.x, b.x) - reach <= clip_.right &&
           std::max(a.y, b.y) + reach >= clip_.top && std::min(a.y, b.y) - reach <= clip_.bottom;
  }
  void Extend(double start, double sweep) {
    const PointDouble end = At(start + sweep);
    // The most by which the arc can leave its chord. Halving the sweep quarters it, so the
    // recursion ends: a full circle of radius 100, with `radius_` 141.4, takes 128 chords if all
    // of it shows. `points_` ends with the point at `start`, so the first half has to be added
    // before the second.
    const double bulge = radius_ * sweep * sweep / 8;
    if (bulge <= tolerance_ || !MayShow(points_.back(), end, bulge + margin_))
      return points_.push_back(end);
    Extend(start, sweep / 2);
    Extend(start + sweep / 2, sweep / 2);
  }

  EllipticArc arc_;
  RectBounds clip_;
  double radius_, margin_, tolerance_;
  std::vector<PointDouble> points_;
};

}  // namespace

RectBounds BoundsAround(Point_struct a, Point_struct b) {
  const auto after = [](int64_t last) { return Saturate<int32_t>(last + 1); };
  return {std::min(a.x, b.x), std::min(a.y, b.y), after(std::max(a.x, b.x)),
          after(std::max(a.y, b.y))};
}

void PaintPolyline(const Brush& brush, std::span<const PointDouble> points, uint32_t width,
                   bool closed) {
  const size_t count = points.size();
  // Starting at 0 joins the last point to the first, which closes the line, or makes a dot of a
  // single point.
  for (size_t i = closed || count == 1 ? 0 : 1; i < count; ++i) {
    const PointDouble from = points[i ? i - 1 : count - 1], to = points[i];
    if (!IsFinite(from) || !IsFinite(to)) continue;
    if (width > 1) {
      PaintCapsule(brush, from, to, width / 2.0);
    } else {
      brush.Line({NearestPixel(from), NearestPixel(to)});
    }
  }
}

void FillPolygon(const Brush& brush, std::span<const PointDouble> corners) {
  if (!std::ranges::all_of(corners, IsFinite)) return;
  std::vector<Point_struct> pixels(corners.size());
  std::ranges::transform(corners, pixels.begin(), NearestPixel);
  // A covering brush may paint a pixel twice without a trace. For others the spans are collected,
  // sorted and trimmed.
  if (brush.covers()) return ForEachPolygonSpan(pixels, brush.clip(), SpansOf(brush));

  std::vector<std::array<int, 3>> spans;
  ForEachPolygonSpan(pixels, brush.clip(), [&](int y, int first, int end) {
    spans.push_back({y, first, end});
  });
  std::ranges::sort(spans);
  Point_struct done{0, -1};
  for (const auto& [y, first, end] : spans) {
    // `done` holds the end and the row of the last span painted: after [2, 8), a span [5, 12)
    // paints only [8, 12).
    const int start = y == done.y ? std::max(first, done.x) : first;
    if (start < end) brush.Span(y, start, end), done = {end, y};
  }
}

void PaintRect(const Brush& brush, const RectBounds& box, bool filled) {
  if (IsEmpty(box)) return;
  const RectBounds inside{box.left + 1, box.top + 1, box.right - 1, box.bottom - 1};
  if (filled || IsEmpty(inside)) return FillRect(brush, box);
  // The four strips share no pixel, as the sides leave out the top and bottom rows.
  FillRect(brush, {box.left, box.top, box.right, inside.top});
  FillRect(brush, {box.left, inside.top, inside.left, inside.bottom});
  FillRect(brush, {inside.right, inside.top, box.right, inside.bottom});
  FillRect(brush, {box.left, inside.bottom, box.right, box.bottom});
}

// The outline is what of the filled oval has a side on the outside.
void PaintOval(const Brush& brush, const RectBounds& box, bool filled) {
  const RectBounds& clip = brush.clip();
  if (filled) return ForEachOvalSpan(box, clip, SpansOf(brush));
  const RectBounds visible = Intersection(box, clip);
  // One more pixel on each side keeps the clip's edge from passing for the oval's, and gives each
  // visible row both its neighbours.
  const RectBounds around{visible.left - 1, visible.top - 1, visible.right + 1, visible.bottom + 1};
  std::vector<RowSpan> rows(around.bottom - around.top);
  ForEachOvalSpan(box, around, [&](int y, int first, int end) {
    rows[y - around.top] = {first, end};
  });
  for (int y = visible.top; y < visible.bottom; ++y) {
    const RowSpan* row = &rows[y - around.top];
    // The hole is made of pixels whose four neighbours are all in the oval. A row from 10 to 20
    // between rows from 12 to 18 and from 9 to 21 has its hole from 12 to 18.
    const int holeFirst = std::max({row->first + 1, row[-1].first, row[1].first});
    const int holeEnd = std::min({row->end - 1, row[-1].end, row[1].end});
    const bool hasHole = holeFirst < holeEnd;
    FillRect(brush, {row->first, y, hasHole ? holeFirst : row->end, y + 1});
    if (hasHole) FillRect(brush, {holeEnd, y, row->end, y + 1});
  }
}

std::vector<PointDouble> Flattened(const EllipticArc& arc, const RectBounds& clip, uint32_t width) {
  return ArcFlattener(arc, clip, width).Points();
}
