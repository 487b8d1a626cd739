#include "calibration/models/axes.h"
#include "calibration/storage/attached.h"
#include "threshold/defectmap/map_calibration.h"

using namespace Calibration;

Status CalibrateDefectMap(const GRImage_struct* image, const PointTriple& imagePixels,
                          GRImage_struct* map, const PointTriple& mapPixels) {
  return StatusOf([&] {
    PointTriple real = imagePixels;
    ImageCalibrationView(image).PixelToRealWorld(real);
    CalibrationData data = *Required(GetAnyCalibrationData(image));
    if (const auto corrected = std::exchange(data.mapping.corrected, std::nullopt)) {
      data.kind = Kind::kSimple;  // which can be turned
      data.grid.step = {corrected->scale, corrected->scale};
      data.mapping.transform.scale = data.grid.step;
    }
    data.options.learnTable = 0;  // a map is too small to be corrected
    PlaceAxesByReferencePoints(data, mapPixels, real);
    AttachCalibration(map, std::move(data));
  });
}
