// Puts a calibration of testing/calibration.h on an image.
#pragma once

#include "testing/calibration.h"
#include "testing/extra_info.h"

struct StandInCarrier final : TestCalibration, CalibrationCarrier {
  explicit StandInCarrier(const CalibrationSource& carried) : source(carried) {}
  ImageCalibrationView View() const override { return ImageCalibrationView(source); }
  HRESULT Clone(IImageExtraInfo** copy) override {
    return *copy = NewComObject<StandInCarrier>(source).Detach(), S_OK;
  }
  const CalibrationSource& source;
};

// The source must outlive the use of the image.
inline void Calibrate(GRImage_struct* image, const CalibrationSource& source) {
  ThrowIfError(
      SetExtraInfo(image, CLSID_CalibrationExtraInfo2, NewComObject<StandInCarrier>(source).get()));
}
