#include "calibration/lens/camera.h"

#include "calibration/lens/pose.h"
#include "geometry/solvers/svd.h"
#include "platform/services/regions/angles.h"

namespace Calibration {
namespace {

// The two axes of the target are perpendicular, and so are its diagonals.
void EstimateFocalLengthsAtImageCentre(CalibrationData& data) {
  const PointDouble size = PixelCentre({data.grid.width, data.grid.height});
  const PointDouble c = (size - PointDouble{1, 1}) / 2;
  DenseMatrix design(2 * int(data.views.size()), 2);
  DenseVector targets(design.rows());
  int row = 0;
  const auto addRightAngle = [&](const Vector3& a, const Vector3& b) {
    const double lengths = std::sqrt(DotProduct(a, a) * DotProduct(b, b));
    design(row, 0) = a[0] * b[0] / lengths;
    design(row, 1) = a[1] * b[1] / lengths;
    targets[row++] = -a[2] * b[2] / lengths;
  };
  for (const ImageSampleRecord& view : data.views) {
    const ProjectiveMatrix& h = view.mapping.H;
    const Vector3 p = {h[0] - h[6] * c.x, h[3] - h[6] * c.y, h[6]};
    const Vector3 q = {h[1] - h[7] * c.x, h[4] - h[7] * c.y, h[7]};
    addRightAngle(p, q);
    addRightAngle({p[0] + q[0], p[1] + q[1], p[2] + q[2]}, {p[0] - q[0], p[1] - q[1], p[2] - q[2]});
  }
  double x[2] = {};
  ThrowUnless(SolveLinearLeastSquares(design, targets, x) != kOutOfMemory, kOutOfMemory);
  // A half-height field has pixels twice as high as wide. What lies far beyond that tells nothing,
  // as where all views tilt about one axis, and the lens is fitted from a common length instead.
  constexpr double kMostOblong = 3;
  const PointDouble focal = {1 / std::sqrt(x[0]), 1 / std::sqrt(x[1])};
  const auto [shorter, longer] = std::minmax(focal.x, focal.y);
  const bool tells = std::min(x[0], x[1]) > 0 && longer < kMostOblong * shorter;
  const double side = std::max(size.x, size.y);
  data.camera.focalLength = tells ? focal : PointDouble{side, side};
  data.camera.centre = size / 2;  // not `c`, which lies half a pixel before it
}

// The greatest angle between the planes of two views, in degrees, under the camera as estimated.
double AngleBetweenPlanes(const CalibrationData& data) {
  // Nearly parallel views may give a focal length that is many times too long, and would then seem
  // to be tilted.
  const double longest = 4.0 * std::max(data.grid.width, data.grid.height);
  const PointDouble c = data.camera.centre, f = {std::min(data.camera.focalLength.x, longest),
                                                 std::min(data.camera.focalLength.y, longest)};
  std::vector<Vector3> normals;
  double leastCosine = 1;
  for (const ImageSampleRecord& view : data.views) {
    const ProjectiveMatrix& g = view.mapping.G;
    Vector3 normal = {f.x * g[6], f.y * g[7], c.x * g[6] + c.y * g[7] + g[8]};
    const double length = std::sqrt(DotProduct(normal, normal));
    for (double& element : normal) element /= length;
    for (const Vector3& other : normals)
      leastCosine = std::min(leastCosine, std::abs(DotProduct(normal, other)));
    normals.push_back(normal);
  }
  return ToDegrees(std::acos(leastCosine));
}

// A target that is turned in its own plane shows the camera nothing new, however far it is turned.
bool PlanesDifferEnough(const CalibrationData& data) {
  // Below, trials found, the focal length is typically 1 to 7 % off, and at times useless.
  constexpr double kLeastAngle = 8;
  return AngleBetweenPlanes(data) > kLeastAngle;
}

// Notes the spread up to the first view that takes it over the limit.
bool ViewsDifferEnough(CalibrationData& data) {
  if (data.views.size() < 2) return false;
  data.camera.angleSpread = 0;
  if (!PlanesDifferEnough(data)) return false;
  Vector3 low = {360, 360, 360}, high = {-360, -360, -360};
  for (const ImageSampleRecord& view : data.views) {
    Vector3 angles;
    const Status status =
        StatusOf([&] { angles = ViewAngles(ComputeViewPose(data, *view.pairs)); });
    ThrowUnless(status != kOutOfMemory, status);
    if (status != kSuccess) return false;
    double& spread = data.camera.angleSpread = 0;
    for (int i = 0; i < 3; ++i) {
      low[i] = std::min(low[i], angles[i]);
      high[i] = std::max(high[i], angles[i]);
      spread = std::max(spread, high[i] - low[i]);
    }
    if (spread > kLeastAngleSpread) return data.views.size() >= 3;
  }
  return false;
}

// The coefficients of column i of H, times B, times column j, in the six elements of a symmetric B.
std::array<double, 6> ConicTerms(const ProjectiveMatrix& h, int i, int j) {
  const auto both = [&](int a, int b) { return h[a + i] * h[b + j] + h[b + i] * h[a + j]; };
  return {h[i] * h[j], both(0, 3), h[3 + i] * h[3 + j],
          both(0, 6),  both(3, 6), h[6 + i] * h[6 + j]};
}

// Zhang's method, from the image of the absolute conic: the axes of each view are perpendicular and
// of one length.
bool EstimateInClosedForm(CalibrationData& data) {
  if (data.views.size() < 3) return false;
  DenseMatrix system(2 * int(data.views.size()), 6);
  int row = 0;
  for (const ImageSampleRecord& view : data.views) {
    AddScaled(system.row(row++), 1, ConicTerms(view.mapping.H, 0, 1));
    AddScaled(system.row(row), 1, ConicTerms(view.mapping.H, 0, 0));
    AddScaled(system.row(row++), -1, ConicTerms(view.mapping.H, 1, 1));
  }
  DenseMatrix v(6, 6);
  double values[6];
  ThrowIfError(ComputeSVD(system, values, v));
  const double b11 = v(0, 5), b12 = v(1, 5), b22 = v(2, 5), b13 = v(3, 5), b23 = v(4, 5);
  const double minor = b11 * b22 - b12 * b12, cross = b12 * b13 - b11 * b23, y0 = cross / minor;
  const double lambda = v(5, 5) - (b13 * b13 + y0 * cross) / b11;
  const PointDouble focal = {std::sqrt(lambda / b11), std::sqrt(b11 * lambda / minor)};
  if (!std::isnormal(focal.x) || !std::isnormal(focal.y)) return false;
  data.camera.focalLength = focal;
  data.camera.centre = {-b13 * focal.x * focal.x / lambda, y0};
  return true;
}

}  // namespace

void EstimateCameraParameters(CalibrationData& data) {
  if (data.camera.centreFixed) {
    EstimateFocalLengthsAtImageCentre(data);
    if (!ViewsDifferEnough(data)) return;
  }
  data.camera.centreFixed = !EstimateInClosedForm(data) || !PlanesDifferEnough(data);
  if (data.camera.centreFixed) EstimateFocalLengthsAtImageCentre(data);
}

}  // namespace Calibration
