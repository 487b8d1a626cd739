/*
 * Turns disparities into depths, coordinate planes or single points by means of the rig's matrix
 * Q. The image functions first detach the input from their results, then size the results, and
 * then work row by row in parallel. Holes become NaN when a row is read, and the arithmetic
 * carries them into the results; depths out of range become NaN too. Planes and single points
 * first map their positions into the rectified image where the rig asks for it, while the depth
 * image uses pixel coordinates as they are.
 */
#include "stereo/rig/depth.h"

#include "frame/parallel.h"
#include "geometry/points.h"
#include "platform/services/images/scratch_image.h"
#include "platform/services/regions/angles.h"
#include "stereo/disparity.h"

namespace Stereo {
namespace {

constexpr float kNoValue = std::numeric_limits<float>::quiet_NaN();
constexpr size_t kWork = 32;  // in bytes that take as long as a pixel

// Both bounds are -1.
bool MeansAllAhead(StereoDepthRange range) {
  return std::abs(range.minimum - range.maximum) < DBL_EPSILON &&
         std::abs(range.minimum + 1) < DBL_EPSILON;
}

class Reprojection {
 public:
  // A range of two -1 is replaced by one from just below zero to DBL_MAX, so that only negative
  // depths and infinity are refused.
  Reprojection(const StereoCalibrationData& rig, StereoDepthRange range)
      : q_(rig.Q), range_(MeansAllAhead(range) ? StereoDepthRange{-DBL_EPSILON, DBL_MAX} : range) {}

  // Element `i` of the homogeneous point, for a disparity in pixels.
  KERNEL_INLINE double Element(int i, PointDouble at, double disparity) const {
    // Row `i` of the 4 by 4 matrix, stored row after row, times (x, y, disparity, 1).
    return q_[4 * i] * at.x + q_[4 * i + 1] * at.y + q_[4 * i + 2] * disparity + q_[4 * i + 3];
  }
  KERNEL_INLINE bool IsAtInfinity(PointDouble at, double disparity) const {
    return std::abs(Element(3, at, disparity)) < DBL_EPSILON;
  }
  // A point at infinity is left undivided.
  KERNEL_INLINE Vector3 Point(PointDouble at, double disparity) const {
    // A NaN disparity fails the test for infinity, so it is divided as usual and makes all three
    // coordinates NaN.
    const double scale = 1 / (IsAtInfinity(at, disparity) ? 1 : Element(3, at, disparity));
    return {Element(0, at, disparity) * scale, Element(1, at, disparity) * scale,
            Element(2, at, disparity) * scale};
  }
  // Half the change in depth across two pixels of disparity: 5 is judged from 4 and 6. Below 1 the
  // lower end is mirrored to stay positive, so 0.25 is judged from 0.75 and 2.75.
  KERNEL_INLINE double DepthError(PointDouble at, double disparity) const {
    const double below = std::abs(disparity - 1), above = below + 2;
    const double error = (Point(at, below)[2] - Point(at, above)[2]) * 0.5;
    return IsAtInfinity(at, below) | IsAtInfinity(at, above) ? kNoValue : error;
  }
  // NaN fails both comparisons and counts as in range; callers then pass it on as NaN.
  KERNEL_INLINE bool IsOutOfRange(double depth) const {
    return (depth < range_.minimum) | (depth > range_.maximum);
  }

