#include "tracking/session/reports.h"

#include <algorithm>

#include "geometry/points.h"
#include "platform/services/regions/angles.h"

namespace Tracking {
namespace {

// The real-world direction of the image's rows at the bottom of a rectangle, counter-clockwise.
double RowDirection(std::span<const PointDouble> corners, bool turns,
                    const ImageCalibrationView& calibration) {
  constexpr double kTurnedBase = 30;  // pixels
  const double left = std::ranges::min(corners, {}, &PointDouble::x).x;
  const double bottom = std::ranges::max(corners, {}, &PointDouble::y).y;
  PointDouble ends[] = {{left, bottom}, {turns ? left + kTurnedBase : corners[2].x, bottom}};
  calibration.PixelToRealWorld(ends);
  const double angle = ToDegrees(std::atan2(ends[1].y - ends[0].y, ends[1].x - ends[0].x));
  return calibration.GetAxisDirection() == 1 ? -angle : angle;
}

void ConvertToRealWorld(ObjectTrackReport& report, bool turns,
                        const ImageCalibrationView& calibration) {
  std::vector<PointDouble>& corners = report.corners;
  report.angle += RowDirection(corners, turns, calibration);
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

void TrackReports::Add(const std::string& label, const Sighting& sighting, bool turns,
                       const ImageCalibrationView& calibration) {
  ObjectTrackReport report{label, sighting.score, sighting.angle, PixelCentre(sighting.centre), {},
                           true};
  for (const int i : {0, 1, 2, 3, 0}) report.corners.push_back(PixelCentre(sighting.corners[i]));
  pixels.push_back(report);
  if (calibration.IsCalibrated()) ConvertToRealWorld(report, turns, calibration);
  realWorld.push_back(std::move(report));
}

}  // namespace Tracking
