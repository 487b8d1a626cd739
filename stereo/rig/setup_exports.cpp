// Help in setting a rig up, without a session.
#include "frame/calls/export.h"
#include "frame/objects/host_array.h"
#include "gw/stereo.h"
#include "platform/kernels/numbers.h"
#include "platform/services/regions/angles.h"
#include "stereo/rig/matrix3.h"

namespace {

// Finds how many disparities are needed to see as near as minDepth, and the depth that this number
// really reaches. Depth falls as one over disparity, so the depth of a single pixel, taken from Q,
// divided by minDepth gives the count. The results are written after the last check, so a failure
// leaves the caller's values alone.
void ComputeMaxDisparityFromMinDepth(const double* q, size_t rows, size_t columns, double minDepth,
                                     int32_t width, int32_t& maxDisparity, double& depth) {
  constexpr int kNoBound = -1, kStep = 16;
  ThrowUnless(rows == 4 && columns == 4, kStereoBadReprojection);
  // Written so that NaN fails too, as every comparison with it is false.
  ThrowUnless(minDepth >= DBL_EPSILON, kStereoBadMinDepth);
  ThrowUnless(width == kNoBound || width >= 1, kSizesDiffer);
  // The division may come before the check of q[14]: a zero there gives infinity or NaN, which the
  // next statement rejects.
  const double depthOfOnePixel = std::abs(q[11] / q[14]);
  ThrowUnless(std::abs(q[14]) >= DBL_EPSILON && std::isfinite(depthOfOnePixel),
              kStereoBadReprojection);
  // Adding a half before cutting rounds to the nearest whole number, as the quotient is not
  // negative.
  double count = std::trunc(depthOfOnePixel / minDepth + 0.5);
  // Wide images limit the count to half their width less one step, which is at least 1 from a
  // width of 34 on. Narrower ones are not limited but refused when the count does not fit: a width
  // of 20 allows 4.
  if (width > 2 * kStep + 1) {
    count = std::min<double>(count, width / 2 - kStep);
  } else if (width != kNoBound) {
    ThrowUnless(count <= width - kStep, kNoPixels);
  }
  // Leaves room for the rounding up, so that the result still fits in 32 bits.
  ThrowUnless(count <= INT32_MAX - kStep, kStereoBadMinDepth);
  // 100 becomes 112. The depth below follows from the rounded count, so it can be nearer than
  // minDepth, or farther if the width limited the count.
  maxDisparity = DivideRoundingUp(int32_t(count), kStep) * kStep;
  depth = depthOfOnePixel / maxDisparity;
}

// In degrees.
struct TiltAngles {
  double left, right;
};

TiltAngles ComputeTiltAnglesFromMinDepth(int32_t width, double leftFocal, double rightFocal,
                                         int32_t disparities, double baseline, double minDepth) {
  // The inner edges of the two views meet at the depth `overlap`, beside each camera by its slope
  // times that.
  const double leftSlope = width / (2 * leftFocal), rightSlope = width / (2 * rightFocal);
  // The distances beside the two cameras add up to the baseline at this depth. With slopes 0.4 and
  // 0.32 and a baseline of 100 it is 138.9, which lies 55.6 beside one camera and 44.4 beside the
  // other.
  const double overlap = baseline / (leftSlope + rightSlope);
  // A point must be in both views and its disparity within the range, so the farther of the two
  // limits counts. The longer focal length gives the larger disparity.
  const double nearest =
      std::max(overlap, std::max(leftFocal, rightFocal) * baseline / disparities);
  if (minDepth > nearest) return {0, 0};
  const auto tilt = [&](double aside) {
    // A camera with almost no distance to the side would make the quotients below blow up; half
    // the baseline stands in for it. The negated test catches NaN as well.
    if (!(aside > DBL_EPSILON)) aside = baseline / 2;
    // The angle between the directions to the two depths, seen from the camera: atan(28.125) -
    // atan(9) is 4.3039 degrees in the test.
    return ToDegrees(std::atan(nearest / aside) - std::atan(minDepth / aside));
  };
  return {tilt(leftSlope * overlap), tilt(rightSlope * overlap)};
}

// The checks are joined by &&, so the first failure ends the run and stage keeps its number. After
// success stage is 3, the number of the last check.
bool SelfTestStereoUtilities(uint32_t& stage) {
  constexpr double kTurn = 0.453287194126;
  constexpr double kA = 0.8048706360811174, kB = -0.31056858355727907, kC = 0.5056979474761616;
  constexpr Stereo::Vector3 kVector = {kTurn, kTurn, kTurn}, kAny = {31.55, -9.05, 1.21};
  // The same rotation as kVector, a turn of about 0.785 radians around (1, 1, 1). Checks 2 and 3
  // convert it in opposite directions.
  constexpr std::array kMatrix = {kA, kB, kC, kC, kA, kB, kB, kC, kA};
  const auto check = [&](uint32_t number, const auto& actual, const auto& expected) {
    stage = number;
    return std::ranges::equal(actual, expected,
                              [](double a, double b) { return std::abs(a - b) <= 1e-8; });
  };
  return check(0, Stereo::Vector3(kAny), kAny) &&
         check(1, std::array{std::sqrt(38.94)}, std::array{6.240192304729078}) &&
         check(2, Calibration::RotationMatrixToVector(kMatrix), kVector) &&
         check(3, Calibration::RotationVectorToMatrix(kVector), kMatrix);
}

}  // namespace

