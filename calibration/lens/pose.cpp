/*
 * Finds how a flat target stands before the camera from pairs of pixels and target points. Pixels
 * are freed of distortion and put in focal lengths; a perspective fitted to them gives a first
 * pose, which the minimiser refines as six numbers. The minimiser needs the rotation as a vector
 * while points are turned by a matrix, so both conversions lie on that path. Poses take target
 * points at z = 1.
 */
#include "calibration/lens/pose.h"

#include "calibration/lens/perspective.h"
#include "calibration/numeric/minimiser.h"
#include "geometry/scatter.h"
#include "geometry/solvers/svd.h"
#include "platform/services/regions/angles.h"

namespace Calibration {
namespace {

using Matrix3 = std::array<double, 9>;

constexpr double kEpsilon = std::numeric_limits<double>::epsilon();

double Length(const Vector3& v) { return std::sqrt(DotProduct(v, v)); }
Vector3 Scaled(double factor, const Vector3& v) {
  return {factor * v[0], factor * v[1], factor * v[2]};
}
Vector3 CrossProduct(const Vector3& a, const Vector3& b) {
  return {a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]};
}

// Dropping the singular values takes out stretch and shear, so axes not quite square to each other
// come out orthonormal.
Matrix3 NearestRotation(const Matrix3& matrix) {
  DenseMatrix u(3, 3), v(3, 3);
  Vector3 values;
  ThrowIfError(DecomposeSVD({matrix.data(), 3, 3}, u, values, v));
  Matrix3 rotation;
  MultiplyMatrices({rotation.data(), 3, 3}, u, Transposed(v));
  return rotation;
}

// Near half a turn the skew part vanishes, and the axis comes from the symmetric part.
Vector3 AxisOfHalfTurn(const Matrix3& m) {
  // The diagonal of a half turn holds twice the square of each axis element, less 1: -0.28 gives
  // 0.6.
  const auto size = [&](int i) { return std::sqrt(std::max((m[4 * i] + 1) / 2, 0.0)); };
  Vector3 axis = {size(0), m[1] < 0 ? -size(1) : size(1), m[2] < 0 ? -size(2) : size(2)};
  // The signs come from products with x, which say little when x is near zero; m[5] then decides.
  // For (0, 0.6, -0.8) both start positive, m[5] is -0.96, and z flips.
  const bool xIsLeast = axis[0] < std::abs(axis[1]) && axis[0] < std::abs(axis[2]);
  if (xIsLeast && (m[5] > 0) != (axis[1] * axis[2] > 0)) axis[2] = -axis[2];
  return axis;
}

// The target lies in the plane z = 1.
Vector3 Rotated(const Matrix3& r, PointDouble p) {
  return {r[0] * p.x + r[1] * p.y + r[2], r[3] * p.x + r[4] * p.y + r[5],
          r[6] * p.x + r[7] * p.y + r[8]};
}

double DepthOf(const ViewPose& pose, const Vector3& turned) {
  const double z = turned[2] + pose.translation[2];
  // A depth of 1 keeps the divisions by it finite.
  return std::abs(z) < kEpsilon ? 1 : z;
}

// The columns of a perspective in focal lengths are two axes of the target and its place.
ViewPose PoseOfPerspective(const Points& seen, const Points& target, double inlierThreshold) {
  const PointDouble middle = CentroidOf(target);
  Points centred = target;
  for (PointDouble& point : centred) point = point - middle;
  const ProjectiveMatrix h = EstimateProjectionRobust(seen, centred, inlierThreshold).H;
  const Vector3 first = {h[0], h[3], h[6]}, second = {h[1], h[4], h[7]};
  const Vector3 x = Scaled(1 / Length(first), first), y = Scaled(1 / Length(second), second);
  const Vector3 z = CrossProduct(x, y);
  // A perspective is known only up to a factor, but the axes have length 1: lengths of 1.9 and 2.1
  // scale the translation by 0.5.
  ViewPose pose = {NearestRotation({x[0], y[0], z[0], x[1], y[1], z[1], x[2], y[2], z[2]}),
                   Scaled(2 / (Length(first) + Length(second)), {h[2], h[5], h[8]})};
  // The fit placed the target's middle at z = 0; this gives the translation for uncentred points
  // at z = 1.
  AddScaled(pose.translation, -1, Rotated(pose.rotation, middle));
  return pose;
}

}  // namespace

Vector3 RotationMatrixToVector(const Matrix3& matrix) {
  const Matrix3 m = NearestRotation(matrix);
  // The skew part is twice the sine times the axis. A quarter turn about z gives (0, 0, 2), sine
  // 1, cosine 0 and the vector (0, 0, pi / 2).
  Vector3 axis = {m[7] - m[5], m[2] - m[6], m[3] - m[1]};
  const double sine = Length(axis) / 2, cosine = (m[0] + m[4] + m[8] - 1) / 2;
  // The cosine tells no turn from a half turn, whose sine is as small.
  if (sine < 1e-5 && cosine > 0) return {0, 0, 0};
  if (sine < 1e-5) axis = AxisOfHalfTurn(m);
  return Scaled(std::atan2(sine, cosine) / Length(axis), axis);
}

