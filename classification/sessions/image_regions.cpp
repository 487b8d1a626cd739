/*
 * Decides how a region is to be read and makes the pictures that sessions keep. PlainRectangle
 * separates regions that a crop can serve from those that need a mask; Thumbnail shrinks into a
 * scratch image and passes it to StoreImage, and CopyImageTo hands a stored picture back.
 */
#include "classification/sessions/image_regions.h"

#include "operators/geometric/scaling.h"
#include "platform/services/images/scratch_image.h"
#include "platform/services/regions/angles.h"
#include "platform/services/regions/roi_shapes.h"

namespace Classification {

std::optional<RectBounds> PlainRectangle(const ROI_struct* roi) {
  if (GetROIContourCount(roi) == 0) return std::nullopt;
  // This comes before the count of contours, so an open region throws even when it has several.
  ThrowUnless(ROIIsClosed(roi), kRegionNotClosed);
  if (GetROIContourCount(roi) > 1) return std::nullopt;
  const ROIContour_struct* contour = GetROIContour(roi, 0);
  ThrowUnless(contour && ValidateROIContour(contour) == kSuccess, kBadRegion);
  // A rotated rectangle counts as upright at an angle of exactly 0.
  const bool upright =
      contour->kind == OVRA_CONTOUR_RECT ||
      (contour->kind == OVRA_CONTOUR_ROTATED_RECT && AngleDegrees(contour->words[4]) == 0);
  return upright ? std::optional(roi->bounds) : std::nullopt;
}

StoredImage StoreImage(const GRImage_struct* image) {
  const auto stored = std::make_shared<OwnedArray2D>();
  stored->Load(image);
  return stored;
}

StoredImage Thumbnail(const GRImage_struct* image, const ROI_struct* roi) {
  constexpr double kLongestSide = 64;
  constexpr uint32_t kBilinear = 1;
  if (!image || image->width == 0 || image->height == 0) return nullptr;
  const RectBounds bounds =
      GetROIContourCount(roi) > 0 ? roi->bounds : RectBounds{0, 0, image->width, image->height};
  const double width = std::max(double(bounds.right) - bounds.left, 0.0);
  const double height = std::max(double(bounds.bottom) - bounds.top, 0.0);
  // 640 x 480 gives 10 and so 64 x 48; 20 x 10 gives 1 and is not enlarged. A side that would
  // round to 0 becomes 1 below, as 3 does beside 640.
  const double divisor = std::max(std::max(width, height) / kLongestSide, 1.0);
  const auto reduced = [&](double side) { return std::max(int(side / divisor + 0.5), 1); };
  const AutoGRImage thumbnail(image->type);
  ThrowIfError(ResampleImageWithOverlays(image, thumbnail, bounds, reduced(width), reduced(height),
                                         kBilinear, /*keepOverlays=*/false));
  return StoreImage(thumbnail);
}

void CopyImageTo(const StoredImage& stored, GRImage_struct* destination) {
  if (stored) return stored->CopyTo(destination);
  if (destination) ThrowIfError(ResizeImage(destination, 0, 0));
}

}  // namespace Classification
