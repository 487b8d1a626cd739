/*
 * Learns how two calibrated cameras stand to each other and rates the result.
 * LearnStereoCalibration turns each calibration into a camera matrix and a lens, then derives
 * rotation, translation, essential and fundamental matrix from the two poses. Rectification and
 * the position tables build on those, so the steps cannot be swapped. Last, grid points found by
 * both cameras are paired and measured against the finished rig, which gives a worst distance and
 * a score for reprojection and for epipolar lines.
 */
#include "stereo/rig/learning.h"

#include <map>

#include "calibration/queries.h"
#include "calibration/views.h"
#include "geometry/points.h"
#include "stereo/rig/rectification.h"

namespace Stereo {
namespace {

using Calibration::ImageCalibration;
using Calibration::Points;
using Calibration::ViewPose;

// The centre moves by the calibration's shift, just as the pixels in GridPoints do, so that matrix
// and pixels share one origin. The check reads the centre before the shift: 320 shifted by 400
// gives -80 and is accepted.
StereoCamera CameraOf(const ImageCalibration& calibration) {
  const auto [lens, pixelUnits, model] = Calibration::GetDistortionParameters(*calibration);
  const PointDouble focal = model.focalLength, centre = model.centre - calibration.shift();
  ThrowUnless(std::min({focal.x, focal.y, model.centre.x, model.centre.y}) >= DBL_EPSILON,
              kCalibrationNoCameraModel);
  StereoCamera camera;
  camera.matrix = CameraMatrix(focal, centre);
  if (lens.form == Calibration::LensForm::kRational) {
    camera.lens = {.kind = 1, .quotient = lens.k};
  } else {
    const auto [k1, k2, k3, p1, p2] = lens.polynomial;
    // StereoCamera::Lens picks the coefficients out again by kK1 to kP2, so their positions here
    // have to agree with those constants.
    camera.lens = {.polynomial = {0, 0, 0, 0, 0, 0, 0, k1, k2, k3, 0, 0, p1, p2},
                   .pixelUnits = pixelUnits};
  }
  return camera;
}

// A target point X lies at Rl X + tl for the left camera and at Rr X + tr for the right.
// Eliminating X gives right = R left + T, which holds only if both poses refer to one placement of
// the target. Both camera matrices must be set before, since F takes their inverses.
void ComputeStereoGeometry(const ViewPose& left, const ViewPose& right,
                           StereoCalibrationData& rig) {
  rig.R = Matrix3{right.rotation} * Matrix3{left.rotation}.Transposed();
  rig.T = right.translation;
  AddScaled(rig.T, -1, rig.R * left.translation);
  // One and the same pose leaves rounding noise for a baseline.
  constexpr double kNoise = 1e-12;
  // The bound grows with the left distance: at a length of 500 the baseline must exceed 5e-10. The
  // comparison is strict so that two zero translations fail as well.
  ThrowUnless(
      DotProduct(rig.T, rig.T) > kNoise * kNoise * DotProduct(left.translation, left.translation),
      kStereoNoBaseline);
  // u is T in the left camera's axes, which lets the cross product be applied before R. The matrix
  // below has the signs for -u; an essential matrix is free in scale and sign, so the epipolar
  // lines stay the same.
  const Vector3 u = rig.R.Transposed() * rig.T;
  rig.E = rig.R * Matrix3{{0, u[2], -u[1], -u[2], 0, u[0], u[1], -u[0], 0}};
  rig.F = rig.cameras[1].matrix.Inverted().Transposed() * rig.E * rig.left().matrix.Inverted();
}

// Of the first view.
struct GridPoints {
  explicit GridPoints(const ImageCalibration& calibration) {
    Calibration::CentredSample sample = Calibration::GetImageSamplePointsCentred(*calibration, 0);
    real = std::move(sample.pairs.real);
    for (const PointDouble& pixel : sample.undistorted)
      pixels.push_back(pixel - calibration.shift());
    // Spacing reads `real`, so this has to follow the move above.
    spacing = {Spacing(&PointDouble::x), Spacing(&PointDouble::y)};
  }

  // The smallest gap between distinct values: 0, 0, 10, 10, 20 give 10, as equal neighbours are
  // skipped. With fewer than two distinct values it stays DBL_MAX, and PairPoints then puts that
  // whole direction into cell 0.
  double Spacing(double PointDouble::*coordinate) const {
    std::vector<double> values;
    for (const PointDouble& point : real) values.push_back(point.*coordinate);
    std::ranges::sort(values);
    double least = DBL_MAX;
    for (size_t i = 1; i < values.size(); ++i) {
      const double gap = values[i] - values[i - 1];
      if (gap > DBL_EPSILON) least = std::min(least, gap);
    }
    return least;
  }

