/*
 * Turns lines and polygons into pixels, mostly as row spans handed to the caller's sink. A line is
 * first reduced to the range of steps inside the clip, then walked with integer additions, so long
 * lines cost little outside it. Polygons with integer corners combine an even-odd fill with their
 * outline, drawn as such lines. CalculateEdges works apart from this, on convex polygons with
 * fractional corners, and returns one span for each row.
 */
#include "platform/services/regions/raster.h"

#include <cmath>
#include <numeric>
#include <ranges>

#include "platform/services/regions/rectangles.h"

namespace {

// The steps [first, end) of a line that lie within `clip`; first >= end if none does. Both
// coordinates are monotonic along a line, so these steps are contiguous.
std::pair<uint64_t, uint64_t> StepsWithin(const RasterLine& line, const RectBounds& clip) {
  if (Contains(clip, line.start) && Contains(clip, line.end)) return {0, line.size()};
  const bool rightward = line.start.x <= line.end.x, downward = line.start.y <= line.end.y;
  // True while the line has yet to reach the clip on at least one axis. It holds for a run of
  // steps from the start and then never again, as the bisection below requires.
  const auto isBefore = [&](Point_struct p) {
    return (rightward ? p.x < clip.left : p.x >= clip.right) ||
           (downward ? p.y < clip.top : p.y >= clip.bottom);
  };
  const auto isPast = [&](Point_struct p) {
    return (rightward ? p.x >= clip.right : p.x < clip.left) ||
           (downward ? p.y >= clip.bottom : p.y < clip.top);
  };
  // How many steps it takes until the condition ends.
  const auto count = [&](auto holds) {
    if (holds(line.end)) return line.size();
    if (!holds(line.start)) return uint64_t{0};
    return *std::ranges::partition_point(std::views::iota(uint64_t{0}, line.size()),
                                         [&](uint64_t k) { return holds(line[k]); });
  };
  // For a line from (0, 0) to (9, 0) and columns 3 to 5 of the clip, three steps come before it
  // and six are not past it, which gives [3, 6).
  return {count(isBefore), count([&](Point_struct p) { return !isPast(p); })};
}

// One coordinate of line[k], line[k + 1], ... without a division for each.
class LineCoordinate {
 public:
  LineCoordinate(int32_t from, int32_t to, uint64_t steps, uint64_t k)
      : steps_(steps),
        distance_(std::abs(int64_t{to} - from)),
        sign_(to < from ? -1 : 1),
        value_(from),
        rest_(k * distance_ + steps / 2) {
    // A line of one pixel has no steps, so this return also avoids a division by zero.
    if (k == 0) return;
    value_ += sign_ * int64_t(rest_ / steps);
    rest_ %= steps;
  }

  // Gives the same rounding as RasterLine::operator[]. From 0 to 2 in 5 steps the remainder starts
  // at 2 and the values are 0, 0, 1, 1, 2, 2. One subtraction is enough because the distance never
  // exceeds the steps. The value moves on once more after the last pixel, possibly beyond 32 bits,
  // hence int64_t.
  int32_t Next() {
    const auto current = int32_t(value_);
    rest_ += distance_;
    if (rest_ >= steps_) {
      rest_ -= steps_;
      value_ += sign_;
    }
    return current;
  }

