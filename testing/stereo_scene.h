// Two cameras with known truth, for what learns or uses a stereo rig.
#pragma once

#include <random>

#include "frame/calls/results.h"
#include "geometry/points.h"
#include "ovra/stereo.h"
#include "stereo/rig/matrix3.h"
#include "testing/images.h"

// Lengths are in millimetres, and the world is the frame of the left camera.
struct StereoScene {
  using Vector3 = Stereo::Vector3;
  using LearnLens = decltype(&ovraLearnCameraModel2);

  // A turn followed by a shift. GridPose takes points of the grid into the left camera's frame,
  // and `right` takes points from the left camera's frame into the right one's.
  struct Pose {
    Pose(Vector3 turn, Vector3 shift)
        : rotation{Calibration::RotationVectorToMatrix(turn)}, translation(shift) {}
    Vector3 operator()(Vector3 p) const {
      p = rotation * p;
      AddScaled(p, 1, translation);
      return p;
    }
    Vector3 Undo(Vector3 p) const {
      AddScaled(p, -1, translation);
      // The shift came last, so it is taken off first. The transpose is the inverse only because
      // the matrix is a pure rotation.
      return rotation.Transposed() * p;
    }
    Stereo::Matrix3 rotation;
    Vector3 translation;
  };

  static constexpr int kViews = 7, kColumns = 11, kRows = 9;
  static constexpr double kStep = 25;

  int width = 320, height = 240;
  Calibration::LensPolynomial lens = {.k1 = -0.2, .p1 = 0.001, .p2 = -0.002};
  // The left camera's origin lies at x = -80 for the right camera, which therefore stands about 80
  // mm to the right.
  Pose right = {{0.01, 0.02, -0.008}, {-80, 1, 2}};
  PointDouble offCentre = {0, 0};  // moves both optical centres, in pixels

  // In pixels, and in proportion to the width so that the field of view stays the same: 300 for a
  // width of 320.
  double focalLength() const { return width * 600.0 / 640; }
  // Camera 0 is the left and 1 the right. Their centres differ, (160, 120) and (163, 118) at the
  // default size, so code that mixes up the two models shows an error.
  PointDouble centre(int camera) const {
    return offCentre + PointDouble{width / 2.0 + 3 * camera, height / 2.0 - 2 * camera};
  }

  // `point` is in the left camera's frame and must not have depth 0 in the camera that sees it.
  // Without the lens, (40, 0, 450) would fall 300 * 40 / 450 = 26.7 pixels right of the left
  // camera's centre.
  PointDouble See(int camera, Vector3 point) const {
    if (camera == 1) point = right(point);
    const PointDouble ideal = PointDouble{point[0], point[1]} / point[2];
    return focalLength() * (ideal + lens.Displacement(ideal)) + centre(camera);
  }

  // From the middle of the grid.
  static Pose GridPose(int view) {
    // The tilt differs from view to view, because parallel views of a flat grid add nothing about
    // the focal length. `view` must lie in 0 to kViews - 1.
    const Pose poses[kViews] = {
        {{0.1, -0.15, 0.03}, {40, 0, 450}},    {{0.5, 0.1, -0.05}, {10, -30, 480}},
        {{-0.45, 0.2, 0.1}, {80, 25, 500}},    {{0.1, 0.5, 0}, {-20, 35, 520}},
        {{-0.1, -0.5, -0.1}, {100, -30, 510}}, {{0.35, -0.35, 0.1}, {60, 40, 500}},
        {{-0.3, 0.35, -0.1}, {-10, -45, 530}}};
    return poses[view];
  }

