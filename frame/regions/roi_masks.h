// Regions become masks and masks become regions, pixel for pixel.
#pragma once

#include "frame/regions/pixel_run.h"
#include "platform/services/images/images.h"
#include "platform/services/regions/roi_pixels.h"

// ROIToMaskImpl2 for a mask that loses its calibration and overlays. It takes the given size, or
// the model's; with kSizeOfRegion, or without a model, size and offset are the region's.
Status ROIToMaskCoreAt(GRImage_struct* mask, int width, int height, const ROI_struct* roi,
                       int value, uint32_t* sticksOut = nullptr);
Status ROIToMaskCoreEx(GRImage_struct* mask, const ImageInfo* model, const ROI_struct* roi,
                       int value, int outsideValue, uint32_t* sticksOut = nullptr);
inline Status ROIToMaskCore(GRImage_struct* mask, const ImageInfo* model, const ROI_struct* roi,
                            int value, uint32_t* sticksOut = nullptr) {
  return ROIToMaskCoreEx(mask, model, roi, value, /*outsideValue=*/0, sticksOut);
}

struct TracingOptions {
  int32_t pointLimit = INT32_MAX;  // of all contours together
  bool externalOnly = false;       // no contours for holes
};

// Appends polygons for the 8-connected particles of a U8 mask, at the mask's offset and in the
// order of their first pixels: the outline, on the particle's pixels, then an excluded polygon on
// the pixels of each hole. At the point limit tracing stops where it is and `tooManyPoints` is 1.
Status MaskToROIImpl(const GRImage_struct* mask, const TracingOptions& options, ROI_struct* roi,
                     uint32_t* tooManyPoints = nullptr);

// The same for a mask given as runs. Returns whether all points fitted.
bool TraceRuns(PixelRuns runs, Point_struct offset, const TracingOptions& options, ROI_struct* roi);
