// Perspective transforms and their warp.
//
// Nine coefficients, row after row, carry (x, y) to
// ((c00 x + c01 y + c02) / w, (c10 x + c11 y + c12) / w), where w = c20 x + c21 y + c22.
#pragma once

#include <cstdint>

#include "frame/objects/typed_array.h"
#include "platform/services/images/images.h"

// The 3 x 3 transform that carries the corner pixels of a rectangle, clockwise from the top left,
// onto the corners of a polygon of four; each is the first contour of its region. w is 1 at the
// first corner. Other contours, and a rectangle that is turned, starts below 0 or is thinner than
// 2 pixels, are kBadRegion; a quadrangle that is not convex is kGeneralFailure.
Status GetPerspectiveTransformImpl(const ROI_struct* rectangle, const ROI_struct* quadrangle,
                                   TypedArray2D<double>& coefficients);

enum WarpInterpolation : int32_t {
  kWarpNearest = 1,
  kWarpLinear = 2,
  kWarpCubic = 4,  // the same as kWarpCatmullRom
  kWarpCatmullRom = 6,
  kWarpSmoothEdge = INT32_MIN,  // may be added; has no effect
};

// Carries the source onto a destination of its type and size, which may be the source and gets only
// the bit depth of its attributes. U8, U16 and float images. Pixels that come from beyond the
// centres of the source's edge pixels get `fill`, which in an integer image loses its fraction and
// wraps around. A transform with c22 = 0, or one that does not leave the source convex, is
// kNoSolution. That and a bad interpolation leave the destination all `fill`, unless it is the
// source.
Status PerspectiveWarpImpl(const GRImage_struct* source, GRImage_struct* destination,
                           const TypedArray2D<double>& coefficients, int32_t interpolation,
                           int32_t unused, float fill);
