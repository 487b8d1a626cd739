/*
 * Copies regions, moves them and checks them for a calibration. RegionHolder draws its mask from
 * its own copy, so later changes to the caller's region do not reach it. Failures of the region
 * calls are thrown, not returned.
 */
#include "calibration/data/region.h"

#include "platform/services/regions/roi_pixels.h"
#include "platform/services/regions/roi_shapes.h"

namespace Calibration {

RegionHolder::RegionHolder(const ROI_struct* roi) {
  ThrowIfError(CopyROI(roi, roi_));
  ThrowIfError(
      ROIToMaskImpl2(mask_, kSizeOfRegion, kSizeOfRegion, roi_, /*inside=*/255, /*outside=*/0));
}

Box RegionHolder::box() const {
  const PointDouble corner = PixelCentre({mask_->xOffset, mask_->yOffset});
  return {corner, corner + PixelCentre({mask_->width - 1, mask_->height - 1})};
}

Region MakeRegion(const ROI_struct* roi) {
  return GetROIContourCount(roi) ? std::make_shared<RegionHolder>(roi) : nullptr;
}

AutoROI MovedROI(const ROI_struct* roi, Point_struct by) {
  AutoROI moved;
  if (roi) ThrowIfError(CopyROI(roi, moved));
  if (by.x == 0 && by.y == 0) return moved;
  for (ROIContour_struct& contour : WritableContoursOf(moved))
    ThrowIfError(MoveROIContour(&contour, by.x, by.y));
  // The contours were moved one by one, so the bounds of the whole still describe the old place
  // until this call.
  UpdateROIBoundingRect(moved);
  return moved;
}

void ValidateCalibrationROI(const ROI_struct* roi, int width, int height) {
  if (!roi) return;
  // Right and bottom may equal the image size: in an image 640 wide, right = 640 passes and 641
  // throws. Bounds without any extent pass too.
  const auto [left, top, right, bottom] = roi->bounds;
  ThrowUnless(0 <= left && left <= right && right <= width, kCalibrationBadRegion);
  ThrowUnless(0 <= top && top <= bottom && bottom <= height, kCalibrationBadRegion);
  for (const ROIContour_struct& contour : ContoursOf(roi)) {
    const uint32_t kind = contour.kind;
    ThrowUnless(kind == OVRA_CONTOUR_RECT || kind == OVRA_CONTOUR_OVAL ||
                    kind == OVRA_CONTOUR_POLYGON || kind == OVRA_CONTOUR_ANNULUS ||
                    kind == OVRA_CONTOUR_ROTATED_RECT,
                kCalibrationBadRegion);
  }
}

}  // namespace Calibration
