// Scenes with edges in known places: a bright shape on a dark ground, blurred and noisy.
#pragma once

#include <cmath>
#include <memory>
#include <random>

#include "geometry/points.h"
#include "platform/services/regions/roi_shapes.h"
#include "testing/owned.h"
#include "testing/regions.h"

// depth(point) is the distance from the outline, positive inside. The contrast is 150 and the blur
// one pixel.
template <class P = PixelU8, class Depth>
TestImage EdgeScene(int width, int height, Depth depth, uint32_t seed = 1, double noise = 2) {
  std::mt19937 random(seed);
  std::normal_distribution<double> normal;
  return GeneratedImage<P>(width, height, [&](int x, int y) {
    const double clean = 125 + 75 * std::erf(depth(PixelCentre({x, y})) / std::sqrt(2.0));
    const auto level = [&] { return clean + noise * normal(random); };
    const auto byte = [&] { return Saturate<uint8_t>(level() + 0.5); };
    if constexpr (std::is_class_v<ValueOf<P>>) {
      return ValueOf<P>{byte(), byte(), byte(), 0};
    } else {
      return std::is_same_v<P, PixelFloat32> ? level() : byte();
    }
  });
}

// The side of a line through `point` that lies in the direction `degrees`, counter-clockwise.
inline auto HalfPlaneDepth(PointDouble point, double degrees) {
  return
      [point, normal = ScreenDirection(degrees)](PointDouble p) { return Dot(normal, p - point); };
}
inline auto DiscDepth(PointDouble centre, double radius) {
  return [=](PointDouble p) { return radius - PointLength(p - centre); };
}

// A plate of 240 x 220 pixels, turned about its top left corner, with a hole of which a fifth is
// notched.
struct NotchedPlate {
  static constexpr double kHoleRadius = 40;
  PointDouble corner;
  double degrees;

  PointDouble HoleCentre() const {
    return corner + 120 * ScreenDirection(degrees) + 110 * ScreenDirection(degrees - 90);
  }
  double operator()(PointDouble p) const {
    const PointDouble along = ScreenDirection(degrees), fromHole = p - HoleCentre();
    const double x = Dot(p - corner, along), y = Cross(along, p - corner);
    const double distance = PointLength(fromHole);
    const PointDouble folded{Dot(fromHole, along), std::abs(Cross(along, fromHole))};
    const double fromNotch =
        std::max(distance - kHoleRadius - 8, Cross(ScreenDirection(-36), folded));
    return std::min({x, 240 - x, y, 220 - y, distance - kHoleRadius, fromNotch});
  }
};
