// A flat target before a camera, with known truth, for what learns or uses real calibrations.
#pragma once

#include <random>
#include <vector>

#include "calibration/view/view.h"
#include "frame/calls/results.h"
#include "geometry/turns.h"
#include "ovra/calibration_learning.h"
#include "testing/images.h"

// The target has `columns` x `rows` dots, one step apart from (0, 0) on.
struct TargetScene {
  int columns = 9, rows = 7;
  double step = 10;   // in real-world units
  double pitch = 30;  // the same in pixels, in the middle
  int width = 320, height = 240;
  double tiltX = 0.25, tiltY = -0.15, turn = 0.05;  // radians
  double barrel = 0;  // the share by which the lens pulls the image's corners in
  bool rational = false;
  PointDouble offCentre = {0, 0};  // of the optical centre, in pixels from the image's

  double focalLength() const { return 1.2 * width; }
  PointDouble centre() const { return PointDouble{width / 2.0, height / 2.0} + offCentre; }
  PointDouble middle() const { return step / 2 * PointDouble{columns - 1.0, rows - 1.0}; }

  PointDouble ToPixel(PointDouble real) const {
    const PointDouble p = TurnedClockwise(real - middle(), turn);
    const double lift = p.y * std::sin(tiltX);
    const double x = p.x * std::cos(tiltY) + lift * std::sin(tiltY);
    const double z = lift * std::cos(tiltY) - p.x * std::sin(tiltY) + focalLength() * step / pitch;
    const PointDouble ideal = focalLength() / z * PointDouble{x, p.y * std::cos(tiltX)};
    const double pull = barrel * SquaredLength(ideal) / SquaredLength(centre() - offCentre);
    return centre() + (rational ? 2 / (1 + std::sqrt(1 + 4 * pull)) : 1 - pull) * ideal;
  }

  std::vector<PointDouble> RealDots() const {
    std::vector<PointDouble> dots;
    for (int i = 0; i < columns * rows; ++i)
      dots.push_back(step * PixelCentre({i % columns, i / columns}));
    return dots;
  }

  // Dark discs on a bright ground, with soft edges a pixel and a half wide.
  TestImage Picture(std::span<const PointDouble> centres, double radius, double noise = 0) const {
    std::vector<double> ink(size_t(width) * height);
    for (const PointDouble& at : centres) AddDisc(ink, at, radius);
    std::mt19937 random(1);
    std::normal_distribution<double> normal;
    return GeneratedImage<PixelU8>(width, height, [&](int x, int y) {
      return Saturate<uint8_t>(220.5 - 180 * ink[y * width + x] +
                               (noise ? noise * normal(random) : 0));
    });
  }
  TestImage Picture(double noise = 0) const { return Picture(RealDots(), step / 4, noise); }

  // The root of the mean squared miss, in pixels, over places among the dots. `origin` is where
  // the image's real-world origin lies on the target.
  double Miss(const GRImage_struct* image, PointDouble origin = {0, 0}) const {
    const ImageCalibrationView view(image);
    double sum = 0, count = 0;
    for (double y = 0; y <= rows - 1; y += 0.37) {
      for (double x = 0; x <= columns - 1; x += 0.37, ++count) {
        const PointDouble pixel = ToPixel({x * step, y * step});
        PointDouble real = pixel;
        view.PixelToRealWorld({&real, 1});
        sum += SquaredLength(ToPixel(real + origin) - pixel);
      }
    }
    return std::sqrt(sum / count);
  }

 private:
  // Follows each pixel back to the target by Newton's method.
  void AddDisc(std::vector<double>& ink, PointDouble at, double radius) const {
    const PointDouble seen = ToPixel(at);
    const int reach = int(1.6 * radius * pitch / step) + 3;
    const double h = step * 1e-4;
    for (int y = std::max(0, int(seen.y) - reach); y < std::min(height, int(seen.y) + reach); ++y) {
      for (int x = std::max(0, int(seen.x) - reach); x < std::min(width, int(seen.x) + reach);
           ++x) {
        PointDouble real = at, u, v;
        for (int round = 0; round < 3; ++round) {
          const PointDouble here = ToPixel(real), miss = PixelCentre({x, y}) - here;
          u = (ToPixel({real.x + h, real.y}) - here) / h;
          v = (ToPixel({real.x, real.y + h}) - here) / h;
          real = real + PointDouble{Cross(miss, v), Cross(u, miss)} / Cross(u, v);
        }
        const double distance = std::max(PointLength(real - at), h);
        const PointDouble along = QuarterTurnClockwise(real - at) / distance;
        const double pixelsPerUnit = std::abs(Cross(u, v)) / PointLength(along.x * u + along.y * v);
        const double inside = distance < radius / 2 ? 1 : (radius - distance) * pixelsPerUnit;
        ink[y * width + x] += Limited(0.5 + inside / 1.5, 0.0, 1.0);
      }
    }
  }
};

// The dots of a scene as the learners of models take them.
struct SceneView {
  explicit SceneView(const TargetScene& scene, double noise = 0, uint32_t seed = 1)
      : real(scene.RealDots()), width(scene.width), height(scene.height) {
    std::mt19937 random(seed);
    std::normal_distribution<double> normal;
    for (const PointDouble& p : real)
      pixels.push_back(scene.ToPixel(p) + noise * PointDouble{normal(random), normal(random)});
  }

  const CalibrationPoints_struct* points() {
    record = {.pixels = pixels.data(),
              .pixelCount = int32_t(pixels.size()),
              .realWorld = real.data(),
              .realWorldCount = int32_t(real.size()),
              .unit = 3,
              .width = width,
              .height = height};
    return &record;
  }

  std::vector<PointDouble> pixels, real;
  uint32_t width, height;
  CalibrationPoints_struct record = {};
};

// With the origin at the first dot.
inline constexpr CoordinateSystem kAtFirstDot = {{-1, -1}, 0, 1};

inline PointDouble RealWorldOf(const GRImage_struct* image, PointDouble pixel) {
  ImageCalibrationView(image).PixelToRealWorld({&pixel, 1});
  return pixel;
}
inline PointDouble PixelOf(const GRImage_struct* image, PointDouble real) {
  ImageCalibrationView(image).RealWorldToPixel({&real, 1});
  return real;
}
