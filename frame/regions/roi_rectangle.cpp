/*
 * Reads an upright rectangle from the first contour of a region; on failure `rect` stays as it
 * was.
 */
#include "frame/regions/roi_rectangle.h"

#include "platform/services/regions/angles.h"
#include "platform/services/regions/roi_shapes.h"

Status GetRectFromROI(const ROI_struct* roi, RectBounds* rect) {
  // In degrees, as AngleDegrees returns them: about 0.057, so a stored angle of 57 thousandths
  // passes and 58 does not.
  constexpr double kLargestTurn = 0.001 * kDecimalDegreesPerRadian;
  const ROIContour_struct* contour = GetROIContour(roi, 0);
  if (!contour || ValidateROIContour(contour) != kSuccess) return kBadRegion;
  const int32_t* words = contour->words;
  const bool upright =
      contour->kind == OVRA_CONTOUR_RECT || (contour->kind == OVRA_CONTOUR_ROTATED_RECT &&
                                             std::abs(AngleDegrees(words[4])) < kLargestTurn);
  if (!upright) return kBadRegion;
  *rect = {words[0], words[1], words[2], words[3]};
  return kSuccess;
}
