// Finds the curve ends near a point.
#pragma once

#include "geometricmatching/curves/model_curve.h"
#include "platform/kernels/numbers.h"

namespace GeometricMatching {

struct EndId {
  uint32_t curve;  // an index into the list
  CurveEnd end;

  auto operator<=>(const EndId&) const = default;
};

inline constexpr CurveEnd kBothEnds[] = {CurveEnd::kFirst, CurveEnd::kLast};

class EndGrid {
 public:
  // Empty, with at most about eight cells for each end of the curves.
  explicit EndGrid(std::span<const ModelCurve> curves) {
    PointDouble high = low_ = curves.empty() ? PointDouble{} : curves[0].points[0];
    for (const ModelCurve& curve : curves) {
      for (const PointDouble p : {curve.points.front(), curve.points.back()}) {
        low_ = {std::min(low_.x, p.x), std::min(low_.y, p.y)};
        high = {std::max(high.x, p.x), std::max(high.y, p.y)};
      }
    }
    const PointDouble size = high - low_;
    const double cells = 8.0 * curves.size() + 1;
    constexpr double kSmallestCell = 8;
    scale_ = 1 / std::max({kSmallestCell, std::sqrt(size.x * size.y / cells),
                           (size.x + size.y) / cells});
    last_ = {int(size.x * scale_), int(size.y * scale_)};
    heads_.assign(size_t(last_.x + 1) * (last_.y + 1), kNone);
  }

  void Insert(PointDouble at, EndId id) {
    const auto [x, y] = CellOf(at);
    entries_.push_back({id, Head(x, y)});
    Head(x, y) = uint32_t(entries_.size() - 1);
  }

  // Visits all ends within `radius`, and some beyond, in no order. An end for which `visit`
  // returns false is forgotten.
  void ForEachNear(PointDouble at, double radius, auto visit) {
    const PointDouble corner{radius, radius};
    const Point_struct first = CellOf(at - corner), last = CellOf(at + corner);
    for (int y = first.y; y <= last.y; ++y) {
      for (int x = first.x; x <= last.x; ++x) {
        for (uint32_t* link = &Head(x, y); *link != kNone;) {
          Entry& entry = entries_[*link];
          if (visit(entry.id)) {
            link = &entry.next;
          } else {
            *link = entry.next;
          }
        }
      }
    }
  }

 private:
  static constexpr uint32_t kNone = UINT32_MAX;
  struct Entry {
    EndId id;
    uint32_t next;
  };

  Point_struct CellOf(PointDouble p) const {
    const PointDouble cell = scale_ * (p - low_);
    return {int(Limited<double>(cell.x, 0, last_.x)), int(Limited<double>(cell.y, 0, last_.y))};
  }
  uint32_t& Head(int x, int y) { return heads_[size_t(y) * (last_.x + 1) + x]; }

  PointDouble low_;
  double scale_;
  Point_struct last_;
  std::vector<uint32_t> heads_;
  std::vector<Entry> entries_;
};

}  // namespace GeometricMatching
