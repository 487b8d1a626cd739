#include "tracking/session/reports.h"

#include "geometry/points.h"
#include "geometry/side_turn.h"

namespace Tracking {
namespace {

void ConvertToRealWorld(ObjectTrackReport& report, const ImageCalibrationView& calibration) {
  std::vector<PointDouble>& corners = report.corners;
  report.angle += TurnOfSide(corners[3], corners[2], calibration);  // along the length
  if (report.angle > 180) report.angle -= 180;
  if (report.angle < 0) report.angle += 180;
  calibration.PixelToRealWorld(corners);
  report.centre = 0.25 * (corners[0] + corners[1] + corners[2] + corners[3]);
}

}  // namespace

void TrackReports::AddMissing(const std::string& label) {
  pixels.push_back({label});
  realWorld.push_back({label});
}

void TrackReports::Add(const std::string& label, const Sighting& sighting,
                       const ImageCalibrationView& calibration) {
  ObjectTrackReport report{label, sighting.score, sighting.angle, PixelCentre(sighting.centre), {},
                           true};
  for (const int i : {0, 1, 2, 3, 0}) report.corners.push_back(PixelCentre(sighting.corners[i]));
  pixels.push_back(report);
  if (calibration.IsCalibrated()) ConvertToRealWorld(report, calibration);
  realWorld.push_back(std::move(report));
}

}  // namespace Tracking
