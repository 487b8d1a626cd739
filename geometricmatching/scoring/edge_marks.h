// The pixels on which edge points fall: 255 there, 0 elsewhere.
#pragma once

#include <atomic>

#include "frame/parallel.h"
#include "geometricmatching/curves/edge_points.h"
#include "geometricmatching/scoring/match.h"
#include "platform/services/runtime/large_lists.h"

namespace GeometricMatching {

// Rasterises curve points into a plane with one byte to a pixel. The constructor clears the whole
// plane before it marks the given curves, and more points may follow through Mark. The GreyPlane
// that it converts to is a view of the same bytes and must not outlive it.
class EdgeMarks {
 public:
  explicit EdgeMarks(TemplateSize size, std::span<const ModelCurve> curves = {})
      : size_(size), marks_(NewLargeArray<uint8_t>(size_t(size.width) * size.height)) {
    ParallelRows(size.height, size.width, [&](int begin, int end) {
      std::fill_n(&marks_[size_t(begin) * size_.width], size_t(end - begin) * size_.width,
                  uint8_t{0});
    });
    constexpr size_t kWorkOfAPoint = 16;
    size_t points = 0;
    for (const ModelCurve& curve : curves) points += curve.points.size();
    const auto mark = [&](int begin, int end) {
      for (const ModelCurve& curve : curves.subspan(begin, end - begin))
        for (const PointDouble point : curve.points) Mark(point);
    };
    if (!curves.empty())
      ParallelRows(int(curves.size()), kWorkOfAPoint * points / curves.size(), mark);
  }

  // Coordinates lose their fraction; a point outside is passed over. From any thread.
  void Mark(PointDouble p) {
    // The cast to int cuts towards zero, so -0.4 lands on pixel 0 and is let in, while -1 is not.
    // Relaxed stores suffice, because threads that meet on a byte write the same 255.
    if (p.x > -1 && p.y > -1 && p.x < size_.width && p.y < size_.height)
      std::atomic_ref(marks_[size_t(int(p.y)) * size_.width + int(p.x)])
          .store(255, std::memory_order_relaxed);
  }
  operator GreyPlane() const { return {marks_.get(), size_.width, size_.width, size_.height}; }

 private:
  TemplateSize size_;
  LargeArray<uint8_t> marks_;
};

}  // namespace GeometricMatching
