/*
 * Works out how two cameras must be turned and scaled so that matching points share a row or a
 * column. The rotations come first, because the principal points are found by mapping the
 * picture's middle through them. A provisional projection then shows where the picture's borders
 * land, and from these a common scale is chosen by alpha. The final projections, the valid regions
 * and Q use that scale.
 */
#include "stereo/rig/rectification.h"

#include "geometry/points.h"
#include "platform/kernels/numbers.h"

namespace Stereo {
namespace {

// `axis` is a rotation vector, whose length is the angle in radians, so `factor` scales the angle:
// -0.5 turns back half way.
Matrix3 Rotation(Vector3 axis, double factor) {
  for (double& element : axis) element *= factor;
  return {Calibration::RotationVectorToMatrix(axis)};
}

// Each camera turns half way to the other, then both turn to lay the baseline on the nearer axis.
// Returns that: 0 for x, 1 for y.
int AlignCameras(StereoCalibrationData& rig) {
  // R takes left axes to right ones. Turning the right camera by half of R backwards and the left
  // by half forwards brings both to the same axes; 10 degrees between them become 5 for each. `t`
  // is the baseline in those axes.
  const Matrix3 half = Rotation(Calibration::RotationMatrixToVector(rig.R), -0.5);
  const Vector3 t = half * rig.T;
  const int axis = std::abs(t[0]) > std::abs(t[1]) ? 0 : 1;

  // The cross product of t and the chosen axis, about which the shortest turn goes.
  const Vector3 normal = axis == 0 ? Vector3{0, t[2], -t[1]} : Vector3{-t[2], 0, t[0]};
  const double sine = std::sqrt(DotProduct(normal, normal));
  // `sine` is the length of t's part across the axis, not divided by t's length. A negative
  // t[axis] is turned to the negative axis, so the baseline keeps its sign and the turn stays
  // below 90 degrees: (-3, 0, 4) turns by -53.1 degrees to (-5, 0, 0).
  const double angle = std::atan2(sine, std::abs(t[axis])) * (t[axis] > 0 ? 1 : -1);
  // With t already on the axis there is no normal to scale, and angle / sine would divide by 0.
  const Matrix3 level = sine < DBL_EPSILON ? kIdentity : Rotation(normal, angle / sine);
  rig.cameras[0].rotation = level * half.Transposed();
  rig.cameras[1].rotation = level * half;
  return axis;
}

// Shortened so that a barrel lens keeps its corners, unless it counts in pixels.
double FocalLengthAlong(int axis, const StereoCamera& camera, PointDouble size) {
  // Elements 0 and 4 are the focal lengths along x and y. For 1200 x 1600 and focal length 1000
  // the factor is 1 + k1, so k1 = -0.2 gives 800.
  const double focal = camera.matrix[4 * axis], k1 = camera.Lens().polynomial.k1;
  return k1 < 0 ? focal * (1 + k1 * SquaredLength(size) / (4 * focal * focal)) : focal;
}

// Three rows of four. This also clears the fourth column, so the baseline term must be written
// after the last call.
void SetProjection(StereoCamera& camera, double focal, PointDouble centre) {
  camera.projection = {focal, 0, centre.x, 0, 0, focal, centre.y, 0, 0, 0, 1, 0};
}

// The principal point that keeps the middle of the picture in the middle.
PointDouble CentreOf(StereoCamera camera, double focal, PointDouble size) {
  // `camera` is a copy, so the trial projection does not reach the rig. With the centre at 0 the
  // mapped middle is its bare offset: a middle of 320 that lands on 12 needs the centre at 308.
  SetProjection(camera, focal, {0, 0});
  const PointDouble middle = (size - PointDouble{1, 1}) / 2;
  PointDouble seen = middle;
  CameraMapping(camera, CameraMapping::kToRectified).Map({&seen, 1});
  return middle - seen;
}

// In whole pixels.
struct Extent {
  static Extent Between(double low, double high) {
    // The length comes from the untruncated ends: 10.7 to 90.2 gives start 10 and length 79.
    return {std::trunc(low), std::trunc(high - low)};
  }
  double start, length;
};

// What the rectified picture fills, and what holds all of it; along x and along y.
struct RectifiedImageRectangles {
  std::array<Extent, 2> inner, outer;
};

RectifiedImageRectangles GetRectifiedImageRectangles(const StereoCamera& camera, ImageSize size) {
  constexpr uint64_t kSteps = 8;
  Calibration::Points grid;
  for (uint64_t row = 0; row <= kSteps; ++row) {
    // The last step lies at the full width or height, one past the last pixel: a width of 640
    // gives 0, 80, up to 640.
    for (uint64_t column = 0; column <= kSteps; ++column)
      grid.push_back({double(column * size.width / kSteps), double(row * size.height / kSteps)});
  }
  CameraMapping(camera, CameraMapping::kToRectified).Map(grid);

  RectifiedImageRectangles rectangles;
  for (const int axis : {0, 1}) {
    double lowest = DBL_MAX, highest = -DBL_MAX, afterFirst = -DBL_MAX, beforeLast = DBL_MAX;
    for (size_t i = 0; i < grid.size(); ++i) {
      const double value = axis == 0 ? grid[i].x : grid[i].y;
      const size_t step = axis == 0 ? i % (kSteps + 1) : i / (kSteps + 1);
      lowest = std::min(lowest, value);
      highest = std::max(highest, value);
      // The inner rectangle starts at the furthest point of the first border and ends at the
      // nearest of the last one; the outer takes the extremes of all points.
      if (step == 0) afterFirst = std::max(afterFirst, value);
      if (step == kSteps) beforeLast = std::min(beforeLast, value);
    }
    rectangles.inner[axis] = Extent::Between(afterFirst, beforeLast);
    rectangles.outer[axis] = Extent::Between(lowest, highest);
  }
  return rectangles;
}

// The scales about `centre` that bring either end to the image's edge, as far as they are sensible.
void AddScales(Extent extent, double centre, double side, std::vector<double>& scales) {
  const auto add = [&](double wanted, double now) {
    if (now > DBL_EPSILON && wanted / now > 0.2 && wanted / now < 4) scales.push_back(wanted / now);
  };
  add(centre, centre - extent.start);
  add(side - centre, extent.start + extent.length - centre);
}

Rect_struct ValidRegion(const std::array<Extent, 2>& inner, PointDouble centre, double scale,
                        PointDouble size) {
  // Start 20 about centre 320 at scale 0.9 becomes 50, and a length of 580 becomes 522. Starts
  // round up and lengths down, to stay within the filled part.
  const auto start = [&](Extent extent, double about) {
    return std::max(Saturate<int32_t>(std::ceil((extent.start - about) * scale + about)), 0);
  };
  const auto length = [&](Extent extent, double side) {
    return Saturate<int32_t>(std::min(std::floor(extent.length * scale), side));
  };
  return {start(inner[1], centre.y), start(inner[0], centre.x), length(inner[1], size.y),
          length(inner[0], size.x)};
}

// `atInfinity` is the disparity of what lies that far.
std::array<double, 16> ReprojectionMatrix(double focal, PointDouble centre, double baseline,
                                          double atInfinity) {
  // Applied to (x, y, disparity, 1), the last row gives w = (atInfinity - disparity) / baseline,
  // and depth is focal / w. With focal 1000, baseline -60, atInfinity 0 and disparity 20, w is 1/3
  // and the depth 3000.
  std::array<double, 16> q = {1, 0, 0, -centre.x, 0, 1, 0, -centre.y, 0, 0, 0, focal};
  q[14] = -1 / baseline;
  q[15] = atInfinity / baseline;
  return q;
}

}  // namespace

void ComputeStereoRectification(StereoCalibrationData& rig) {
  auto& [left, right] = rig.cameras;
  const int axis = AlignCameras(rig);
  const PointDouble size = {double(rig.size.width), double(rig.size.height)};
  rig.rectifiedSize = rig.size;

  double focal = std::min(FocalLengthAlong(axis, left, size), FocalLengthAlong(axis, right, size));
  std::array centres = {CentreOf(left, focal, size), CentreOf(right, focal, size)};
  const auto across = axis == 0 ? &PointDouble::y : &PointDouble::x;
  // Matching points line up only if both centres agree across the baseline. Along it they may
  // differ, and Q makes up for that.
  centres[0].*across = centres[1].*across = (centres[0].*across + centres[1].*across) / 2;

  RectifiedImageRectangles rectangles[2];
  std::vector<double> filling, showingAll;
  for (const int i : {0, 1}) {
    SetProjection(rig.cameras[i], focal, centres[i]);
    rectangles[i] = GetRectifiedImageRectangles(rig.cameras[i], rig.size);
    AddScales(rectangles[i].inner[0], centres[i].x, size.x, filling);
    AddScales(rectangles[i].inner[1], centres[i].y, size.y, filling);
    AddScales(rectangles[i].outer[0], centres[i].x, size.x, showingAll);
    AddScales(rectangles[i].outer[1], centres[i].y, size.y, showingAll);
  }
  // Alpha 0 takes the largest filling scale, so that no border shows; alpha 1 the smallest that
  // shows all. For 1.2 and 0.8, alpha 0.25 gives 0.9 + 0.2 = 1.1.
  const double scale = (1 - rig.alpha) * (filling.empty() ? 1 : std::ranges::max(filling)) +
                       rig.alpha * (showingAll.empty() ? 1 : std::ranges::min(showingAll));

  focal *= scale;
  for (const int i : {0, 1}) {
    SetProjection(rig.cameras[i], focal, centres[i]);
    rig.cameras[i].validRegion = ValidRegion(rectangles[i].inner, centres[i], scale, size);
  }
  // After levelling, the baseline has just this component, apart from rounding.
  const double baseline = (right.rotation * rig.T)[axis];
  right.projection[4 * axis + 3] = focal * baseline;
  const PointDouble apart = centres[0] - centres[1];
  rig.Q = ReprojectionMatrix(focal, centres[0], baseline, axis == 0 ? apart.x : apart.y);
}

}  // namespace Stereo