 private:
  uint64_t steps_, distance_;
  int64_t sign_, value_;
  uint64_t rest_;
};

template <class Visit>
void ForEachStep(const RasterLine& line, uint64_t first, uint64_t end, Visit visit) {
  LineCoordinate x(line.start.x, line.end.x, line.size() - 1, first);
  LineCoordinate y(line.start.y, line.end.y, line.size() - 1, first);
  for (uint64_t k = first; k < end; ++k) visit(Point_struct{x.Next(), y.Next()});
}

// Begins with the side that closes the shape, from the last corner to the first. A single corner
// gives one side of length zero.
template <class Points, class Visit>
void ForEachSide(const Points& corners, Visit visit) {
  for (size_t i = 0; i < corners.size(); ++i)
    visit(corners[i ? i - 1 : corners.size() - 1], corners[i]);
}

// The even-odd inside. A side crosses the rows from its top to the one before its bottom.
void ForEachInsideSpan(std::span<const Point_struct> corners, const RectBounds& clip,
                       SpanSink sink) {
  const auto [highest, lowest] = std::ranges::minmax(corners, {}, &Point_struct::y);
  const int top = std::max(highest.y, clip.top), bottom = std::min(lowest.y, clip.bottom);
  if (top >= bottom) return;
  const auto forEachCrossing = [&](auto visit) {
    ForEachSide(corners, [&](Point_struct a, Point_struct b) {
      if (a.y > b.y) std::swap(a, b);
      // Leaving out the bottom row counts a corner once where the outline passes through it, and
      // twice or not at all at a peak, so each row gets an even number of crossings. Level sides
      // cross no row, which keeps the division below from a zero divisor.
      for (int y = std::max(a.y, top); y < std::min(b.y, bottom); ++y) visit(y, a, b);
    });
  };

  // The crossings of all rows share one list; filling it turns each row's end into its start.
  std::vector<size_t> rows(size_t(int64_t{bottom} - top) + 1);
  forEachCrossing([&](int y, Point_struct, Point_struct) { ++rows[int64_t{y} - top]; });
  // Counts of 2, 4, 2 and the spare 0 become the ends 2, 6, 8, 8. The second pass counts each down
  // as it stores, leaving the starts 0, 2, 6 and the total 8.
  std::partial_sum(rows.begin(), rows.end(), rows.begin());
  std::vector<int32_t> columns(rows.back());
  forEachCrossing([&](int y, Point_struct a, Point_struct b) {
    // Computed in double, as the differences of 32-bit coordinates may not fit in an int.
    const double x = a.x + (double(y) - a.y) * (double(b.x) - a.x) / (double(b.y) - a.y);
    columns[--rows[int64_t{y} - top]] =
        int(std::clamp<double>(std::ceil(x), clip.left, clip.right));
  });

  for (size_t row = 0; row + 1 < rows.size(); ++row) {
    std::sort(columns.begin() + rows[row], columns.begin() + rows[row + 1]);
    // Sorted crossings pair up: 1, 4, 6, 9 give the spans [1, 4) and [6, 9). Clamping to the clip
    // can make a pair equal, and such a pair is skipped.
    for (size_t i = rows[row]; i < rows[row + 1]; i += 2) {
      if (columns[i] < columns[i + 1]) sink(int(top + int64_t(row)), columns[i], columns[i + 1]);
    }
  }
}

}  // namespace

Point_struct NearestPixel(PointDouble point) {
  return {Saturate<int32_t>(std::round(point.x)), Saturate<int32_t>(std::round(point.y))};
}

bool ClipLine(const ImageInfo* image, RasterLine& line) {
  if (!HasPixels(image)) return false;
  double enter = 0, leave = 1;  // fractions of the line
  const auto narrow = [&](double from, double to, double last) {
    // The line does not move on this axis, so it is wholly in range or wholly out, and the
    // divisions below would fail.
    if (from == to) return from >= 0 && from <= last;
    // From -5 to 15 with a last pixel of 9, the line enters at 0.25 and leaves at 0.7. Taking the
    // smaller fraction as the entry serves both directions.
    const double atZero = from / (from - to), atLast = (from - last) / (from - to);
    enter = std::max(enter, std::min(atZero, atLast));
    leave = std::min(leave, std::max(atZero, atLast));
    return enter <= leave;
  };
  const auto [start, end] = line;
  if (!narrow(start.x, end.x, image->width - 1) || !narrow(start.y, end.y, image->height - 1))
    return false;
  const auto at = [&line](double fraction) {
    return NearestPixel({std::lerp(line.start.x, line.end.x, fraction),
                         std::lerp(line.start.y, line.end.y, fraction)});
  };
  // Both ends are computed before either is stored, since `at` reads the line itself. They are
  // rounded to pixels, so the slope may change slightly; ForEachLineSpan keeps the pixels of the
  // uncut line.
  line = {at(enter), at(leave)};
  return true;
}

void BuildBresenham(const RasterLine& line, Point_struct* path, BresenhamMode mode) {
  Point_struct origin = mode == BresenhamMode::kSteps ? line.start : Point_struct{};
  ForEachStep(line, 0, line.size(), [&](Point_struct pixel) {
    *path++ = {pixel.x - origin.x, pixel.y - origin.y};
    // Moving the origin makes each element relative to the pixel before: (2, 2) to (4, 3) yields
    // (0, 0), (1, 1), (1, 0). For kPoints it stays at zero.
    if (mode == BresenhamMode::kSteps) origin = pixel;
  });
}

