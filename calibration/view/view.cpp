#include "calibration/view/view.h"

#include "calibration/view/class_ids.h"
#include "platform/services/attachments/extra_info.h"

ImageCalibrationView::ImageCalibrationView(const GRImage_struct* image) {
  if (image && (FindExtraInfo(image, CLSID_CalibrationExtraInfo) ||
                FindExtraInfo(image, CLSID_CalibrationExtraInfo2))) {
    ThrowIfError(FindCalibrationSource(image, &source_));
  }
}
