/*
 * Turns the pixels of a label into rows of grey levels and their averages. An UprightView is aimed
 * at a box first, which fixes the outline, scale and size that its other methods rely on. Sampling
 * then resamples the requested rows into one image that the view keeps, and averaging goes through
 * the same image, so either call overwrites the previous samples.
 */
#include "codes/linear/scan/profiles.h"

#include "geometry/points.h"
#include "geometry/sampling/quadrilateral.h"
#include "platform/services/images/colour.h"
#include "platform/services/images/pixel_types.h"

namespace barcode {

float WhiteLevel(const GRImage_struct* image) {
  constexpr int kSamplesAcross = 256;
  float white = 255;
  if (!IsOneOf<PixelI16, PixelU16, PixelFloat32, PixelRGBU64>(image->type)) return white;
  // The step keeps at most 256 samples each way: 255 columns give step 1, and 1000 give step 4, so
  // 250 samples.
  const int xStep = image->width / kSamplesAcross + 1, yStep = image->height / kSamplesAcross + 1;
  ForGreyOrColourType(image->type, [&]<class P>(P) {
    for (int y = 0; y < image->height; y += yStep) {
      for (int x = 0; x < image->width; x += xStep) {
        const float level = LevelOf(PixelsOf<P>(image)(x, y));
        // An infinite pixel would otherwise become the white level.
        if (std::isfinite(level)) white = std::max(white, level);
      }
    }
  });
  return white;
}

void AverageLineProfiles(const GRImage_struct* image, int left, int right, Rows rows,
                         std::vector<double>& profile) {
  // profile[0] belongs to column `left`. The sums are divided by `rows.count` at the end, so that
  // must not be 0.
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
  // A box 300 pixels wide gives scale 2 and 600 columns, one of 2048 gives 0.5 and 1024.
  scale_ = std::min(2.0, kMostColumns / WidthOf(box));
  width_ = int(std::min(kMostColumns, 2 * WidthOf(box)));
  height_ = Saturate<int>(scale_ * HeightOf(box) + 0.5);
}

bool UprightView::BeginsOutsideImage() const {
  const auto outside = [&](PointDouble at) {
    return at.x < 0 || at.y < 0 || at.x > image_->width - 1 || at.y > image_->height - 1;
  };
  // Corners 0 and 3 are the ends of the left side, where the columns begin.
  return outside(ToDouble(outline_[0])) || outside(ToDouble(outline_[3]));
}

const GRImage_struct* UprightView::Sample(Rows rows) {
  const auto at = [&](int top, int bottom, int row) {
    const PointDouble from = ToDouble(outline_[top]), side = ToDouble(outline_[bottom]) - from;
    // Row 0 lies on the top side and row height_ - 1 on the bottom one. The maximum avoids a
    // division by zero when there is a single row.
    return ToFloat(from + double(row) / std::max(height_ - 1, 1) * side);
  };
  const int last = rows.first + rows.step * (rows.count - 1);
  const PointFloat corners[] = {at(0, 3, rows.first), at(1, 2, rows.first), at(1, 2, last),
                                at(0, 3, last)};
  ThrowIfError(ResampleQuadrilateral(image_, samples_, corners, /*interpolation=*/1, width_,
                                     rows.count, /*frameWidth=*/0, outside_));
  return samples_;
}

void UprightView::Average(Rows rows, std::vector<double>& profile) {
  AverageLineProfiles(Sample(rows), 0, width_, {0, 1, rows.count}, profile);
}

}  // namespace barcode