  // The plane z = 0 of `pose`, whose brightness is grey(point).
  TestImage Picture(int camera, const Pose& pose, auto grey) const {
    // Works backwards from each pixel to the plane, so the picture has no holes. A point in the
    // camera's frame first goes back to the left camera's frame, if needed, and then to the
    // plane's own.
    const auto onPlane = [&](Vector3 p) { return pose.Undo(camera == 1 ? right.Undo(p) : p); };
    const Vector3 eye = onPlane({0, 0, 0});
    return GeneratedImage<PixelU8>(width, height, [&](int x, int y) {
      const PointDouble seen = (PixelCentre({x, y}) - centre(camera)) / focalLength();
      PointDouble ideal = seen;
      // Inverts the lens of See, where seen = ideal + Displacement(ideal), by repeated
      // substitution. This settles only while the displacement changes slowly with its argument,
      // as it does for a weak lens.
      for (int round = 0; round < 10; ++round) ideal = seen - lens.Displacement(ideal);
      const Vector3 ahead = onPlane({ideal.x, ideal.y, 1});
      const PointDouble from = {eye[0], eye[1]}, to = {ahead[0], ahead[1]};
      // Follows the ray from the eye to where z is 0. With the eye at z = -450 and `ahead` at -449
      // the factor is 450. A ray parallel to the plane would divide by 0.
      return grey(from + eye[2] / (eye[2] - ahead[2]) * (to - from)) + 0.5;
    });
  }

  // A blotchy wall that faces the left camera.
  TestImage Wall(int camera, double distance) const {
    // The two cameras' pictures come from separate calls, so they show the same wall only if this
    // noise is the same each time.
    const TestImage noise = RandomImage<PixelU8>(512, 512);
    const auto knots = PixelsOf<PixelU8>(noise);
    return Picture(camera, {{0, 0, 0}, {0, 0, distance}}, [&](PointDouble p) {
      // Knots are 3 pixels apart in the picture at any distance. At 500 mm and focal length 300,
      // 150 mm is 30 knots, and it is seen 90 pixels from the centre. The offset of 256 puts the
      // middle of the noise ahead; nothing here checks that a knot lies within the 512.
      p = focalLength() / (3 * distance) * p + PointDouble{256, 256};
      const int x = int(p.x), y = int(p.y);
      const auto along = [&](int row) {
        return std::lerp(knots(x, row), knots(x + 1, row), p.x - x);
      };
      return std::lerp(along(y), along(y + 1), p.y - y);
    });
  }

  // An image with a camera model, from where the camera sees the grid's points.
  TestImage Learnt(int camera, LearnLens learn = ovraLearnCameraModel2, int form = 0) const {
    TestImage image(OVRA_IMAGE_U8, width, height);
    // Seeded by the camera, so each has its own noise, the same on every run. The generator runs
    // on through all views.
    std::mt19937 random(camera);
    std::normal_distribution<double> noise(0, 0.01);
    for (int view = 0; view < kViews; ++view) {
      Calibration::PointPairList pairs;
      for (int i = 0; i < kColumns * kRows; ++i) {
        const PointDouble real = kStep * PixelCentre({i % kColumns, i / kColumns});
        // Counted from the middle point, as GridPose expects: i = 0 gives (-125, -100), and i =
        // 49, in column 5 of row 4, gives (0, 0). The learner gets `real`, which differs by a
        // constant shift; that alters the pose found, not the camera.
        const PointDouble p = real - kStep * PixelCentre({kColumns / 2, kRows / 2});
        pairs.Add(
            See(camera, GridPose(view)({p.x, p.y, 0})) + PointDouble{noise(random), noise(random)},
            real);
      }
      // Points into `pairs`, which must live until the call of `learn` is done.
      const CalibrationPoints_struct points = {.pixels = pairs.pixels.data(),
                                               .pixelCount = kColumns * kRows,
                                               .realWorld = pairs.real.data(),
                                               .realWorldCount = kColumns * kRows,
                                               .unit = 3,
                                               .width = uint32_t(width),
                                               .height = uint32_t(height)};
      // Every call below has the same image as its first two arguments, and only the one for the
      // last view passes true at the end.
      const DistortionOptions options = {form, /*radial=*/1, /*tangential=*/1};
      (void)DisposeObject(learn(image, image, &points, &options, view + 1 == kViews));
    }
    return image;
  }
};

using StereoSession = CallerResult<Lumeno3DSessionHandle>;

