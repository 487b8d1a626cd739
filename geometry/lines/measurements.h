// Angles, distances and areas of lists of points.
#pragma once

#include <span>

#include "frame/objects/typed_array.h"
#include "ovra/types.h"

inline constexpr uint32_t kAnglesBetweenLines = 0, kAnglesAboutVertex = 1;

// Angles from one direction to the next, clockwise on the screen, in [0, one turn).
// - kAnglesAboutVertex: from each point to the next as seen from `vertex`, whose absence is
//   kOutsideImage.
// - Any other mode: of three points, the angle at the middle one; of more, one for each full group
//   of four, from the first pair's direction to the second's.
// Either result may be null.
Status GetAnglesImpl(std::span<const PointFloat> points, const PointFloat* vertex, uint32_t mode,
                     TypedArray1D<float>* degrees, TypedArray1D<float>* radians);

// From each of 2 or more points to the next.
Status GetDistancesImpl(std::span<const PointFloat> points, TypedArray1D<float>& distances);

// In either winding order; 0 below 3 points.
float GetPolygonAreaImpl(std::span<const PointFloat> points);
