/*
 * Lists the pixels along polylines and along the curves of a binary image. For the curves,
 * CurveTracer works on a private copy: it removes corners, walks from the ends of open curves,
 * clears isolated pixels and then walks what is left, such as loops. Walks erase what they visit,
 * so the order of these passes decides which segments come out. MeasureShape then adds curvature
 * and displacement to each segment.
 */
#include "operators/labels/contour_points.h"

#include <array>
#include <cmath>
#include <vector>

#include "platform/kernels/runs.h"
#include "platform/services/images/pixel_types.h"
#include "platform/services/regions/raster.h"
#include "platform/services/runtime/large_lists.h"

namespace {

// A copy of the image whose outermost pixels are 0. A walk clears the pixels that it visits.
class CurveTracer {
 public:
  explicit CurveTracer(const_image_matrix<PixelU8> image)
      : width_(image.width),
        pixels_(size_t(image.width) * image.height),
        neighbours_{-width_ - 1, -1, width_ - 1, -width_, width_, -width_ + 1, 1, width_ + 1} {
    // The border of zeros replaces bounds checks: all eight neighbours of a set pixel lie inside
    // the array.
    for (int y = 1; y < image.height - 1 && image.width > 2; ++y)
      std::copy_n(image.row(y) + 1, image.width - 2, &pixels_[y * width_ + 1]);
  }

  void Trace(TypedArray1D<ContourSegment>& segments) {
    ForEachSetPixel([&](uint8_t* pixel) {
      // The row and column neighbours of a corner touch each other diagonally, so the curve stays
      // connected without it.
      if ((pixel[-1] || pixel[1]) && (pixel[-width_] || pixel[width_])) *pixel = 0;
    });
    // No walk reaches a pixel without neighbours; the third pass clears them all.
    ForEachSetPixel([&](uint8_t* pixel) {
      if (NeighbourCount(pixel) == 1) Walk(pixel, segments);
    });
    ForEachSetPixel([&](uint8_t* pixel) {
      if (NeighbourCount(pixel) == 0) *pixel = 0;
    });
    ForEachSetPixel([&](uint8_t* pixel) { Walk(pixel, segments); });
  }

 private:
  // In raster order, seeing what earlier visits have cleared.
  template <class Visit>
  void ForEachSetPixel(Visit visit) {
    for (size_t start = 0; start < pixels_.size(); start += width_) {
      const std::span<uint8_t> row(&pixels_[start], width_);
      for (int x = 0; (x = EndOfRun<uint8_t>(row, x, 0)) < width_; ++x) visit(&row[x]);
    }
  }

  int NeighbourCount(const uint8_t* pixel) const {
    return int(std::ranges::count_if(neighbours_, [&](ptrdiff_t step) { return pixel[step]; }));
  }

  void Walk(uint8_t* pixel, TypedArray1D<ContourSegment>& segments) {
    walk_.clear();
    double valueSum = 0;
    while (true) {
      const ptrdiff_t index = pixel - pixels_.data();
      walk_.push_back({double(index % width_), double(index / width_), 0, 0, 0});
      valueSum += std::exchange(*pixel, 0);
      // Clearing each pixel on arrival keeps the walk from turning back and makes it end; a loop
      // stops next to its start. Neighbours in the column to the left are tried first.
      const auto step = std::ranges::find_if(neighbours_, [&](ptrdiff_t to) { return pixel[to]; });
      if (step == neighbours_.end()) break;
      pixel += *step;
    }
    segments.Resize(segments.size() + 1);
    ContourSegment& segment = segments.end()[-1];
    segment.pointCount = Lumeno::CheckedCount(walk_.size());
    segment.valueSum = valueSum;
    segment.points.Assign(walk_);
  }

