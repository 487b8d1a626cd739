#include "calibration/data/axes.h"

#include "calibration/data/correction_table.h"
#include "platform/services/regions/angles.h"

namespace Calibration {
namespace {

constexpr double kReferenceDistance = 20;
constexpr PointDouble kUnitScale = {1, 1};

// In [0, 360], from the x axis towards the y axis.
double AngleOf(PointDouble d) {
  constexpr double kNothing = std::numeric_limits<double>::epsilon();
  if (std::abs(d.x) > kNothing) return WithinOneTurn(ToDegrees(std::atan2(d.y, d.x)));
  if (std::abs(d.y) <= kNothing) return 0;
  return d.y > 0 ? 90 : 270;
}

// As seen on the screen.
double AngleOfSegment(PointDouble a, PointDouble b) { return AngleOf({b.x - a.x, a.y - b.y}); }

// 1 when the plane has the handedness of the pixels, 0 when the target mirrors it.
uint32_t DetermineAxisDirection(const CalibrationData& data) {
  if (!data.mapping.HasLearntPlane()) return 1;
  const ImageSampleRecord* view = data.PlaneView();
  const PointDouble p = view ? view->pairs->pixels.front() : data.ImageCentre();
  PointDouble corners[] = {p, {p.x + kReferenceDistance, p.y}, {p.x, p.y + kReferenceDistance}};
  data.mapping.FromPixels(corners, Frame::kPlane);
  return Cross(corners[1] - corners[0], corners[2] - corners[0]) > 0;
}

// The callers of a model give the direction relative to the image, and a mirrored system counts
// its angle the other way round. The transform wants both relative to the plane.
AxisInfo AxisOnPlane(const CalibrationData& data, const AxisInfo& axis) {
  if (!data.modelBased) return axis;
  const uint32_t direct = axis.direction == DetermineAxisDirection(data);
  return {axis.origin, direct ? axis.angle : -axis.angle, direct};
}

AxisInfo AxisForCaller(const CalibrationData& data, const AxisInfo& onPlane) {
  if (!data.modelBased) return onPlane;
  return {onPlane.origin, onPlane.direction ? onPlane.angle : WithinOneTurn(-onPlane.angle),
          onPlane.direction == DetermineAxisDirection(data)};
}

// A learnt plane has its own scale, which the steps multiply only behind a lens.
PointDouble ScaleOfAxes(const CalibrationData& data) {
  const bool scales = !data.mapping.HasLearntPlane() || data.mapping.HasLens();
  return scales ? data.grid.step : kUnitScale;
}

void FinishAxes(CalibrationData& data, double step) {
  BuildCorrectionTable(data, step);
  UpdateAxisReferencePoint(data);
}

double StepToKeep(const CalibrationData& data) {
  const bool kept = data.options.scalingMethod == OVRA_SCALE_PRESERVE_AREA;
  return kept ? data.table.mapping.scale.x : kAutomaticStep;
}

// Whether the third corner lies counter-clockwise of the second, as seen from the first.
bool TurnsLeft(std::span<const PointDouble> corners) {
  const double second = AngleOfSegment(corners[0], corners[1]);
  const double turn = AngleOfSegment(corners[0], corners[2]) - second;
  const bool onOneLine = corners[1] == corners[0] || corners[2] == corners[0] ||
                         std::abs(std::remainder(turn, 180)) < 0.1;
  ThrowUnless(!onOneLine, kCalibrationTooFewPoints);
  return WithinOneTurn(turn) <= 180;
}

}  // namespace

void UpdateAxisReferencePoint(CalibrationData& data) {
  PointDouble real = data.mapping.FromPixel(data.axis.origin, Frame::kRealWorld);
  real.x += kReferenceDistance * data.table.mapping.scale.x;
  data.axisReference = data.mapping.ToPixel(real, Frame::kRealWorld);
}

void AdoptTargetAxes(CalibrationData& data) {
  data.axis = {data.mapping.ToPixel({0, 0}, Frame::kPlane), 0, 1};
  data.mapping.transform = BuildAxisMapping({0, 0}, kUnitScale, data.axis);
  data.axis.direction = DetermineAxisDirection(data);
  FinishAxes(data, kAutomaticStep);
}

void PlaceLearntAxes(CalibrationData& data, const AxisInfo& axis) {
  const bool ofTarget = axis.origin.x < 0 && axis.origin.y < 0;
  const PointDouble origin = ofTarget ? PointDouble{0, 0} : data.mapping.BeforeAxes(axis.origin);
  data.axis = axis;
  data.mapping.transform = BuildAxisMapping(origin, kUnitScale, axis);
  FinishAxes(data, kAutomaticStep);
}

void PlaceAxes(CalibrationData& data, const AxisInfo& axis) {
  data.axis = axis;
  if (data.kind == Kind::kNone) return;
  if (data.kind == Kind::kCorrected) return UpdateAxisReferencePoint(data);
  Mapping& mapping = data.mapping;
  mapping.transform =
      BuildAxisMapping(mapping.BeforeAxes(axis.origin), ScaleOfAxes(data), AxisOnPlane(data, axis));
  FinishAxes(data, data.kind == Kind::kSimple ? kAutomaticStep : StepToKeep(data));
}

void PlaceAxesByPixels(CalibrationData& data, PointDouble origin, PointDouble onXAxis,
                       uint32_t direction) {
  // The transform turns first and scales then, so the turn is found without the scale.
  const double angle =
      data.kind == Kind::kCorrected
          ? 0
          : AngleOf(data.mapping.BeforeAxes(onXAxis) - data.mapping.BeforeAxes(origin));
  const bool direct = direction == DetermineAxisDirection(data);
  PlaceAxes(data, {origin, direct ? -angle : angle, direction});
  data.axisReference = onXAxis;
}

void PlaceAxesByReferencePoints(CalibrationData& data, std::span<const PointDouble> pixels,
                                std::span<const PointDouble> real) {
  ThrowUnless(data.kind != Kind::kCorrected, kImageAlreadyCorrected);
  ThrowUnless(data.kind != Kind::kNone, kNotCalibrated);
  ThrowUnless(pixels.size() == 3 && real.size() == 3, kCalibrationTooFewPoints);
  for (const PointDouble& p : pixels) ThrowUnless(data.IsInImage(p), kCalibrationTooFewPoints);
  Mapping& mapping = data.mapping;
  // The transform turns first and scales then, so the turn is found without the scale.
  const PointDouble scale = ScaleOfAxes(data);
  PointDouble from[3], to[3];
  for (int i = 0; i < 3; ++i) {
    from[i] = mapping.BeforeAxes(pixels[i]);
    to[i] = {real[i].x / scale.x, real[i].y / scale.y};
  }

  const uint32_t direct = TurnsLeft(from) == TurnsLeft(to);
  const double seen = AngleOfSegment(from[0], from[1]), wanted = AngleOfSegment(to[0], to[1]);
  AxisInfo axis = {{0, 0}, WithinOneTurn(direct ? seen - wanted : seen + wanted), direct};
  axis.origin = from[0] - BuildAxisMapping({0, 0}, kUnitScale, axis).Inverse(to[0]);
  mapping.transform = BuildAxisMapping(axis.origin, scale, axis);

  axis.origin = mapping.ToPixel({0, 0}, Frame::kRealWorld);
  data.axis = AxisForCaller(data, axis);
  if (!data.modelBased) mapping.transform.axis = axis;  // where a file keeps the caller's axis
  FinishAxes(data, StepToKeep(data));
}

}  // namespace Calibration
