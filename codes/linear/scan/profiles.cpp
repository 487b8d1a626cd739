#include "codes/linear/scan/profiles.h"

#include "geometry/points.h"
#include "geometry/sampling/quadrilateral.h"
#include "platform/services/images/colour.h"
#include "platform/services/images/pixel_types.h"

namespace barcode {

void AverageLineProfiles(const GRImage_struct* image, int left, int right, Rows rows,
                         std::vector<double>& profile) {
  profile.assign(right - left, 0);
  ForGreyOrColourType(image->type, [&]<class P>(P) {
    for (int i = 0; i < rows.count; ++i) {
      const auto* const row = &PixelsOf<P>(image)(left, rows.first + i * rows.step);
      for (size_t x = 0; x < profile.size(); ++x) profile[x] += LevelOf(row[x]);
    }
  });
  for (double& level : profile) level /= rows.count;
}

void UprightView::Aim(const TurnedBox& box) {
  constexpr double kMostColumns = 1024;
  outline_ = OutlineOf(box);
  scale_ = std::min(2.0, kMostColumns / WidthOf(box));
  width_ = int(std::min(kMostColumns, 2 * WidthOf(box)));
  height_ = Saturate<int>(scale_ * HeightOf(box) + 0.5);
}

bool UprightView::BeginsOutsideImage() const {
  const auto outside = [&](PointDouble at) {
    return at.x < 0 || at.y < 0 || at.x > image_->width - 1 || at.y > image_->height - 1;
  };
  return outside(ToDouble(outline_[0])) || outside(ToDouble(outline_[3]));
}

const GRImage_struct* UprightView::Sample(Rows rows) {
  const auto at = [&](int top, int bottom, int row) {
    const PointDouble from = ToDouble(outline_[top]), side = ToDouble(outline_[bottom]) - from;
    return ToFloat(from + double(row) / std::max(height_ - 1, 1) * side);
  };
  const int last = rows.first + rows.step * (rows.count - 1);
  const PointFloat corners[] = {at(0, 3, rows.first), at(1, 2, rows.first), at(1, 2, last),
                                at(0, 3, last)};
  ThrowIfError(ResampleQuadrilateral(image_, samples_, corners, /*interpolation=*/1, width_,
                                     rows.count, /*frameWidth=*/0, kLevelOutsideImage));
  return samples_;
}

void UprightView::Average(Rows rows, std::vector<double>& profile) {
  AverageLineProfiles(Sample(rows), 0, width_, {0, 1, rows.count}, profile);
}

}  // namespace barcode
