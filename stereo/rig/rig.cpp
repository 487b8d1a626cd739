/*
 * Holds the geometry that a stereo rig needs at run time. CameraMapping joins a camera's lens with
 * one perspective matrix made from its own matrix, rotation and projection, and maps points either
 * way. BuildTables stores such mappings once per pixel, for use instead of the model. The
 * remaining methods check a rig's numbers, compare it with an image and exchange it as a versioned
 * record.
 */
#include "stereo/rig/rig.h"

#include "calibration/data/map_points.h"
#include "frame/parallel.h"

namespace Stereo {
namespace {

// The version of records that also carry the two pixelUnits flags.
constexpr int32_t kPixelUnitsVersion = 0x110001;

// A coordinate above `last` is outside.
PositionTable BuildTable(const CameraMapping& mapping, ImageSize size, PointDouble last) {
  constexpr size_t kWork = 64;  // in bytes that take as long as an entry
  // Widened before multiplying, as the product may exceed 32 bits.
  PositionTable table(size_t(size.width) * size.height);
  // Each coordinate is judged alone, after narrowing to float, so an entry can have one valid half
  // and one of -1. NaN becomes -1.
  const auto entry = [](float value, double end) {
    return value >= 0 && value <= end ? value : -1;
  };
  ParallelRows(int(size.height), kWork * size.width, [&](int begin, int end) {
    Calibration::Points row(size.width);
    // Each band writes just its own rows of the table, so the threads need no lock.
    PointFloat* next = &table[size_t(begin) * size.width];
    for (int y = begin; y < end; ++y) {
      mapping.MapRow(y, row);
      for (const PointDouble& p : row)
        *next++ = {entry(float(p.x), last.x), entry(float(p.y), last.y)};
    }
  });
  return table;
}

bool AllFinite(const auto&... lists) {
  return (std::ranges::all_of(lists, [](double value) { return std::isfinite(value); }) && ...);
}

// Checks one direction, so callers that want both sides within a factor of 4 call it twice with
// the sizes swapped. Beside 640, a side of 2560 passes and 2561 does not. The product is taken in
// 64 bits, where it cannot overflow.
bool IsPlausibleSize(ImageSize size, ImageSize other) {
  constexpr uint64_t kLongestSide = 1 << 16, kMostPixels = 1 << 28, kMostGrowth = 4;
  const auto fits = [](uint64_t side, uint64_t otherSide) {
    return side > 0 && side <= kLongestSide && side <= kMostGrowth * otherSide;
  };
  return fits(size.width, other.width) && fits(size.height, other.height) &&
         uint64_t{size.width} * size.height <= kMostPixels;
}

}  // namespace

Calibration::Lens StereoCamera::Lens() const {
  using enum Calibration::LensForm;
  const PointDouble centre = {matrix[2], matrix[5]}, focalLength = {matrix[0], matrix[4]};
  if (lens.kind != 0) return {.form = kRational, .centre = centre, .k = lens.quotient};
  const auto& c = lens.polynomial;
  // A focal length of 1 leaves distances from the centre in pixels, which is what coefficients in
  // pixel units expect; otherwise they are divided by the focal length.
  return {kPolynomial,
          centre,
          lens.pixelUnits ? PointDouble{1, 1} : focalLength,
          {c[lens.kK1], c[lens.kK2], c[lens.kK3], c[lens.kP1], c[lens.kP2]}};
}

// Takes an undistorted pixel to a ray, turns the ray and projects it. The inverse camera matrix is
// written out: with focal length 1000 and centre 320, pixel 420 gives 0.42 - 0.32 = 0.1. The
// projection's fourth column plays no part, so the baseline term does not shift the mapping.
Matrix3 StereoCamera::Rectification() const {
  const auto& p = projection;
  const Matrix3 fromPixels = CameraMatrix({1 / matrix[0], 1 / matrix[4]},
                                          {-matrix[2] / matrix[0], -matrix[5] / matrix[4]});
  return CameraMatrix({p[0], p[5]}, {p[2], p[6]}) * rotation * fromPixels;
}

CameraMapping::CameraMapping(const StereoCamera& camera, Direction direction)
    : direction_(direction), lens_(camera.Lens()), perspective_(camera.Rectification()) {
  // Inverted once here, since Map runs for every row.
  if (direction == kToPicture) perspective_ = perspective_.Inverted();
}

// Works in place. The perspective holds for undistorted pixels alone, so the lens is removed
// before it on the way to the rectified picture and applied after it on the way back.
void CameraMapping::Map(std::span<PointDouble> points) const {
  if (direction_ == kToRectified) lens_.Undistort(points);
  Calibration::MapPoints(points, [matrix = perspective_](PointDouble p) { return matrix.Map(p); });
  if (direction_ == kToPicture) lens_.Distort(points);
}

void CameraMapping::MapRow(int y, std::span<PointDouble> row) const {
  Calibration::MakePoints(row, [y](int x) { return PointDouble{double(x), double(y)}; });
  Map(row);
}

void StereoCalibrationData::BuildTables() {
  if (!usesTables) return;
  // Just short of the last pixel: for a width of 640 a float of 639 is already outside, so an
  // inside position has a right neighbour. The inverse table admits the last pixel, as
  // BilinearDisparity limits its neighbours itself.
  const PointDouble beforeLast = {size.width - 1.0 - FLT_EPSILON, size.height - 1.0 - FLT_EPSILON};
  for (StereoCamera& camera : cameras)
    camera.table = BuildTable({camera, CameraMapping::kToPicture}, rectifiedSize, beforeLast);
  if (!unrectifiedGeometry) return;
  inverseTable = BuildTable({left(), CameraMapping::kToRectified}, size,
                            {rectifiedSize.width - 1.0, rectifiedSize.height - 1.0});
}

bool StereoCalibrationData::IsPlausible() const {
  const auto isCamera = [](const StereoCamera& camera) {
    // Including the combined matrix catches finite values whose quotients or products are not
    // finite.
    return AllFinite(camera.matrix, camera.lens.polynomial, std::array{camera.lens.quotient},
                     camera.Rectification()) &&
           camera.matrix[0] > 0 && camera.matrix[4] > 0;
  };
  return IsPlausibleSize(size, rectifiedSize) && IsPlausibleSize(rectifiedSize, size) &&
         AllFinite(R, T, E, F, Q) && std::ranges::all_of(cameras, isCamera);
}

// Bounds the rig's pixel count by the image's instead of asking for equal sizes. A 100 x 100 image
// allows 524288 + 640000 pixels, so 1280 x 720 passes and 1920 x 1080 does not.
bool StereoCalibrationData::Suits(const GRImage_struct* image) const {
  constexpr double kFewPixels = 1 << 19, kMostRatio = 64;
  const auto pixels = [](const auto& of) { return double(of.width) * of.height; };
  return std::max(pixels(size), pixels(rectifiedSize)) <= kFewPixels + kMostRatio * pixels(*image);
}

void StereoCalibrationData::Exchange(PropertyExchange& exchange) {
  auto& [first, second] = cameras;
  // Older readers take every record that has no need of the newer form.
  const bool newer = exchange.IsLoading() || first.lens.pixelUnits || second.lens.pixelUnits;
  const PropertyExchangeVersionScope scope(exchange, newer ? kPixelUnitsVersion : kStereoVersion,
                                           kStereoDataTooNew);
  // The order of these calls is the layout of the record, so a new field belongs at the end,
  // behind a version check like the one below. The position tables are not exchanged and have to
  // be built anew.
  exchange(first.matrix, second.matrix, R, T, E, F, first.rotation, second.rotation);
  for (StereoCamera& camera : cameras)
    exchange(camera.lens.kind, camera.lens.polynomial, camera.lens.quotient);
  exchange(first.projection, second.projection, Q, alpha);
  exchange(size.width, size.height, rectifiedSize.width, rectifiedSize.height);
  for (Rect_struct* region : {&first.validRegion, &second.validRegion})
    exchange(region->top, region->left, region->width, region->height);
  exchange(reserved, calibrated, usesTables, unrectifiedGeometry);
  // An older record ends before this, and the flags then keep the values they had.
  if (exchange.IsVersionAtLeast(kPixelUnitsVersion))
    exchange(first.lens.pixelUnits, second.lens.pixelUnits);
}

}  // namespace Stereo
