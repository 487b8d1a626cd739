/*
 * Marks the calibrations under both ids, and on request the overlays, for disposal when the image
 * is written. The first failure is thrown.
 */
#include "calibration/view/invalidate.h"

#include "calibration/view/class_ids.h"
#include "platform/services/attachments/extra_info.h"

void InvalidateCalibration(GRImage_struct* image) {
  ThrowIfError(ForceDisposeOnImageWrite(image, CLSID_CalibrationExtraInfo));
  ThrowIfError(ForceDisposeOnImageWrite(image, CLSID_CalibrationExtraInfo2));
}

void InvalidateCalibrationAndOverlays(GRImage_struct* image) {
  InvalidateCalibration(image);
  ThrowIfError(ForceImOverlayDisposeOnImageWrite(image));
}
