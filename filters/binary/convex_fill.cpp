#include "filters/binary/convex_fill.h"

#include <mutex>

#include "frame/objects/image_holder.h"
#include "frame/parallel.h"
#include "geometry/convex_hull.h"
#include "platform/kernels/runs.h"
#include "platform/services/images/pixel_types.h"
#include "platform/services/regions/raster.h"

namespace {

struct RowExtremes {
  int y, left, right;  // both lie inside
};

// Of an image, by label, in any order.
template <class T>
std::vector<std::vector<RowExtremes>> FindRowExtremes(Plane<const T> labels) {
  std::vector<std::vector<RowExtremes>> all;
  std::mutex mutex;
  constexpr size_t kCostOfPixel = 4;
  ParallelRows(labels.height, labels.width * kCostOfPixel, [&](int firstRow, int endRow) {
    std::vector<std::vector<RowExtremes>> found;
    for (int y = firstRow; y < endRow; ++y) {
      for (int x = 0, end; x < labels.width; x = end) {
        const T label = labels(x, y);
        end = EndOfRun(labels.line(y), x, label);
        if (label <= 0) continue;
        if (found.size() <= size_t(label)) found.resize(label + 1);
        std::vector<RowExtremes>& rows = found[label];
        if (rows.empty() || rows.back().y != y) rows.push_back({y, x, x});
        rows.back().right = end - 1;
      }
    }
    const std::lock_guard lock(mutex);
    if (all.size() < found.size()) all.resize(found.size());
    for (size_t label = 0; label < found.size(); ++label)
      all[label].insert(all[label].end(), found[label].begin(), found[label].end());
  });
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
PolygonRows RowsOfPolygon(std::span<const PointDouble> corners) {
  if (corners.empty()) return {};
  const auto [highest, lowest] = std::ranges::minmax(corners, {}, &PointDouble::y);
  PolygonRows rows{int(highest.y), {}};
  rows.spans.resize(int(lowest.y) - rows.firstRow + 1, {INT32_MAX, 0});
  for (size_t i = 0; i < corners.size(); ++i) {
    RasterLine side{NearestPixel(corners[i]), NearestPixel(corners[(i + 1) % corners.size()])};
    if (side.start.x < side.end.x) std::swap(side.start, side.end);  // ties go to the left end
    for (uint64_t k = 0; k < side.size(); ++k) {
      const auto [x, y] = side[k];
      RowSpan& span = rows.spans[y - rows.firstRow];
      span = {std::min(span.first, x), std::max(span.end, x + 1)};
    }
  }
  return rows;
}

// From the lowest label up. Both may be the same image.
template <class T>
void FillHulls(Plane<const T> labels, Plane<T> out) {
  const auto extremes = FindRowExtremes(labels);
  std::vector<PolygonRows> hulls(extremes.size());
  const auto find = [&](size_t label) {
    hulls[label] = RowsOfPolygon(HullOf(labels, T(label), extremes[label]));
  };
  size_t rows = 0;
  for (const auto& found : extremes) rows += found.size();
  constexpr size_t kCostOfRow = 512;
  ParallelRows(int(hulls.size()), rows * kCostOfRow / std::max<size_t>(hulls.size(), 1),
               [&](int begin, int end) {
                 for (int label = begin; label < end; ++label) find(label);
               });

  const auto fill = [&](size_t label, int begin, int end) {
    const auto& [top, spans] = hulls[label];
    for (int y = std::max(begin, top); y < std::min(end, top + int(spans.size())); ++y) {
      const RowSpan span = spans[y - top];
      std::fill_n(&out(span.first, y), span.end - span.first, T(label));
    }
  };
  if (labels.first != out.first) {
    return ParallelRows(out.height, out.width * sizeof(T), [&](int begin, int end) {
      for (size_t label = 1; label < hulls.size(); ++label) fill(label, begin, end);
    });
  }
  // In place, a hull counts as found only if the lower ones have left its row ends alone.
  for (size_t label = 1; label < hulls.size(); ++label) {
    const auto isCovered = [&](const RowExtremes& row) {
      return labels(row.left, row.y) != T(label) || labels(row.right, row.y) != T(label);
    };
    if (std::ranges::any_of(extremes[label], isCovered)) find(label);
    fill(label, 0, out.height);
  }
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