  ptrdiff_t width_;
  std::vector<uint8_t> pixels_;
  std::array<ptrdiff_t, 8> neighbours_;  // in the order in which a walk tries them
  LargeVector<ContourPoint> walk_;
};

// From differences over k points on either side, k growing with the length: x' is dx / 2k, and x''
// is ddx / k^2, which makes the curvature (x'y'' - y'x'') / (x'^2 + y'^2)^1.5 free of k.
void MeasureShape(ContourSegment& segment) {
  const std::span<ContourPoint> points(segment.points);
  const size_t n = points.size();
  const double gapX = points[0].x - points[n - 1].x, gapY = points[0].y - points[n - 1].y;
  // Neighbouring pixels have a squared distance of 1 or 2, while a gap of 2 pixels gives 4.
  // Segments of one or two pixels therefore count as closed.
  segment.isOpen = gapX * gapX + gapY * gapY >= 4;
  // Shorter segments keep the zeros from the walk. With 5 points and k = 2, an open segment has
  // one point to measure.
  if (n < 5) return;

  // 36 points give k = 2, 160 give 5, and 512 or more give 16.
  const size_t k = std::clamp<size_t>(n / 32, 2, 16), h = k / 2;
  const size_t unmeasured = segment.isOpen ? k : 0;  // at either end
  for (size_t i = unmeasured; i < n - unmeasured; ++i) {
    ContourPoint& point = points[i];
    // Adding n first keeps the unsigned index from wrapping below 0; the modulo joins the ends of
    // a closed segment.
    const ContourPoint &before = points[(i + n - k) % n], &after = points[(i + k) % n];
    const ContourPoint &justBefore = points[(i + n - h) % n], &justAfter = points[(i + h) % n];
    const double dx = after.x - before.x, ddx = before.x - 2 * point.x + after.x;
    const double dy = after.y - before.y, ddy = before.y - 2 * point.y + after.y;
    const double chordSquared = dx * dx + dy * dy;
    point.curvature = 4 * (dx * ddy - dy * ddx) / (chordSquared * std::sqrt(chordSquared));
    // The displaced point is the mean of the five points with the weights 1, 8, 18, 8 and 1 out of
    // 36.
    point.xDisplacement = (ddx + 8 * (justBefore.x - 2 * point.x + justAfter.x)) / 36;
    point.yDisplacement = (ddy + 8 * (justBefore.y - 2 * point.y + justAfter.y)) / 36;
  }
}

}  // namespace

Status GetPointsOnLineImpl(std::span<const Point_struct> vertices,
                           TypedArray1D<Point_struct>& points, uint32_t* count) {
  return StatusOf([&] {
    SetIfGiven(count, 0);
    std::vector<RasterLine> lines;  // `points` may be the array of the vertices
    // Each line adds its pixels but one, since it shares a vertex with the next; the 1 is for the
    // last vertex. (0, 0), (2, 0), (2, 0), (0, 2) gives 1 + 2 + 0 + 2 = 5.
    size_t total = vertices.size() > 1;
    for (size_t i = 1; i < vertices.size(); ++i)
      total += lines.emplace_back(vertices[i - 1], vertices[i]).size() - 1;
    points.Resize(total);
    Point_struct* next = points.data();
    for (const RasterLine& line : lines) {
      BuildBresenham(line, next);
      next += line.size() - 1;
    }
    SetIfGiven(count, total);
  });
}

Status GetPointsOnContourImpl(const GRImage_struct* image, TypedArray1D<ContourSegment>& segments,
                              uint32_t* count) {
  const Status status = StatusOf([&] {
    segments.Reset();
    ThrowUnless(image, kNotAnImage);
    ThrowUnless(image->type == OVRA_IMAGE_U8, kTypeNotSupported);
    CurveTracer(PixelsOf<PixelU8>(image)).Trace(segments);
    for (ContourSegment& segment : segments) MeasureShape(segment);
  });
  // Drops segments added before the failure; the status returned stays that of the tracing.
  if (status != kSuccess) (void)StatusOf([&] { segments.Reset(); });
  SetIfGiven(count, segments.size());
  return status;
}