std::vector<Point_struct> BuildBresenham(const RasterLine& line, BresenhamMode mode) {
  std::vector<Point_struct> path(line.size());
  BuildBresenham(line, path.data(), mode);
  return path;
}

void ForEachLineSpan(const RasterLine& line, const RectBounds& clip, SpanSink sink) {
  const auto [first, end] = StepsWithin(line, clip);
  if (first >= end) return;
  Point_struct from = first == 0 ? line.start : line[first], to = from;
  // The line may run leftwards, so the two ends of the run are put in order here.
  const auto flush = [&] { sink(from.y, std::min(from.x, to.x), std::max(from.x, to.x) + 1); };
  ForEachStep(line, first, end, [&](Point_struct pixel) {
    if (pixel.y != from.y) {
      flush();
      from = pixel;
    }
    to = pixel;
  });
  // The loop only flushes when the row changes, so the last run is still pending.
  flush();
}

template <class T>
void FillLine(const RasterLine& line, Plane<T> pixels, T value) {
  // Once the steps are cut to the plane, the writes need no check of their own.
  const auto [first, end] = StepsWithin(line, {0, 0, pixels.width, pixels.height});
  if (first >= end) return;
  ForEachStep(line, first, end, [=](Point_struct pixel) { pixels(pixel.x, pixel.y) = value; });
}
// The template is defined in this file, so another pixel type needs its own line here.
template void FillLine(const RasterLine&, Plane<uint8_t>, uint8_t);
template void FillLine(const RasterLine&, Plane<uint16_t>, uint16_t);
template void FillLine(const RasterLine&, Plane<uint32_t>, uint32_t);
template void FillLine(const RasterLine&, Plane<uint64_t>, uint64_t);

void ForEachPolygonSpan(std::span<const Point_struct> corners, const RectBounds& clip,
                        SpanSink sink) {
  // The fill takes the minimum and maximum of the corners and clamps to the clip, and neither
  // works on an empty one.
  if (corners.empty() || IsEmpty(clip)) return;
  ForEachInsideSpan(corners, clip, sink);
  // The fill leaves out the bottom row and right-hand edge pixels; the outline adds them, and is
  // all there is of a flat polygon.
  ForEachSide(corners, [&](Point_struct a, Point_struct b) {
    ForEachLineSpan({a, b}, clip, sink);
  });
}

PolygonRows CalculateEdges(std::span<const PointDouble> polygon) {
  if (polygon.empty()) return {};
  const auto first = [](double edge) {
    return Saturate<int32_t>(std::ceil(edge - kEdgeTolerance));
  };
  // An edge at 5.9999995 still includes pixel 6, so the end is 7.
  const auto end = [](double edge) {
    return Saturate<int32_t>(std::floor(edge + kEdgeTolerance) + 1);
  };
  for (const auto [x, y] : polygon) ThrowUnless(std::isfinite(x + y), kBadRegion);

  const auto [highest, lowest] = std::ranges::minmax(polygon, {}, &PointDouble::y);
  PolygonRows rows{first(highest.y), {}};
  // A polygon between two rows, such as y from 2.4 to 2.6, has first and end both 3 and gets no
  // spans. The reversed starting values let the first side set both limits.
  rows.spans.resize(std::max<int64_t>(int64_t{end(lowest.y)} - rows.firstRow, 0),
                    {INT32_MAX, INT32_MIN});
  ForEachSide(polygon, [&](PointDouble a, PointDouble b) {
    if (a.y > b.y) std::swap(a, b);
    // The row lies on the whole of such a side, so both its ends count; interpolating over so
    // small a height would pick an arbitrary point.
    const bool level = b.y - a.y <= 2 * kEdgeTolerance;
    for (int y = first(a.y), bottom = end(b.y); y < bottom; ++y) {
      const double x =
          level ? a.x : std::lerp(a.x, b.x, std::clamp((y - a.y) / (b.y - a.y), 0.0, 1.0));
      const double other = level ? b.x : x;
      RowSpan& span = rows.spans[int64_t{y} - rows.firstRow];
      span.first = std::min(span.first, first(std::min(x, other)));
      span.end = std::max(span.end, end(std::max(x, other)));
    }
  });
  // A pair that is still reversed becomes an empty span, with end equal to first.
  for (RowSpan& span : rows.spans) span.end = std::max(span.first, span.end);
  return rows;
}
