#include "operators/statistics/region_areas.h"

#include <optional>
#include <vector>

#include "geometry/points.h"
#include "platform/services/images/images.h"
#include "platform/services/images/pixel_types.h"

namespace {

// The area within a closed outline is a sum over its edges. So one pass over the edges between
// pixels of different labels, each counted for the label on either side, gives all areas.
class OutlineSums {
 public:
  OutlineSums(const MaskPart& part, const ImageCalibrationView& view,
              std::span<QuantifyReport2> regions)
      : view_(view),
        regions_(regions),
        firstCorner_{part.imageX - 0.5, part.imageY - 0.5},
        twiceAreas_(regions.size() + 1),
        corners_(part.width + 1),
        cornersAbove_(corners_) {}

  // For the corners between rows y - 1 and y, whose labels have a 0 at either end. Around corner x:
  //   above[x] | above[x + 1]
  //   ---------+-------------
  //   below[x] | below[x + 1]
  void AddRow(int y, std::span<const uint16_t> above, std::span<const uint16_t> below) {
    ConvertCorners(y, above, below);
    for (size_t i = 0; i < columns_.size(); ++i) {
      const int x = columns_[i];
      AddEdge(above[x], above[x + 1], cornersAbove_[x], corners_[x]);
      if (above[x + 1] != below[x + 1])
        AddEdge(below[x + 1], above[x + 1], corners_[x], corners_[x + 1]);
      // The first corners lie outside the image, which alone does not count against them.
      const PointDouble corner = CornerAt(x, y);
      const bool outside = std::min(corner.x, corner.y) < 0;
      if (valid_[i] || (outside && view_.IsPointInCalibratedRegion(corner))) continue;
      for (const uint16_t label : {above[x], above[x + 1], below[x], below[x + 1]}) {
        if (label > 0 && label <= regions_.size()) regions_[label - 1].calibrationValid = 0;
      }
    }
    std::swap(corners_, cornersAbove_);
  }

  void Finish() {
    for (size_t i = 0; i < regions_.size(); ++i) {
      if (regions_[i].numPixels > 0) regions_[i].area = float(std::abs(twiceAreas_[i + 1]) / 2);
    }
  }

 private:
  PointDouble CornerAt(int x, int y) const { return {firstCorner_.x + x, firstCorner_.y + y}; }

  // Only those that lie on an outline.
  void ConvertCorners(int y, std::span<const uint16_t> above, std::span<const uint16_t> below) {
    columns_.clear();
    points_.clear();
    for (int x = 0; x < int(corners_.size()); ++x) {
      if (above[x] == above[x + 1] && below[x] == below[x + 1] && above[x] == below[x]) continue;
      columns_.push_back(x);
      points_.push_back(CornerAt(x, y));
    }
    valid_.resize(points_.size());
    view_.PixelToRealWorld(points_, valid_.data());
    if (!reference_ && !points_.empty()) reference_ = points_[0];
    for (size_t i = 0; i < points_.size(); ++i) corners_[columns_[i]] = points_[i] - *reference_;
  }

  // The edge runs clockwise, on the screen, around the label inside.
  void AddEdge(uint16_t inside, uint16_t outside, PointDouble from, PointDouble to) {
    if (inside == outside) return;
    if (inside < twiceAreas_.size()) twiceAreas_[inside] += Cross(from, to);
    if (outside < twiceAreas_.size()) twiceAreas_[outside] -= Cross(from, to);
  }

  const ImageCalibrationView& view_;
  std::span<QuantifyReport2> regions_;
  PointDouble firstCorner_;
  std::optional<PointDouble> reference_;  // keeps the digits when the origin is far away
  std::vector<double> twiceAreas_;        // by label
  std::vector<PointDouble> corners_, cornersAbove_, points_;
  std::vector<int32_t> columns_, valid_;
};

}  // namespace

Status QuantifyRegionAreasCalibrated(const GRImage_struct* image, const GRImage_struct* labels,
                                     const ImageCalibrationView& view,
                                     std::span<QuantifyReport2> regions) {
  return StatusOf([&] {
    const MaskPart part =
        labels ? CalcMaskPart(*image, *labels) : MaskPart{0, 0, 0, 0, image->width, image->height};
    OutlineSums sums(part, view, regions);
    std::vector<uint16_t> above(part.width + 2), below(above);
    for (int y = 0; y < part.height; ++y) {
      const std::span<uint16_t> row(below.data() + 1, part.width);
      if (labels) {
        ForIntegerType(labels->type, [&]<class P>(P) {
          const auto covered = PixelsOf<P>(labels).line(part.maskY + y);
          std::ranges::copy(covered.subspan(part.maskX, part.width), row.begin());
        });
      } else {
        std::ranges::fill(row, 1);
      }
      sums.AddRow(y, above, below);
      std::swap(above, below);
    }
    std::ranges::fill(below, 0);
    sums.AddRow(part.height, above, below);
    sums.Finish();
  });
}
