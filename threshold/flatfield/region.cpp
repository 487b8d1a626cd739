/*
 * Reduces a region of interest to its bounds within the image, adding a mask only where those
 * bounds would cover pixels outside the shape.
 */
#include "threshold/flatfield/region.h"

#include "frame/regions/roi_masks.h"
#include "platform/services/regions/rectangles.h"

namespace {

// A rotated rectangle whose angle word is 0 fills its bounds and needs no mask.
bool IsTurned(const ROIContour_struct* contour) {
  constexpr size_t kAngleWord = 4;
  const std::span<int32_t> words = ContourWords(contour);
  return contour->kind == OVRA_CONTOUR_ROTATED_RECT && words.size() > kAngleWord &&
         words[kAngleWord] != 0;
}

}  // namespace

FlatFieldRegion::FlatFieldRegion(const ROI_struct* roi, const GRImage_struct* image)
    : bounds_(BoundsOf(image)) {
  if (GetROIContourCount(roi) == 0) return;
  ThrowUnless(ROIIsClosed(roi), kRegionNotClosed);
  const uint32_t kind = roi->first->kind;
  ThrowUnless(kind == OVRA_CONTOUR_RECT || kind == OVRA_CONTOUR_ROTATED_RECT,
              kContourTypeNotSupported);
  isWholeImage_ = false;
  bounds_ = Intersection(bounds_, roi->bounds);
  // The mask is drawn at the image's full size, so both share coordinates.
  if (roi->contourCount > 1 || IsTurned(roi->first)) {
    ThrowIfError(
        ROIToMaskCoreAt(shape_.emplace(OVRA_IMAGE_U8), image->width, image->height, roi, 1));
  }
}
