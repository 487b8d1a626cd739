// Ovals: one quarter is worked out, the others are its mirror images.
#include <cmath>

#include "platform/services/regions/raster.h"
#include "platform/services/regions/rectangles.h"

namespace {

// One axis of an ellipse. Distances from the centre are whole numbers when it lies on a pixel, and
// halves when it lies between two.
struct Axis {
  Axis(int first, int last)
      : centre((double(first) + last) / 2),
        half((double(last) - first) / 2),
        nearest(half - std::floor(half)) {}

  // To the nearest pixel, ties towards the centre.
  double Rounded(double distance) const {
    return std::max(std::ceil(distance - nearest - 0.5), 0.0) + nearest;
  }
  double Floor(double distance) const { return std::floor(distance - nearest) + nearest; }
  // Where the ellipse is on this axis at a distance along the other one.
  double At(const Axis& other, double distance) const {
    if (distance <= 0) return half;
    return half * std::sqrt(std::max((other.half - distance) * (other.half + distance), 0.0)) /
           other.half;
  }

  double centre, half, nearest;
};

// From the right end to the top: a point for each row while the outline is steep, a seam of a few
// points, then a point for each column. Points are distances from the centre.
class Quarter {
 public:
  Quarter(int left, int top, int right, int bottom) : x(left, right), y(top, bottom) {
    const double diagonal = std::max(std::hypot(x.half, y.half), 0.5);
    lastRow_ = y.Floor(y.half * y.half / diagonal);
    lastColumn_ = x.Floor(x.half * x.half / diagonal);
    const PointDouble from = lastRow_ >= 0 ? InRow(lastRow_) : PointDouble{x.half, 0};
    const PointDouble to = lastColumn_ >= 0 ? InColumn(lastColumn_) : PointDouble{0, y.half};
    seam_ = {from};
    Bridge(from, to);
  }

  // At most this many points.
  size_t size() const { return size_t(lastRow_ + lastColumn_ + 2) + seam_.size(); }

  std::vector<PointDouble> Points() const {
    std::vector<PointDouble> points;
    points.reserve(size());
    for (double row = y.nearest; row < lastRow_; ++row) points.push_back(InRow(row));
    points.insert(points.end(), seam_.begin(), seam_.end());
    for (double column = lastColumn_ - 1; column >= 0; --column) points.push_back(InColumn(column));
    return points;
  }

  // The outermost column of the rounded points in a row, without listing them.
  double LastColumnOf(double row) const {
    if (row <= lastRow_) return x.Rounded(x.At(y, row));
    double column = std::min(x.Floor(x.At(y, row - 0.5)) + 1, lastColumn_);
    while (column >= 0 && y.Rounded(y.At(x, column)) < row) --column;
    for (const PointDouble point : seam_) {
      if (y.Rounded(point.y) >= row) column = std::max(column, x.Rounded(point.x));
    }
    return column;
  }

  const Axis x, y;

 private:
  PointDouble InRow(double row) const { return {x.At(y, row), row}; }
  PointDouble InColumn(double column) const { return {column, y.At(x, column)}; }

  // Appends what follows `from` up to `to`, halving the arc until the pixels touch.
  void Bridge(PointDouble from, PointDouble to) {
    if (x.Rounded(from.x) - x.Rounded(to.x) <= 1 && y.Rounded(to.y) - y.Rounded(from.y) <= 1)
      return seam_.push_back(to);
    const PointDouble sum{from.x + to.x, from.y + to.y};
    const double scale = std::hypot(sum.x / x.half, sum.y / y.half);
    const PointDouble middle{sum.x / scale, sum.y / scale};
    Bridge(from, middle);
    Bridge(middle, to);
  }

  double lastRow_, lastColumn_;  // negative when there is none
  std::vector<PointDouble> seam_;
};

// In points. The system would grant far longer lists, and end the process while they are filled.
constexpr size_t kLongestOutline = size_t{1} << 24;

struct Outline {
  std::vector<Point_struct> pixels;
  std::vector<PointFloat> exact;
};

Outline OutlineOf(int left, int top, int right, int bottom) {
  if (left > right || top > bottom) return {};
  const Quarter quarter(left, top, right, bottom);
  ThrowUnless(4 * quarter.size() <= kLongestOutline, kOutOfMemory);
  const Axis &x = quarter.x, &y = quarter.y;
  Outline outline;
  outline.pixels.reserve(4 * quarter.size());
  outline.exact.reserve(4 * quarter.size());
  std::vector<PointDouble> points = quarter.Points();
  for (const auto [xSign, ySign] : {Point_struct{1, -1}, {-1, -1}, {-1, 1}, {1, 1}}) {
    for (const auto [dx, dy] : points) {
      const Point_struct pixel{int(x.centre + xSign * x.Rounded(dx)),
                               int(y.centre + ySign * y.Rounded(dy))};
      if (!outline.pixels.empty() && SamePixel(pixel, outline.pixels.back())) continue;
      outline.pixels.push_back(pixel);
      outline.exact.push_back({float(x.centre + xSign * dx), float(y.centre + ySign * dy)});
    }
    std::ranges::reverse(points);
  }
  if (outline.pixels.size() > 1 && SamePixel(outline.pixels.front(), outline.pixels.back())) {
    outline.pixels.pop_back();
    outline.exact.pop_back();
  }
  return outline;
}

}  // namespace

std::vector<Point_struct> GetOvalCoordinates(int left, int top, int right, int bottom) {
  return OutlineOf(left, top, right, bottom).pixels;
}

std::vector<PointFloat> GetOvalCoordinatesFloat(int left, int top, int right, int bottom) {
  return OutlineOf(left, top, right, bottom).exact;
}

std::vector<Point_struct> GetBresenhamCircle(int radius) {
  if (radius < 0) return {};
  return GetOvalCoordinates(-radius, -radius, radius, radius);
}

void ForEachOvalSpan(const RectBounds& box, const RectBounds& clip, SpanSink sink) {
  const RectBounds visible = Intersection(box, clip);
  if (IsEmpty(visible)) return;
  const Quarter quarter(box.left, box.top, box.right - 1, box.bottom - 1);
  for (int y = visible.top; y < visible.bottom; ++y) {
    const double reach = quarter.LastColumnOf(std::abs(y - quarter.y.centre));
    const int first = std::max(int(quarter.x.centre - reach), visible.left);
    const int end = std::min(int(quarter.x.centre + reach + 1), visible.right);
    if (first < end) sink(y, first, end);
  }
}
