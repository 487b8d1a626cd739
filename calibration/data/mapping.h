// The way of a point from the image to the real world: through the lens, onto the target's plane,
// into the coordinate system. The first two stages may be missing.
#pragma once

#include <memory>
#include <optional>

#include "calibration/data/lens.h"
#include "calibration/data/microplane.h"
#include "calibration/view/view.h"
#include "geometry/fits/projection.h"

namespace Calibration {

// Moves, turns, mirrors and then scales.
struct AxisTransform {
  PointDouble origin = {0, 0};
  std::array<double, 4> forward = {}, inverse = {};  // by rows
  PointDouble scale = {0, 0};
  AxisInfo axis;

  KERNEL_INLINE PointDouble Forward(PointDouble p) const {
    const PointDouble d = p - origin;
    return {forward[0] * d.x + forward[1] * d.y, forward[2] * d.x + forward[3] * d.y};
  }
  KERNEL_INLINE PointDouble Inverse(PointDouble r) const {
    return {inverse[0] * r.x + inverse[1] * r.y + origin.x,
            inverse[2] * r.x + inverse[3] * r.y + origin.y};
  }
};

// The origin of `axis` is only kept.
AxisTransform BuildAxisMapping(PointDouble origin, PointDouble scale, const AxisInfo& axis);

struct CorrectedImageMapping {
  PointDouble origin;  // of pixel (0, 0), in the real world
  double scale;
  uint32_t unit;
};

// The plane has real-world units but not yet the coordinate system.
enum class Frame { kRealWorld, kPlane };

struct Mapping {
  Lens lens;
  std::optional<PerspectiveMapping> perspective;
  std::shared_ptr<const MicroplaneMapping> microplane;
  AxisTransform transform;
  std::optional<CorrectedImageMapping> corrected;  // in place of all the others

  bool HasLens() const { return lens.form != LensForm::kNone; }
  // Without one, the axis transform takes undistorted pixels, and its scale makes the plane.
  bool HasLearntPlane() const { return perspective || microplane; }

  // In place.
  void FromPixels(std::span<PointDouble> points, Frame frame) const;
  void ToPixels(std::span<PointDouble> points, Frame frame) const;

  PointDouble FromPixel(PointDouble p, Frame frame) const { return FromPixels({&p, 1}, frame), p; }
  PointDouble ToPixel(PointDouble p, Frame frame) const { return ToPixels({&p, 1}, frame), p; }
  // A pixel as it reaches the axis transform.
  PointDouble BeforeAxes(PointDouble pixel) const { return Flatten({&pixel, 1}), pixel; }

 private:
  void Flatten(std::span<PointDouble> points) const;
};

}  // namespace Calibration
