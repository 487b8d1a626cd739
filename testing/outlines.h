// Bright parts of known outline, as a camera would see them.
#pragma once

#include <random>

#include "geometry/points.h"
#include "platform/services/regions/roi_shapes.h"
#include "testing/images.h"

// distance(point) is negative inside the part. Grey 200 on 50, blurred by a pixel, with noise.
TestImage PartImage(int width, int height, auto distance, double noise = 2, uint32_t seed = 1) {
  std::mt19937 random(seed);
  std::normal_distribution<double> normal;
  return GeneratedImage<PixelU8>(width, height, [&](int x, int y) {
    const double inside = std::erfc(distance(PixelCentre({x, y})) / std::sqrt(2.0)) / 2;
    return Saturate<uint8_t>(50.5 + 150 * inside + noise * normal(random));
  });
}

struct DiscOutline {
  PointDouble centre;
  double radius;

  double operator()(PointDouble p) const { return PointLength(p - centre) - radius; }
};

struct HexagonOutline {
  PointDouble centre;
  double radius;  // of the circle within; two sides stand upright

  double operator()(PointDouble pixel) const {
    const double x = std::abs(pixel.x - centre.x), y = std::abs(pixel.y - centre.y);
    return std::max(x, x / 2 + y * std::sqrt(0.75)) - radius;
  }
};

// 191 pixels long and tapering, with a hole in each of its round ends.
struct LeverOutline {
  PointDouble hub;  // the middle of the larger end
  double degrees;

  double operator()(PointDouble pixel) const {
    constexpr double kLength = 125, kHub = 42, kEnd = 24, kTaper = (kHub - kEnd) / kLength;
    const PointDouble along = ScreenDirection(degrees), end = hub + kLength * along;
    const double x = Dot(pixel - hub, along), y = std::abs(Cross(along, pixel - hub));
    const double slope = std::sqrt(1 - kTaper * kTaper), onSide = x * slope - y * kTaper;
    const double side =
        std::max({x * kTaper + y * slope - kHub, -onSide, onSide - kLength * slope});
    const double body =
        std::min({side, DiscOutline{hub, kHub}(pixel), DiscOutline{end, kEnd}(pixel)});
    return std::max({body, -DiscOutline{hub, 20}(pixel), -DiscOutline{end, 9}(pixel)});
  }
};

// One disc in each square cell of `pitch` pixels, of varying place and size.
struct DiscGrid {
  int pitch;

  DiscOutline At(PointDouble p) const {
    const int column = int(p.x) / pitch, row = int(p.y) / pitch;
    const auto vary = [&](double by) { return std::fmod((column + 17 * row + 1) * by, 1.0); };
    return {{(column + 0.5) * pitch + vary(0.618), (row + 0.5) * pitch + vary(0.414)},
            pitch * (0.2 + 0.2 * vary(0.732))};
  }
  double operator()(PointDouble p) const { return At(p)(p); }
};
