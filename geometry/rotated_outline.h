// The outline of a template at a match.
#pragma once

#include <array>
#include <cmath>

#include "ovra/types.h"

// The template's corners: top left, top right, bottom right, bottom left, and the first one again.
using RotatedOutline = std::array<PointFloat, 5>;

// The sides run from pixel centre to pixel centre, and so are a pixel shorter than the template. A
// positive angle turns counter-clockwise on the screen. All of it is in single precision.
inline RotatedOutline ComputeRotatedRectCorners(PointFloat centre, int width, int height,
                                                float radians, float scale = 1) {
  const float sine = std::sin(radians), cosine = std::cos(radians);
  const auto at = [&](float dx, float dy) {
    return PointFloat{(cosine * dx + sine * dy) * scale + centre.x,
                      (cosine * dy - sine * dx) * scale + centre.y};
  };
  const float a = (float(width) - 1) / 2, b = (float(height) - 1) / 2;
  return {at(-a, -b), at(a, -b), at(a, b), at(-a, b), at(-a, -b)};
}