Matrix3 RotationVectorToMatrix(const Vector3& vector) {
  const double angle = Length(vector);
  if (angle < kEpsilon) return {1, 0, 0, 0, 1, 0, 0, 0, 1};
  const auto [x, y, z] = Scaled(1 / angle, vector);
  const double c = std::cos(angle), s = std::sin(angle), v = 1 - c;
  return {v * x * x + c,     v * x * y - s * z, v * x * z + s * y,  //
          v * x * y + s * z, v * y * y + c,     v * y * z - s * x,  //
          v * x * z - s * y, v * y * z + s * x, v * z * z + c};
}

PointDouble SeenFromCamera(const ViewPose& pose, PointDouble onTarget) {
  const Vector3 turned = Rotated(pose.rotation, onTarget);
  return PointDouble{turned[0] + pose.translation[0], turned[1] + pose.translation[1]} /
         DepthOf(pose, turned);
}

void PoseParameters::Append(const ViewPose& pose, std::vector<double>& parameters) {
  for (const Vector3& part : {RotationMatrixToVector(pose.rotation), pose.translation})
    parameters.insert(parameters.end(), part.begin(), part.end());
}

PoseParameters::PoseParameters(std::span<const double> parameters) {
  const Vector3 r = {parameters[0], parameters[1], parameters[2]};
  pose_ = {RotationVectorToMatrix(r), {parameters[3], parameters[4], parameters[5]}};
  const double angle = std::max(Length(r), 1e-4);  // the quotients have reached their limits
  for (int i = 0; i < 3; ++i) {
    Vector3& axis = turnAxes_[i] = {0, 0, 0};
    axis[i] = 1;
    // Both products must use the bare unit axis, before the sums change it. At r = 0 they vanish
    // and the axis stays as it is.
    const Vector3 once = CrossProduct(r, axis), twice = CrossProduct(r, once);
    AddScaled(axis, (1 - std::cos(angle)) / (angle * angle), once);
    AddScaled(axis, (angle - std::sin(angle)) / (angle * angle * angle), twice);
  }
}

PointDouble PoseParameters::See(PointDouble onTarget, PointDouble* derivatives) const {
  const PointDouble seen = SeenFromCamera(pose_, onTarget);
  if (!derivatives) return seen;
  const Vector3 turned = Rotated(pose_.rotation, onTarget);
  const double nearness = 1 / DepthOf(pose_, turned);
  // The quotient rule: at depth 2, a point seen at 0.5 that recedes by 1 shifts by 0.5 * (0 - 0.5)
  // = -0.25.
  const auto seenMove = [&](const Vector3& move) {
    return nearness * (PointDouble{move[0], move[1]} - move[2] * seen);
  };
  for (int i = 0; i < 3; ++i) {
    derivatives[i] = seenMove(CrossProduct(turnAxes_[i], turned));
    derivatives[3 + i] = seenMove({double(i == 0), double(i == 1), double(i == 2)});
  }
  return seen;
}

ViewPose ComputeViewPose(const CalibrationData& data, const PointPairList& pairs) {
  const auto [focal, centre] = std::pair(data.camera.focalLength, data.camera.centre);
  Points seen = Undistorted(data.mapping.lens, pairs.pixels);
  for (PointDouble& p : seen) p = {(p.x - centre.x) / focal.x, (p.y - centre.y) / focal.y};
  std::vector<double> parameters;
  // The threshold is three pixels, in the units of `seen`.
  PoseParameters::Append(PoseOfPerspective(seen, pairs.real, /*inlierThreshold=*/3 / focal.x),
                         parameters);

  const auto misses = [&](size_t, std::span<const double>, std::span<const double> own,
                          std::span<double> residuals, MatrixView jacobian) {
    const PoseParameters pose(own);
    PointDouble by[PoseParameters::kCount];
    for (int i = 0; i < int(pairs.size()); ++i) {
      const PointDouble miss = pose.See(pairs.real[i], jacobian.empty() ? nullptr : by) - seen[i];
      residuals[2 * i] = miss.x;
      residuals[2 * i + 1] = miss.y;
      for (int j = 0; j < jacobian.columns(); ++j) {
        jacobian(2 * i, j) = by[j].x;
        jacobian(2 * i + 1, j) = by[j].y;
      }
    }
  };
  // A single block has nothing to share, so all six parameters are its own.
  const BlockProblem problem = {
      0, PoseParameters::kCount, {2 * int(pairs.size())}, /*outlierPercent=*/40};
  LevenbergMarquardtMinimize(
      problem, misses, {/*iterations=*/25, /*tolerance=*/1e-6, /*tightens=*/false}, parameters);
  return PoseParameters(parameters).pose();
}

void ComputeViewPoses(CalibrationData& data) {
  for (ImageSampleRecord& view : data.views) {
    // The assignment comes after the computation, so a failure leaves the old pose and the loop
    // goes on; lack of memory is thrown on.
    const Status status = StatusOf([&] { view.pose = ComputeViewPose(data, *view.pairs); });
    ThrowUnless(status != kOutOfMemory, status);
  }
}

Vector3 ViewAngles(const ViewPose& pose) {
  const Matrix3& r = pose.rotation;
  // Rounding can take r[6] past 1, where asin has no value.
  return {ToDegrees(std::atan2(r[7], r[8])), ToDegrees(-std::asin(Limited(r[6], -1.0, 1.0))),
          ToDegrees(std::atan2(r[3], r[0]))};
}

}  // namespace Calibration
