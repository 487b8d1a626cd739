#include "filters/binary/convex_fill.h"

#include <map>
#include <mutex>
#include <numeric>

#include "frame/objects/image_holder.h"
#include "frame/parallel.h"
#include "frame/regions/pixel_run.h"
#include "geometry/convex_hull.h"
#include "platform/kernels/runs.h"
#include "platform/services/images/pixel_types.h"
#include "platform/services/regions/raster.h"
#include "platform/services/runtime/large_lists.h"

namespace {

// Those of some rows, label by label.
class RunsByLabel {
 public:
  template <class T>
  RunsByLabel(Plane<const T> labels, int firstRow, int endRow) {
    LargeVector<std::pair<size_t, PixelRun>> found;
    size_t highest = 0;
    for (int y = firstRow; y < endRow; ++y) {
      for (int x = 0, end; x < labels.width; x = end) {
        const T label = labels(x, y);
        end = EndOfRun(labels.line(y), x, label);
        if (label <= 0) continue;
        found.push_back({size_t(label), {x, end, y}});
        highest = std::max<size_t>(highest, label);
      }
    }
    starts_.resize(highest + 3);
    for (const auto& [label, run] : found) ++starts_[label + 2];
    std::partial_sum(starts_.begin(), starts_.end(), starts_.begin());
    runs_.resize(found.size());
    for (const auto& [label, run] : found) runs_[starts_[label + 1]++] = run;
    starts_.pop_back();  // filling has moved each start on to that of the next label
  }

  size_t runCount() const { return runs_.size(); }
  size_t labelCount() const { return starts_.size() - 1; }
  PixelRuns operator[](size_t label) const {
    if (label >= labelCount()) return {};
    return {runs_.data() + starts_[label], runs_.data() + starts_[label + 1]};
  }

 private:
  std::vector<uint32_t> starts_;
  LargeVector<PixelRun> runs_;
};

template <class T>
class HullFiller {
 public:
  explicit HullFiller(Plane<const T> labels) : labels_(labels) {
    FindRuns();
    size_t runCount = 0;
    for (const auto& [firstRow, runs] : bands_) {
      hulls_.resize(std::max(hulls_.size(), runs.labelCount()));
      runCount += runs.runCount();
    }
    constexpr size_t kCostOfRun = 256;
    const int count = int(hulls_.size());
    ParallelRows(count, runCount * kCostOfRun / std::max(count, 1), [&](int begin, int end) {
      Sides sides;
      for (int label = begin; label < end; ++label) FindHull(label, sides);
    });
  }

  // From the lowest label up.
  void FillApart(Plane<T> out) const {
    ParallelRows(out.height, out.width * sizeof(T), [&](int begin, int end) {
      for (size_t label = 1; label < hulls_.size(); ++label) Fill(label, out, begin, end);
    });
  }

  // `out` holds the labels themselves. A hull counts as found only if the lower ones have left its
  // row ends alone.
  void FillInPlace(Plane<T> out) {
    Sides sides;
    for (size_t label = 1; label < hulls_.size(); ++label) {
      if (HasLostRowEnds(label)) FindHull(label, sides);
      Fill(label, out, 0, out.height);
    }
  }

 private:
  // The corners of a hull from the top down. Both sides have those of the top and bottom rows.
  struct Sides {
    std::vector<Point_struct> left, right;
  };

  void FindRuns() {
    std::mutex mutex;
    constexpr size_t kCostOfPixel = 4;
    ParallelRows(labels_.height, labels_.width * kCostOfPixel, [&](int begin, int end) {
      RunsByLabel runs(labels_, begin, end);
      const std::lock_guard lock(mutex);
      bands_.emplace(begin, std::move(runs));
    });
  }

  // Calls visit(y, first, last) with the outermost pixels of a label in each row, from the top
  // down.
  template <class Visit>
  void ForRowsOf(size_t label, const Visit& visit) const {
    for (const auto& [firstRow, band] : bands_) {
      const PixelRuns runs = band[label];
      for (size_t i = 0; i < runs.size(); ++i) {
        const auto [first, end, y] = runs[i];
        while (i + 1 < runs.size() && runs[i + 1].y == y) ++i;
        visit(y, first, runs[i].end - 1);
      }
    }
  }

  bool HasLostRowEnds(size_t label) const {
    bool lost = false;
    ForRowsOf(label, [&](int y, int first, int last) {
      lost |= labels_(first, y) != T(label) || labels_(last, y) != T(label);
    });
    return lost;
  }

  // Of the pixels that still hold the label: in place, lower labels may have taken some.
  void FindHull(size_t label, Sides& sides) {
    auto& [left, right] = sides;
    left.clear();
    right.clear();
    ForRowsOf(label, [&](int y, int first, int last) {
      while (first <= last && labels_(first, y) != T(label)) ++first;
      while (first <= last && labels_(last, y) != T(label)) --last;
      if (first > last) return;
      ExtendHullChain<Turning::kCounterClockwise>(left, 0, Point_struct{first, y});
      ExtendHullChain<Turning::kClockwise>(right, 0, Point_struct{last, y});
    });
    hulls_[label] = RowsWithin(sides);
  }

  // From the first to the last pixel of the outline in each row.
  static PolygonRows RowsWithin(const Sides& sides) {
    const auto& [left, right] = sides;
    if (left.empty()) return {};
    PolygonRows rows{left.front().y, {}};
    rows.spans.resize(left.back().y - rows.firstRow + 1, {INT32_MAX, 0});
    const auto draw = [&](Point_struct from, Point_struct to) {
      if (from.x < to.x) std::swap(from, to);  // ties go to the left end
      const RasterLine line{from, to};
      for (uint64_t k = 0; k < line.size(); ++k) {
        const auto [x, y] = line[k];
        RowSpan& span = rows.spans[y - rows.firstRow];
        span = {std::min(span.first, x), std::max(span.end, x + 1)};
      }
    };
    for (const auto* side : {&left, &right}) {
      for (size_t i = 1; i < side->size(); ++i) draw((*side)[i - 1], (*side)[i]);
    }
    draw(left.front(), right.front());
    draw(left.back(), right.back());
    return rows;
  }

  void Fill(size_t label, Plane<T> out, int firstRow, int endRow) const {
    const auto& [top, spans] = hulls_[label];
    for (int y = std::max(firstRow, top); y < std::min(endRow, top + int(spans.size())); ++y) {
      const RowSpan span = spans[y - top];
      std::fill_n(&out(span.first, y), span.end - span.first, T(label));
    }
  }

  Plane<const T> labels_;
  std::map<int, RunsByLabel> bands_;  // by their first rows
  std::vector<PolygonRows> hulls_;    // by label
};

}  // namespace

Status ConvexImpl(const GRImage_struct* source, GRImage_struct* destination) {
  return StatusOf([&] {
    ThrowUnless(source && destination, kNotAnImage);
    ThrowUnless(destination->type == source->type, kTypeNotSupported);
    ForPixelType<PixelU8, PixelI16>(source->type, [&]<class P>(P) {
      if (source != destination) {
        const HullFiller hulls(PixelsOf<P>(source));
        PrepareDestination(source, destination);
        ThrowIfError(ClearImage(destination));
        return hulls.FillApart(WritablePixelsOf<P>(destination));
      }
      WriteApart(source, destination, [&](GRImage_struct* target) {
        PrepareDestination(source, target);
        ThrowIfError(CopyImagePixels(source, target));
        HullFiller(PixelsOf<P>(target)).FillInPlace(WritablePixelsOf<P>(target));
      });
    });
  });
}
