/*
 * Turns candidates into match records, which may then be shifted by an offset, converted to
 * real-world units, and copied into the report. Angles are folded into one turn on the way, and
 * corners are computed once from the candidate and afterwards only converted or copied.
 */
#include "patternmatching/candidates/match_report.h"

#include <cfloat>

#include "geometry/points.h"
#include "geometry/rotated_outline.h"
#include "geometry/side_turn.h"
#include "platform/services/regions/angles.h"

namespace PatternMatching {
namespace {

// The fold is made in double, and narrowing can round 359.99999999 up to 360, which has to read as
// 0.
float BelowOneTurn(double degrees) {
  const float folded = float(WithinOneTurn(degrees));
  return folded == 360 ? 0 : folded;
}

}  // namespace

PatternMatchRecord ReportMatch(const Candidate& found, int width, int height) {
  PatternMatchRecord match{{found.x, found.y},
                           BelowOneTurn(found.angle),
                           float(found.scale),
                           float(found.score) * 1000,
                           {}};
  const float radians = float(found.angle * kDecimalRadiansPerDegree);
  const RotatedOutline outline =
      ComputeRotatedRectCorners(match.position, width, height, radians, match.scale);
  // Takes only as many points of the outline as the record has corners.
  std::copy_n(outline.begin(), std::size(match.corner), match.corner);
  return match;
}

void ApplyMatchOffset(PatternMatchRecord& match, PointFloat offset, double degrees) {
  // Reported positions depend on the single precision of the angle, its sine and its cosine.
  const float turn = float(-ToRadians(match.rotation));
  const double sine = std::sin(turn), cosine = std::cos(turn);
  // At a rotation of 90 degrees, an offset of (10, 0) moves the match by (0, -10). The rotation is
  // changed afterwards, because the offset turns with the old one.
  const PointDouble turned = {cosine * offset.x - sine * offset.y,
                              cosine * offset.y + sine * offset.x};
  match.position = ToFloat(ToDouble(match.position) + turned);
  match.rotation = BelowOneTurn(match.rotation + degrees);
}

PatternMatchRecord ConvertMatchToCalibratedReport(PatternMatchRecord match,
                                                  const ImageCalibrationView& calibration) {
  if (!calibration.IsCalibrated()) return match;
  const auto toWorld = [&](PointFloat pixel) {
    PointDouble point = ToDouble(pixel);
    TransformPointByCalibration(point, calibration, Towards::kRealWorld, WorldUnits::kReal);
    return ToFloat(point);
  };
  // Must come before the corners are converted below, since the turn is taken from a side in
  // pixels.
  const double angle =
      WithinOneTurn(match.rotation +
                    TurnOfSide(ToDouble(match.corner[0]), ToDouble(match.corner[1]), calibration));
  match.position = toWorld(match.position);
  for (PointFloat& corner : match.corner) corner = toWorld(corner);

  // The way through -180 to 180 decides the last bit.
  match.rotation = float(angle >= 180 ? angle - 360 : angle);
  // 270 became -90 above and returns to 270; an angle of 0 becomes 360.
  if (match.rotation < FLT_EPSILON) match.rotation += 360;
  return match;
}

void AssignCandidates(std::span<const PatternMatchRecord> matches,
                      TypedArray1D<GWCandidate>& report) {
  // Sized before the pointer is taken, as resizing may move the elements.
  report.Resize(matches.size());
  GWCandidate* next = report.data();
  for (const auto& [position, rotation, scale, score, corner] : matches) {
    GWCandidate& entry = *next++;
    entry.position = position;
    entry.rotation = rotation;
    entry.scale = scale;
    entry.score = score;
    // Repeats the first corner at the end, so that the five points form a closed outline.
    entry.corners.Assign(std::array{corner[0], corner[1], corner[2], corner[3], corner[0]});
  }
}

}  // namespace PatternMatching