extern "C" int ovraGetMaxDisparityFromMinDepth(const double* Q, const uint32_t* rows,
                                               const uint32_t* columns, double minDepth,
                                               int32_t width, int32_t* maxDisparity,
                                               double* depth) {
  // The sizes come through pointers, which are read only in the body, after the null check.
  return CCall(40181, {NotNull(Q, rows, columns, maxDisparity, depth)}, [&] {
    ComputeMaxDisparityFromMinDepth(Q, *rows, *columns, minDepth, width, *maxDisparity, *depth);
  });
}

extern "C" void GW_GetMaxDisparityFromMinDepth(GWHandle Q, double minDepth, int32_t width,
                                               int32_t* maxDisparity, double* depth,
                                               GW_Error_struct* error) {
  GWCall(40181, error, {NotNull(maxDisparity, depth)}, [&] {
    CZRGWArray2D<double> q(Q);
    ComputeMaxDisparityFromMinDepth(q->data(), q->rows(), q->columns(), minDepth, width,
                                    *maxDisparity, *depth);
  });
}

extern "C" void GW_GetTiltAngleForSettingFromMinDepth(int32_t width, double leftFocalLength,
                                                      double rightFocalLength,
                                                      int32_t numberOfDisparities, double baseline,
                                                      double minDepth, double* leftTilt,
                                                      double* rightTilt, GW_Error_struct* error) {
  // These bounds keep the divisors of the computation above zero, and NaN fails them too. The two
  // results are optional, so neither is checked for null.
  GWCall(40181, error,
         {Require(width >= 1, kSizesDiffer),
          Require(leftFocalLength >= DBL_EPSILON && rightFocalLength >= DBL_EPSILON,
                  kCalibrationNoCameraModel),
          Require(numberOfDisparities >= 16, kStereoBadDisparityRange),
          Require(baseline >= DBL_EPSILON, kCalibrationNoCameraModel),
          Require(minDepth >= DBL_EPSILON, kStereoBadTiltMinDepth)},
         [&] {
           const TiltAngles tilts = ComputeTiltAnglesFromMinDepth(
               width, leftFocalLength, rightFocalLength, numberOfDisparities, baseline, minDepth);
           SetIfGiven(leftTilt, tilts.left);
           SetIfGiven(rightTilt, tilts.right);
         });
}

extern "C" void SelfTest_StereoUtils(uint32_t* passed, uint32_t* stage, GW_Error_struct* error) {
  GWCall(40181, error, {NotNull(passed, stage)},
         [&] { *passed = SelfTestStereoUtilities(*stage); });
}