  Points real, pixels;  // the latter without distortion
  PointDouble spacing;
};

struct GridPair {
  PointDouble real, left, right;
};

// None unless the grids have one spacing, but for the rounding of their coordinates.
std::vector<GridPair> PairPoints(const GridPoints& left, const GridPoints& right) {
  constexpr double kRounding = 1e-9;
  const PointDouble step = left.spacing, apart = right.spacing - step;
  // The tolerance is relative: a step of 10 allows a difference of 1e-8.
  if (std::abs(apart.x) > kRounding * step.x || std::abs(apart.y) > kRounding * step.y) return {};
  // Both grids count cells from the first left point, so `left` must not be empty. Rounding makes
  // the doubles whole numbers, which compare exactly as map keys: with a step of 10, offsets 20
  // and 20.0000001 both give 2.
  const auto cellOf = [&](PointDouble real) {
    const PointDouble offset = real - left.real[0];
    return std::pair(std::round(offset.x / step.x), std::round(offset.y / step.y));
  };
  std::map<std::pair<double, double>, PointDouble> seen;
  // Where two right points share a cell, the later one wins.
  for (size_t i = 0; i < right.real.size(); ++i) seen[cellOf(right.real[i])] = right.pixels[i];
  std::vector<GridPair> pairs;
  for (size_t i = 0; i < left.real.size(); ++i) {
    const auto partner = seen.find(cellOf(left.real[i]));
    if (partner != seen.end()) pairs.push_back({left.real[i], left.pixels[i], partner->second});
  }
  return pairs;
}

// The left pixel, at the depth that the pose gives its grid point (on the target z is 1), as the
// right camera sees it.
double ReprojectionDistance(const StereoCalibrationData& rig, const ViewPose& pose,
                            const GridPair& pair) {
  const Vector3 turned = Matrix3{pose.rotation} * Vector3{pair.real.x, pair.real.y, 1};
  const Matrix3& k = rig.left().matrix;
  // The ray has z = 1, so multiplying it by the depth gives the point in the left camera's axes.
  // With centre 320 and focal length 1000, pixel 420 gives 0.1, or 50 at depth 500.
  const Vector3 ray = {(pair.left.x - k[2]) / k[0], (pair.left.y - k[5]) / k[4], 1};
  Vector3 point = rig.T;
  AddScaled(point, turned[2] + pose.translation[2], rig.R * ray);
  const double depth = std::abs(point[2]) < DBL_EPSILON ? 1 : point[2];
  return PointLength(rig.cameras[1].matrix.Map(PointDouble{point[0], point[1]} / depth) -
                     pair.right);
}

// NaN without a line.
double EpipolarDistance(const Matrix3& fundamental, const GridPair& pair) {
  const Vector3 line = fundamental * Vector3{pair.left.x, pair.left.y, 1};
  const PointDouble normal = {line[0], line[1]};
  const double length = PointLength(normal);
  // Dividing by the normal's length turns the line equation into pixels: line (3, 4, -10) passes
  // the point (0, 0) at 10 / 5 = 2.
  return length < DBL_EPSILON ? NAN : std::abs(Dot(normal, pair.right) + line[2]) / length;
}

// Gathers distances into the largest one and a sum of weights: distance 0 adds 1, distance 1 adds
// about 0.61, and 4 or more adds about 0.0003. `worst` stays empty until a real distance arrives,
// which tells no data from a perfect fit.
struct Agreement {
  void Add(double distance) {
    if (std::isnan(distance)) return;
    worst = std::max(worst.value_or(0), distance);
    const double limited = std::min(distance, 4.0);
    score += std::exp(-0.5 * limited * limited);
  }
  std::optional<double> worst;
  double score = 0;
};

StereoCalibrationQuality Evaluate(const StereoCalibrationData& rig, const ViewPose& leftPose,
                                  const GridPoints& left, const GridPoints& right) {
  // PairPoints needs a first left point to count from.
  if (left.real.empty()) return {DBL_MAX, 0, DBL_MAX, 0};
  Agreement reprojection, epipolar;
  for (const GridPair& pair : PairPoints(left, right)) {
    reprojection.Add(ReprojectionDistance(rig, leftPose, pair));
    epipolar.Add(EpipolarDistance(rig.F, pair));
  }
  // Dividing by the larger grid makes points without a partner lower the score: 80 perfect pairs
  // out of 100 points give 0.8.
  const double count = double(std::max(left.real.size(), right.real.size()));
  return {reprojection.worst.value_or(DBL_MAX), reprojection.score / count,
          epipolar.worst.value_or(DBL_MAX), epipolar.score / count};
}

}  // namespace

ImageCalibration CameraModelOf(const GRImage_struct* image) {
  using enum CalibrationKind;
  const ImageCalibration calibration = Required(Calibration::GetModelCalibrationData(image));
  ThrowUnless(calibration->kind == kPerspective || calibration->kind == kMicroplane,
              kCalibrationBadMode);
  ThrowUnless(calibration->camera.valid, kCalibrationNoCameraModel);
  return calibration;
}

StereoCalibrationData LearnStereoCalibration(const ImageCalibration& left,
                                             const ImageCalibration& right, ImageSize size,
                                             const LearnOptions& options,
                                             StereoCalibrationQuality& quality) {
  const ViewPose leftPose = Calibration::GetImageSamplePoseCentred(*left, 0);
  const ViewPose rightPose = Calibration::GetImageSamplePoseCentred(*right, 0);
  StereoCalibrationData rig;
  rig.cameras = {CameraOf(left), CameraOf(right)};
  // Written so that a NaN fails the comparisons and throws too.
  ThrowUnless(options.alpha >= -DBL_EPSILON && options.alpha <= 1 + DBL_EPSILON, kStereoBadScaling);
  ThrowUnless(size.width > 0 && size.height > 0, kNoPixels);
  rig.alpha = options.alpha;
  rig.size = size;
  ComputeStereoGeometry(leftPose, rightPose, rig);
  ComputeStereoRectification(rig);
  rig.usesTables = options.buildTables;
  rig.unrectifiedGeometry = options.unrectifiedGeometry;
  // Needs the projections, the rectified size and both flags set above.
  rig.BuildTables();
  rig.calibrated = true;
  // Assigned last, so a throw before this leaves the caller's `quality` as it was.
  quality = Evaluate(rig, leftPose, GridPoints(left), GridPoints(right));
  return rig;
}

}  // namespace Stereo
