/*
 * Turns the moments and covariance of an object's pixels into a rectangle, a window of weights or
 * the state of a Kalman filter, and bounds how much these change from frame to frame. A covariance
 * enters the filter as its Cholesky factor, through ShapeCovarianceToState, which also rejects
 * shapes that are too flat. Rectangle angles count counter-clockwise while y grows downwards,
 * hence the changed signs of sines and angles. RepositionObject brings window, shape, filter and
 * rectangle to a new place together.
 */
#include "tracking/objects/shape.h"

#include <cfloat>
#include <numeric>

#include "geometry/points.h"
#include "geometry/solvers/eigen.h"
#include "platform/services/regions/angles.h"

namespace Tracking {
namespace {

using std::numbers::pi;

// Of the Kalman filter.
constexpr double kProcessNoise[kKalmanSize] = {9, 9, 1, 1, 1};  // variance that each frame adds
constexpr int kCentreProbe = 2;      // pixels from the centre at which the similarity is compared
constexpr double kShapeProbe = 0.1;  // the same for the shape, as a share of its values
constexpr double kNoiseScale = 0.2;
constexpr float kLeastDrop = 0.005f;  // of the similarity; a smaller one says as little

// Goes the short way round: 0 and 180 are one direction.
double LimitedAngle(double wanted, double previous, double largestTurn) {
  // The remainder lies between -90 and 90: from 10 to 175 it is -15, a turn down through 0 and not
  // 165 up.
  const double turn = std::remainder(wanted - previous, 180);
  if (std::abs(turn) <= largestTurn) return wanted == 180 && previous < 90 ? 0 : wanted;
  const double angle = previous + std::copysign(largestTurn, turn);
  if (angle < 0) return angle + 180;
  return angle > 180 ? angle - 180 : angle;
}

int32_t LimitedSize(int32_t wanted, int32_t previous, double tolerance) {
  return Saturate<int32_t>(
      Limited<double>(wanted, (1 - tolerance) * previous, (1 + tolerance) * previous));
}

// From how the similarity drops a step to either side.
double MeasurementNoise(float step, float dropBefore, float dropAfter) {
  // The floor also catches drops of 0 or less, where a neighbour is as similar as the centre, and
  // so caps the noise. A step of 2 gives at most (4 / 0.005 + 4 / 0.005) * 0.5 * 0.04 = 32.
  const float sum = step * step / std::max(dropBefore, kLeastDrop) +
                    step * step / std::max(dropAfter, kLeastDrop);
  return sum * 0.5 * kNoiseScale * kNoiseScale;
}

// Keeps 180 apart from 0: 540 gives 180, but 360 gives 0. -90 becomes 270 and then 90.
double WithinHalfTurn(double degrees) {
  if (degrees < 0) degrees = 360 - std::fmod(-degrees, 360);
  if (degrees <= 180) return degrees;
  return std::fmod(degrees, 360) == 180 ? 180 : std::fmod(degrees, 180);
}

// Half the box around the shape's ellipse at 2.5 standard deviations.
Point_struct EllipseReach(float l11, float l21, float l22) {
  PointFloat low{kTop<float>, kTop<float>}, high{kBottom<float>, kBottom<float>};
  float angle = 0;
  // Each point is the Cholesky factor times a point of the unit circle. An l11 of 20 reaches 50
  // pixels to either side.
  for (int i = 0; i < 100; ++i, angle += 0.062831853f) {  // once around
    const float x = l11 * std::cos(angle), y = l21 * std::cos(angle) + l22 * std::sin(angle);
    low = {std::min(low.x, x), std::min(low.y, y)};
    high = {std::max(high.x, x), std::max(high.y, y)};
  }
  const auto half = [](float from, float to) {
    return Saturate<uint16_t>((2.5f * to - 2.5f * from) * 0.5f + 0.5f);
  };
  return {half(low.x, high.x), half(low.y, high.y)};
}

// A Gaussian window for a stored object whose own has no shape.
TrackedObjectState RebuildTrackedObjectState(Point_struct centre, const ShapeCovariance& shape) {
  constexpr int64_t kMostCells = 1 << 26;
  // ShapeCovarianceToState reads the values without asking whether there are any.
  ThrowUnless(!shape.empty(), kTrackingNoExtendedMeanShiftData);
  KalmanState factors;
  ThrowIfError(ShapeCovarianceToState(centre, shape, factors));
  const float l11 = factors[2], l22 = factors[4];
  const Point_struct reach = EllipseReach(l11, factors[3], l22);
  TrackedObjectState state{2 * reach.x + 1, 2 * reach.y + 1, centre, {}, shape};
  // Checked in 64 bits and before any weight is stored, since each reach can be as high as 65535.
  ThrowUnless(int64_t{state.width} * state.height <= kMostCells, kOutOfMemory);
  for (float y = float(-reach.y); y <= float(reach.y); ++y) {
    for (float x = float(-reach.x); x <= float(reach.x); ++x)
      state.weights.push_back(std::exp(-(x * x / (l11 * l11) + y * y / (l22 * l22))));
  }
  // The middle cell alone adds 1, so the sum cannot be 0.
  const float sum = std::accumulate(state.weights.begin(), state.weights.end(), 0.f);
  for (float& weight : state.weights) weight /= sum;
  return state;
}

// Turns the shape until one of its axes lies at the angle, here counted clockwise.
ShapeCovariance AlignShapeCovarianceToAngle(const ShapeCovariance& shape, double degrees) {
  std::complex<double> values[2], vectors[4];
  // The matrix is symmetric, so its values and vectors are real and the imaginary parts can be
  // dropped. Vector i is column i.
  ThrowIfError(
      SolveEigenproblem(values, vectors, DenseMatrix{{shape[0], shape[1]}, {shape[2], shape[3]}}));
  double directions[2], variances[2];
  for (int i = 0; i < 2; ++i) {
    const PointDouble axis{vectors[i].real(), vectors[2 + i].real()};
    const double direction = std::atan2(axis.y, axis.x);
    directions[i] = direction < 0 ? direction + pi : direction;
    variances[i] = PointLength(axis) * values[i].real();
  }
  const double turns[] = {ToRadians(degrees) - directions[0], ToRadians(degrees) - directions[1]};
  // The smaller turn wins and moves both axes, which stay at right angles. With axes at 0 and 90
  // degrees and a wanted angle of 80, the turns are 80 and -10, so the second axis goes to 80.
  const double turn = std::abs(turns[1]) > std::abs(turns[0]) ? turns[0] : turns[1];
  double xx = 0, xy = 0, yy = 0;
  for (int i = 0; i < 2; ++i) {
    const double x = std::cos(directions[i] + turn), y = std::sin(directions[i] + turn);
    xx += x * x * variances[i], xy += x * y * variances[i], yy += y * y * variances[i];
  }
  return {float(xx), float(xy), float(xy), float(yy)};
}

}  // namespace

// The moments must have weight. Taking off the squared mean makes the sizes independent of the
// origin. A filled ellipse has a standard deviation of a quarter of its axis, so four of them give
// the full length. The longer axis comes first, and a level one is given as 180, not 0.
ObjectRectangle RectangleOfMoments(const WeightedMoments& moments) {
  const PointDouble mean = moments.Mean();
  const double xx = moments.xx / moments.weight - mean.x * mean.x;
  const double xy = moments.xy / moments.weight - mean.x * mean.y;
  const double yy = moments.yy / moments.weight - mean.y * mean.y;
  const double axis = std::atan2(2 * xy, xx - yy) / 2, c = std::cos(axis), s = std::sin(axis);
  const auto size = [](double variance) { return Saturate<int32_t>(4 * std::sqrt(variance)); };
  return {ToDegrees(axis < 0 ? -axis : pi - axis), size(c * c * xx + 2 * c * s * xy + s * s * yy),
          size(s * s * xx - 2 * c * s * xy + c * c * yy)};
}

ObjectRectangle LimitedRectangle(ObjectRectangle wanted, const ObjectRectangle& previous,
                                 const RectangleLimits& limits) {
  const double angle = LimitedAngle(wanted.angle, previous.angle, limits.maxAngleChange);
  const int32_t length = LimitedSize(wanted.length, previous.length, limits.scaleTolerance);
  const int32_t breadth = LimitedSize(wanted.breadth, previous.breadth, limits.scaleTolerance);
  const double ratio = double(length) / breadth, tolerance = limits.aspectRatioTolerance;
  // The sizes are kept or refused together, while the angle is taken in either case. A breadth of
  // 0 gives no valid ratio, but the first test already refuses it.
  if (std::min(length, breadth) < kSmallestObject ||
      ratio > (1 + tolerance) * previous.length / previous.breadth ||
      ratio < (1 - tolerance) * previous.length / previous.breadth)
    return {angle, previous.length, previous.breadth};
  return {angle, length, breadth};
}

std::array<Point_struct, 4> CornersOf(const ObjectRectangle& rectangle, Point_struct centre) {
  const double c = std::cos(ToRadians(rectangle.angle)), s = std::sin(ToRadians(rectangle.angle));
  // Halves are whole numbers, so 41 reaches as far as 40. At 0 degrees the corners run from top
  // left by way of top right.
  const PointDouble along = (rectangle.length / 2) * PointDouble{c, -s};
  const PointDouble across = (rectangle.breadth / 2) * PointDouble{s, c};
  const PointDouble back = PixelCentre(centre) - along, front = PixelCentre(centre) + along;
  return {RoundedPixel(back - across), RoundedPixel(front - across), RoundedPixel(front + across),
          RoundedPixel(back + across)};
}

Status ShapeCovarianceToState(Point_struct centre, const ShapeCovariance& shape,
                              KalmanState& state) {
  // Written so that NaN fails as well. {4, 2, 2, 5} gives l11 = 2, l21 = 1, a rest of 5 - 1 = 4
  // and l22 = 2. On failure the state is left alone.
  if (!(shape[0] >= FLT_EPSILON)) return kTrackingObjectLost;
  const float l11 = std::sqrt(shape[0]), l21 = shape[1] / l11, rest = shape[3] - l21 * l21;
  if (!(rest >= FLT_EPSILON)) return kInternalError;
  state = {float(centre.x), float(centre.y), l11, l21, std::sqrt(rest)};
  return kSuccess;
}

KalmanFilter NewKalmanFilter(const KalmanState& state) {
  KalmanFilter filter{state, {}};
  // Steps of 6 run along the diagonal: 0, 6, 12, 18, 24.
  for (int i = 0; i < kKalmanSize; ++i) filter.covariance[i * (kKalmanSize + 1)] = 1;
  return filter;
}

// The covariance and both noises are diagonal, so each component has a filter of its own.
void UpdateKalmanFilter(KalmanFilter& filter, const KalmanState& measured,
                        FunctionRef<float(Point_struct)> similarityAt) {
  const Point_struct centre{int(measured[0]), int(measured[1])};
  const float peak = similarityAt(centre);
  const auto centreNoise = [&](int dx, int dy) {
    return MeasurementNoise(kCentreProbe, peak - similarityAt({centre.x - dx, centre.y - dy}),
                            peak - similarityAt({centre.x + dx, centre.y + dy}));
  };
  // The similarity does not depend on the shape.
  const auto shapeNoise = [&](int i) {
    // With drops of 0 the floor alone counts, so the noise is 0.08 times the squared value.
    return MeasurementNoise(float(kShapeProbe * measured[i]), 0, 0);
  };
  const double noise[kKalmanSize] = {centreNoise(kCentreProbe, 0), centreNoise(0, kCentreProbe),
                                     shapeNoise(2), shapeNoise(3), shapeNoise(4)};
  for (int i = 0; i < kKalmanSize; ++i) {
    float& variance = filter.covariance[i * (kKalmanSize + 1)];
    const double predicted = variance + kProcessNoise[i];
    // The process noise keeps the sum above 0. A measured l21 of 0 has no noise, so its gain is 1
    // and the measurement is taken over.
    const double gain = predicted * (1 / (predicted + noise[i]));
    filter.state[i] += float(gain * (measured[i] - filter.state[i]));
    variance = float((1 - gain) * predicted);
  }
}

void RepositionObject(ExtendedTrackedObjectRecord& object, PointDouble position, double angle) {
  // Tested before anything is changed.
  ThrowUnless(std::isfinite(angle), kTrackingBadAngleChange);
  angle = WithinHalfTurn(angle);
  const Point_struct centre = RoundedPixel(position);
  // Must come before the turn, which needs a shape. A window that has one keeps its size and
  // weights; only its shape is turned.
  if (object.state.shape.empty())
    object.state = RebuildTrackedObjectState(centre, object.shapeCovariance);
  object.state.shape = AlignShapeCovarianceToAngle(object.state.shape, angle);
  object.state.centre = centre;
  object.shapeCovariance = object.state.shape;
  object.position = position;
  object.kalman.state[0] = float(position.x), object.kalman.state[1] = float(position.y);
  object.rectangle.angle = angle;
}

}  // namespace Tracking
