#include <algorithm>

#include "calibration/data/axes.h"
#include "calibration/storage/attached.h"
#include "threshold/defectmap/map_calibration.h"

using namespace Calibration;

namespace {

// A lens or a tilted plane scales each place differently, so the map is laid over its match, as far
// as it fits into the image that was calibrated. `shift` leads from its centre to that of the
// match.
std::optional<Point_struct> OffsetOfMap(const CalibrationData& data, const GRImage_struct* map,
                                        PointDouble shift) {
  if (!data.mapping.HasLens() && !data.mapping.HasLearntPlane()) return std::nullopt;
  const auto within = [](double start, double room) {
    return Saturate<int32_t>(Limited(std::round(start), 0.0, std::max(room, 0.0)));
  };
  return Point_struct{within(shift.x, double(data.grid.width) - map->width),
                      within(shift.y, double(data.grid.height) - map->height)};
}

PointDouble CentreOf(const PointTriple& corners) { return (corners[0] + corners[2]) / 2; }

}  // namespace

Status CalibrateDefectMap(const GRImage_struct* image, const PointTriple& imagePixels,
                          GRImage_struct* map, const PointTriple& mapPixels) {
  return StatusOf([&] {
    PointTriple real = imagePixels;
    ImageCalibrationView(image).PixelToRealWorld(real);
    const ImageCalibration calibration = Required(GetAnyCalibrationData(image));
    CalibrationData data = *calibration;
    if (const auto corrected = std::exchange(data.mapping.corrected, std::nullopt)) {
      data.kind = Kind::kSimple;  // which can be turned
      data.grid.step = {corrected->scale, corrected->scale};
      data.mapping.transform.scale = data.grid.step;
    }
    data.options.learnTable = 0;  // a map is hardly ever corrected
    const auto offset =
        OffsetOfMap(data, map, calibration.shift() + CentreOf(imagePixels) - CentreOf(mapPixels));
    PointTriple placed = mapPixels;
    for (PointDouble& p : placed) p = p + PixelCentre(offset.value_or(Point_struct{0, 0}));
    PlaceAxesByReferencePoints(data, placed, real);
    AttachCalibration(map, std::move(data), offset);
  });
}
