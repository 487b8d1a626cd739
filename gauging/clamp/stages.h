// The steps of a clamp measurement, in their order. Angles are degrees, counter-clockwise on the
// screen. Everything throws: kClampNoEdges where there is nothing to clamp.
#pragma once

#include <optional>
#include <vector>

#include "calibration/view/view.h"
#include "gauging/clamp/clamp.h"
#include "geometricmatching/curves/model_curve.h"
#include "geometry/points.h"
#include "platform/services/regions/angles.h"
#include "platform/services/regions/roi_shapes.h"

namespace Clamp {

inline constexpr double kTiny = 0.0001;  // lengths, areas and angles this close are equal

// Pixels to either side of a point between which a direction is converted. This evens out the seams
// between microplanes.
inline constexpr double kDirectionReach = 20;

// Where the hull is built: the image, or under a calibration that is not linear, and holds for all
// points, the corrected image. That may lie at any angle and be mirrored, so it is laid back onto
// the image, until the jaws of the region run alike in both and the hull's angles are those on the
// screen.
struct HullPlane {
  ImageCalibrationView correction = {};
  PointDouble xAxis = {1, 0}, yAxis = {0, 1};  // in the corrected image

  PointDouble FromCorrected(PointDouble point) const {
    return {Dot(point, xAxis), Dot(point, yAxis)};
  }
  PointDouble FromPixels(PointDouble pixel) const {
    TransformPointByCalibration(pixel, correction, Towards::kRealWorld,
                                WorldUnits::kCorrectedPixels);
    return FromCorrected(pixel);
  }
  PointDouble ToPixels(PointDouble point) const {
    point = point.x * xAxis + point.y * yAxis;
    TransformPointByCalibration(point, correction, Towards::kPixels, WorldUnits::kCorrectedPixels);
    return point;
  }
};

struct Scene {
  const GRImage_struct* image;
  const ROI_struct* roi;
  ROIRotatedGeometry shape;
  double angle;  // of the region, in [0, 360)
  MaxClampSettings settings;
  float edgeThreshold;
  HullPlane plane = {};
};

inline PointDouble DirectionAt(double angle) {
  const double radians = angle / kDecimalDegreesPerRadian;
  return {std::cos(radians), -std::sin(radians)};
}

// For angles in [0, 720).
inline double WrappedOnce(double angle) { return angle >= 360 ? angle - 360 : angle; }
inline double OppositeAngle(double angle) { return WrappedOnce(angle + 180); }
// Whether the short way from the first to the second runs counter-clockwise, or they are close.
inline bool CircularLE(double first, double second) {
  constexpr double kTolerance = 0.05;
  return std::remainder(second - first, 360) >= -kTolerance;
}

// The points of the curves that can meet the jaws with the polarities asked for.
std::vector<PointDouble> SelectClampPoints(const Scene& scene,
                                           std::span<const GeometricMatching::ModelCurve> curves);

// A jaw can lie on the vertex at the angles from `in` counter-clockwise to `out`.
struct HullVertex {
  PointDouble point;
  double in, out;
  bool inIsReal, outIsReal;  // the side is the object's outline, not the cut made by the region
};

// At least three, counter-clockwise on the screen.
std::vector<HullVertex> BuildHullVertices(const Scene& scene, std::vector<PointDouble> points);

struct ClampCandidate {
  double relativeAngle, angle, distance;
  PointDouble first, second;  // in pixels, in the order of the direction `angle`
};

// kClampNoEdgesWithinAngle when the hull can be clamped, but not within the angle range.
ClampCandidate SearchClampAngles(const Scene& scene, std::span<const HullVertex> hull);

struct Jaw {
  PointDouble point;
  std::optional<PointDouble> edgeEnd;  // with `point`, the straight edge that it lies on
};

// Either the jaws lie on two parallel straight edges, or neither has one.
std::pair<Jaw, Jaw> RefineClampPoints(const Scene& scene, const ClampCandidate& candidate,
                                      ClampRefinement refinement);

}  // namespace Clamp
