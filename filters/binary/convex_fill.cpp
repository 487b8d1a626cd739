#include "filters/binary/convex_fill.h"

#include "frame/objects/image_holder.h"
#include "geometry/convex_hull.h"
#include "platform/kernels/runs.h"
#include "platform/services/images/pixel_types.h"
#include "platform/services/regions/raster.h"

namespace {

struct RowExtremes {
  int y, left, right;  // both lie inside
};

// By label, from the top down.
template <class T>
std::vector<std::vector<RowExtremes>> FindRowExtremes(Plane<const T> labels) {
  std::vector<std::vector<RowExtremes>> all;
  for (int y = 0; y < labels.height; ++y) {
    for (int x = 0, end; x < labels.width; x = end) {
      const T label = labels(x, y);
      end = EndOfRun(labels.line(y), x, label);
      if (label <= 0) continue;
      if (all.size() <= size_t(label)) all.resize(label + 1);
      std::vector<RowExtremes>& rows = all[label];
      if (rows.empty() || rows.back().y != y) rows.push_back({y, x, x});
      rows.back().right = end - 1;
    }
  }
  return all;
}

// Of the pixels that still hold the label: in place, lower labels may have taken some.
template <class T>
std::vector<PointDouble> HullOf(Plane<const T> labels, T label, std::span<const RowExtremes> rows) {
  std::vector<PointDouble> points;
  for (auto [y, left, right] : rows) {
    while (left <= right && labels(left, y) != label) ++left;
    while (left <= right && labels(right, y) != label) --right;
    if (left <= right) points.push_back({double(left), double(y)});
    if (left < right) points.push_back({double(right), double(y)});
  }
  return ConvexHull(std::move(points));
}

// From the first to the last pixel of the outline in each row.
template <class T>
void FillPolygonRows(Plane<T> pixels, std::span<const PointDouble> corners, T label) {
  if (corners.empty()) return;
  const auto [highest, lowest] = std::ranges::minmax(corners, {}, &PointDouble::y);
  const int top = int(highest.y);
  std::vector<RowSpan> spans(int(lowest.y) - top + 1, {pixels.width, 0});
  for (size_t i = 0; i < corners.size(); ++i) {
    RasterLine side{NearestPixel(corners[i]), NearestPixel(corners[(i + 1) % corners.size()])};
    if (side.start.x < side.end.x) std::swap(side.start, side.end);  // ties go to the left end
    for (uint64_t k = 0; k < side.size(); ++k) {
      const auto [x, y] = side[k];
      RowSpan& span = spans[y - top];
      span = {std::min(span.first, x), std::max(span.end, x + 1)};
    }
  }
  for (int y = top; const RowSpan span : spans)
    std::fill_n(&pixels(span.first, y++), span.end - span.first, label);
}

// Both may be the same pixels.
template <class T>
void FillHulls(Plane<const T> labels, Plane<T> filled) {
  const auto extremes = FindRowExtremes(labels);
  for (size_t label = 1; label < extremes.size(); ++label)
    FillPolygonRows(filled, HullOf(labels, T(label), extremes[label]), T(label));
}

}  // namespace

Status ConvexImpl(const GRImage_struct* source, GRImage_struct* destination) {
  return StatusOf([&] {
    ThrowUnless(source && destination, kNotAnImage);
    ThrowUnless(destination->type == source->type, kTypeNotSupported);
    ForPixelType<PixelU8, PixelI16>(source->type, [&]<class P>(P) {
      WriteApart(source, destination, [&](GRImage_struct* target) {
        const bool inPlace = source == destination;
        PrepareDestination(source, target);
        ThrowIfError(inPlace ? CopyImagePixels(source, target) : ClearImage(target));
        FillHulls(PixelsOf<P>(inPlace ? target : source), WritablePixelsOf<P>(target));
      });
    });
  });
}