inline StereoSession LearntSession(const GRImage_struct* left, const GRImage_struct* right,
                                   StereoLearnOptions_struct options,
                                   StereoCalibrationQuality* quality = nullptr) {
  StereoSession session(ovra3DLumenoCreateBinocularStereoSession());
  // Takes the figures when the caller wants none, so the library always gets a valid pointer.
  StereoCalibrationQuality ignored;
  ThrowUnless(ovraLumeno3DLearnBincocularStereoCalibration(left, right, session.get(),
                                                           quality ? quality : &ignored, &options),
              kStereoNotCalibrated);
  return session;
}

// The options of both matchers, as they suit most scenes.
struct StereoOptions {
  // Both matchers share the count and the invalid value, so their results can be judged alike. The
  // default of -16 lies below minDisparity and cannot be taken for a match. P2 has to stay above
  // P1, as a large jump in disparity must cost more than a small one.
  explicit StereoOptions(int count, float invalid = -16)
      : blocks{.unused = 0,
               .windowSize = 9,
               .minDisparity = 0,
               .numberOfDisparities = count,
               .leftRightMaxDifference = 1,
               .interpolateRectification = 1,
               .invalidDisparity = invalid},
        semiGlobal{.unused = 0,
                   .windowSize = 5,
                   .minDisparity = 0,
                   .numberOfDisparities = count,
                   .P1 = 200,
                   .P2 = 800,
                   .eightPaths = 0,
                   .leftRightMaxDifference = 1,
                   .interpolateRectification = 1,
                   .invalidDisparity = invalid} {}

  PrefilterOptions_struct prefilter = {
      .prefilterType = OVRA_PREFILTER_X_SOBEL, .prefilterSize = 9, .prefilterCap = 31};
  BlockMatchingOptions_struct blocks;
  SGBMOptions_struct semiGlobal;
  CorrespondenceFilterOptions_struct filter = {
      .textureThreshold = 10, .uniquenessRatio = 10, .speckleRange = 2, .speckleWindowSize = 100};
};

// How a session sees the wall: the share of pixels with a point, and the median of how far these
// points are too near or too far, as a share of their true distance.
struct WallFigures {
  WallFigures(Lumeno3DSessionHandle* session, const StereoScene& scene,
              const GRImage_struct* disparity, float invalid, double distance) {
    const TestImage x(OVRA_IMAGE_FLOAT), y(OVRA_IMAGE_FLOAT), z(OVRA_IMAGE_FLOAT);
    const StereoDepthRange all = {-1, -1};
    ovraLumeno3DBincocularStereoGetDepthPlanes(disparity, x, y, z, session, 0, invalid, &all);
    // The rectified camera has its x axis along the baseline, and looks half way between the two.
    const Stereo::Vector3 across = scene.right.Undo({0, 0, 0});
    // The right camera's viewing direction in the left camera's frame. Half its y part is the tilt
    // of a camera that looks midway between the two.
    const Stereo::Vector3 ahead = scene.right.rotation.Transposed() * Stereo::Vector3{0, 0, 1};
    const PointDouble slope = {across[2] / across[0], ahead[1] / 2};
    const auto xs = AllPixels<PixelFloat32>(x), ys = AllPixels<PixelFloat32>(y),
               zs = AllPixels<PixelFloat32>(z);
    std::vector<double> errors;
    for (size_t i = 0; i < zs.size(); ++i) {
      // The wall has a constant depth for the left camera, not for the rectified one, so each
      // point is turned back and only its z part kept. With no slope this is just zs[i].
      const double depth =
          zs[i] * std::sqrt(1 - SquaredLength(slope)) + slope.x * xs[i] - slope.y * ys[i];
      // NaN means no point. Leaving these out lowers `covered`, and keeps the sort valid, since
      // NaN has no order. A depth of 480 for a wall at 500 counts as 0.04.
      if (!std::isnan(depth)) errors.push_back(std::abs(depth / distance - 1));
    }
    std::ranges::sort(errors);
    covered = double(errors.size()) / double(zs.size());
    // An even count takes the upper of the two middle values. With no points the error is 1, that
    // is 100 percent, so an empty result cannot pass for an exact one.
    medianError = errors.empty() ? 1 : errors[errors.size() / 2];
  }

  double covered, medianError;
};