 private:
  std::array<double, 16> q_;
  StereoDepthRange range_;
};

// In pixels; NaN in holes, which every result inherits.
template <class T>
KERNEL void ReadDisparities(const T* pixels, Holes<T> holes, std::span<float> row) {
  const size_t width = row.size();
  LANES for (size_t x = 0; x < width; ++x) row[x] =
      holes(pixels[x]) ? kNoValue : float(pixels[x]) / kUnitsPerPixel;
}

// Calls take(y, disparities, room for as many positions), on all cores.
void ForRows(const DisparityInput& input,
             FunctionRef<void(int, std::span<const float>, Calibration::Points&)> take) {
  const int width = input.image->width;
  ParallelRowsApart(input.image->height, kWork * width, [&](int begin, int end) {
    // Each range of rows has its own buffers, so threads share none. They are reused from row to
    // row, and `positions` may still hold what `take` left there.
    std::vector<float> row(width);
    Calibration::Points positions(width);
    for (int y = begin; y < end; ++y) {
      ForDisparityType(input.image->type, [&]<class P>(P) {
        ReadDisparities(PixelsOf<P>(input.image).row(y),
                        Holes<ValueOf<P>>(input.invalid, FLT_EPSILON), row);
      });
      take(y, row, positions);
    }
  });
}

KERNEL void DepthRow(Reprojection q, int y, std::span<const float> disparities, float* depths,
                     float* errors) {
  const int width = int(disparities.size());
  LANES for (int x = 0; x < width; ++x) {
    const double depth = q.Point({double(x), double(y)}, disparities[x])[2];
    depths[x] = q.IsOutOfRange(depth) ? kNoValue : float(depth);
  }
  if (!errors) return;
  LANES for (int x = 0; x < width; ++x) {
    const float error = float(q.DepthError({double(x), double(y)}, disparities[x]));
    // Only NaN differs from itself, so an error is kept just where the depth has a value.
    errors[x] = depths[x] == depths[x] ? error : kNoValue;
  }
}

KERNEL void PlanesRow(Reprojection q, std::span<const float> disparities, const PointDouble* at,
                      float* xs, float* ys, float* zs) {
  LANES for (size_t i = 0; i < disparities.size(); ++i) {
    const Vector3 point = q.Point({at[i].x, at[i].y}, disparities[i]);
    // One factor blanks all three coordinates at once, since NaN times anything is NaN.
    const double keep = q.IsOutOfRange(point[2]) ? kNoValue : 1;
    xs[i] = float(point[0] * keep);
    ys[i] = float(point[1] * keep);
    zs[i] = float(point[2] * keep);
  }
}

// From positions in a disparity image to those in the rectified left image, in place.
void ToRectified(const StereoCalibrationData& rig, std::span<PointDouble> positions) {
  if (!rig.unrectifiedGeometry) return;
  if (!rig.usesTables) return CameraMapping(rig.left(), CameraMapping::kToRectified).Map(positions);
  // Positions are truncated to index the table: with a width of 640, (3.5, 2.5) reads entry 2 *
  // 640 + 3 = 1283. They must therefore lie within the table's image.
  for (PointDouble& p : positions)
    p = ToDouble(rig.inverseTable[size_t(int(p.y)) * rig.size.width + int(p.x)]);
}

// The sizes have to agree only if ToRectified will index the table with positions from this image.
void CheckFitsTable(const StereoCalibrationData& rig, const GRImage_struct* image) {
  const bool fits = image->width == int(rig.size.width) && image->height == int(rig.size.height);
  ThrowUnless(fits || !(rig.usesTables && rig.unrectifiedGeometry), kSizesDiffer);
}

void CheckFloat(const GRImage_struct* image) {
  ThrowUnless(image->type == OVRA_IMAGE_FLOAT, kTypeNotSupported);
}

// The same with a copy of the image if that is about to be written.
DisparityInput ApartFromResults(DisparityInput input, std::span<GRImage_struct* const> results,
                                std::optional<AutoGRImage>& spare) {
  // This has to come before any result is resized or written. The returned input may point to the
  // copy in `spare`, so the caller must keep that as long as it reads.
  for (const GRImage_struct* result : results) input.image = ApartFrom(result, input.image, spare);
  return input;
}

Plane<float> ResultLike(const GRImage_struct* disparity, GRImage_struct* result) {
  CheckFloat(result);
  ThrowIfError(ResizeImage(result, disparity->width, disparity->height));
  return WritablePixelsOf<PixelFloat32>(result);
}

Matrix3 RotationOf(StereoPoint degrees) {
  const double a = ToRadians(degrees.x), b = ToRadians(degrees.y), c = ToRadians(degrees.z);
  using std::cos, std::sin;
  // Applied to a column vector, the turn about z comes first, then y, then x. Another order gives
  // another rotation.
  return Matrix3{{1, 0, 0, 0, cos(a), sin(a), 0, -sin(a), cos(a)}} *
         (Matrix3{{cos(b), 0, -sin(b), 0, 1, 0, sin(b), 0, cos(b)}} *
          Matrix3{{cos(c), -sin(c), 0, sin(c), cos(c), 0, 0, 0, 1}});
}

}  // namespace

bool IsDepthRange(StereoDepthRange range) {
  // The pair of -1 needs its own case because its negative maximum fails the general test. There
  // {0, 0} passes, and {5, 3} fails as 5 - 3 exceeds the tolerance.
  return MeansAllAhead(range) ||
         !(range.maximum < -DBL_EPSILON || range.minimum - range.maximum > DBL_EPSILON);
}

void GetDepthImage(const StereoCalibrationData& rig, const DisparityInput& given,
                   GRImage_struct* depth, GRImage_struct* error) {
  std::optional<AutoGRImage> spare;
  const DisparityInput input = ApartFromResults(given, std::array{depth, error}, spare);
  const Plane<float> depths = ResultLike(input.image, depth);
  CheckDisparityType(input.image);
  const Plane<float> errors = error ? ResultLike(input.image, error) : Plane<float>{};
  ForRows(input, [&](int y, std::span<const float> disparities, Calibration::Points&) {
    DepthRow({rig, input.range}, y, disparities, depths.row(y), errors.row(y));
  });
}

void GetDepthPlanes(const StereoCalibrationData& rig, const DisparityInput& given,
                    const std::array<GRImage_struct*, 3>& planes) {
  // The types and the table's size are checked before the first resize, so a refusal here leaves
  // all planes untouched.
  std::ranges::for_each(planes, CheckFloat);
  CheckDisparityType(given.image);
  CheckFitsTable(rig, given.image);
  std::optional<AutoGRImage> spare;
  const DisparityInput input = ApartFromResults(given, planes, spare);
  const Plane<float> xs = ResultLike(input.image, planes[0]),
                     ys = ResultLike(input.image, planes[1]),
                     zs = ResultLike(input.image, planes[2]);
  ForRows(input, [&](int y, std::span<const float> disparities, Calibration::Points& positions) {
    // Filled anew for every row, because ToRectified overwrites the positions.
    for (int x = 0; x < xs.width; ++x) positions[x] = PixelCentre({x, y});
    ToRectified(rig, positions);
    PlanesRow({rig, input.range}, disparities, positions.data(), xs.row(y), ys.row(y), zs.row(y));
  });
}

// Keeps the pointer to the image and copies no pixels, so the image must outlive the converter.
// The rotation is worked out once for all points.
PointConverter::PointConverter(const DisparityInput& input, StereoPoint translation,
                               StereoPoint angles)
    : input_(input),
      translation_{translation.x, translation.y, translation.z},
      rotation_(RotationOf(angles)) {
  CheckDisparityType(input.image);
}

// The bounds are inclusive: a width of 640 admits x up to 639 but not 639.5. Truncating an
// admitted position thus gives an existing pixel, which Convert relies on without checking.
bool PointConverter::IsInImage(PointFloat position) const {
  const PointDouble p = ToDouble(position);
  return p.x >= 0 && p.y >= 0 && p.x <= input_.image->width - 1 && p.y <= input_.image->height - 1;
}

bool PointConverter::Convert(const StereoCalibrationData& rig, PointFloat position,
                             StereoPoint& point) const {
  CheckFitsTable(rig, input_.image);
  std::optional<double> disparity;
  ForDisparityType(input_.image->type, [&]<class P>(P) {
    const auto pixel = PixelsOf<P>(input_.image)(int(position.x), int(position.y));
    if (!Holes<ValueOf<P>>(input_.invalid, FLT_EPSILON)(pixel))
      disparity = double(pixel) / kUnitsPerPixel;
  });
  point = {kNoValue, kNoValue, kNoValue};
  if (!disparity) return false;

  PointDouble at = ToDouble(position);
  ToRectified(rig, {&at, 1});
  const Reprojection q(rig, input_.range);
  Vector3 moved = translation_;
  // A point at infinity adds nothing, which leaves the translation alone as the result.
  if (!q.IsAtInfinity(at, *disparity)) AddScaled(moved, 1, rotation_ * q.Point(at, *disparity));
  // The range applies to the depth after rotation and translation, not to the camera's own depth
  // as in GetDepthPlanes. Out of range, the point stays NaN though the result is still true, since
  // the pixel has a disparity.
  if (!q.IsOutOfRange(moved[2])) point = {moved[0], moved[1], moved[2]};
  return true;
}

}  // namespace Stereo
