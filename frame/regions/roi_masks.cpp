/*
 * Draws regions into masks. Both entry points only choose size and background and then share
 * Render, which strips the mask of calibration and overlays before it is drawn.
 */
#include "frame/regions/roi_masks.h"

#include "calibration/view/invalidate.h"

namespace {

Status Render(GRImage_struct* mask, int width, int height, const ROI_struct* roi, int inside,
              int outside, uint32_t* sticksOut) {
  // Errors thrown inside come back as a Status. The mask is checked first because the next call
  // already works on it.
  return StatusOf([&] {
    ThrowUnless(mask, kNotAnImage);
    InvalidateCalibrationAndOverlays(mask);
    return ROIToMaskImpl2(mask, width, height, roi, inside, outside, sticksOut);
  });
}

}  // namespace

Status ROIToMaskCoreAt(GRImage_struct* mask, int width, int height, const ROI_struct* roi,
                       int value, uint32_t* sticksOut) {
  return Render(mask, width, height, roi, value, /*outside=*/0, sticksOut);
}

Status ROIToMaskCoreEx(GRImage_struct* mask, const ImageInfo* model, const ROI_struct* roi,
                       int value, int outsideValue, uint32_t* sticksOut) {
  return Render(mask, model ? model->width : kSizeOfRegion, model ? model->height : kSizeOfRegion,
                roi, value, outsideValue, sticksOut);
}
