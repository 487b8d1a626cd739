// The regions of a calibration.
#pragma once

#include <memory>

#include "calibration/data/box.h"
#include "platform/services/images/pixel_types.h"
#include "platform/services/images/scratch_image.h"
#include "platform/services/regions/roi.h"

namespace Calibration {

// A copy of a region with its mask. It never changes.
class RegionHolder {
 public:
  explicit RegionHolder(const ROI_struct* roi);

  const ROI_struct* roi() const { return roi_; }
  // At its offset.
  const GRImage_struct* mask() const { return mask_; }
  // From the first pixel of the mask to its last.
  Box box() const;

  // Pixel (x, y) reaches from there to (x + 1, y + 1).
  bool Contains(PointDouble p) const {
    const double x = p.x - mask_->xOffset, y = p.y - mask_->yOffset;
    return x >= 0 && y >= 0 && x < mask_->width && y < mask_->height &&
           PixelsOf<PixelU8>(mask_)(int(x), int(y)) != 0;
  }

 private:
  AutoROI roi_;
  AutoGRImage mask_{OVRA_IMAGE_U8};
};

// Null is the whole image.
using Region = std::shared_ptr<const RegionHolder>;

// Null for a region that is null or has no contours.
Region MakeRegion(const ROI_struct* roi);
inline bool IsIn(const Region& region, PointDouble p) { return !region || region->Contains(p); }

// A copy; an empty one for null.
AutoROI MovedROI(const ROI_struct* roi, Point_struct by);

// Throws kCalibrationBadRegion unless the region is null, or lies in an image of that size and
// consists of rectangles, ovals, polygons and annuli.
void ValidateCalibrationROI(const ROI_struct* roi, int width, int height);

}  // namespace Calibration
