// Follows points from one frame into the next by Lucas and Kanade's method, coarse to fine.
#pragma once

#include <cstdint>
#include <span>

#include "ovra/types.h"
#include "platform/kernels/kernel.h"

// A frame, then its halvings. Pixel (x, y) of a level lies on (2x, 2y) of the one before.
using FrameLevels = std::span<const Plane<const uint8_t>>;

struct PointTrackingOptions {
  int window;       // side of the patch that is compared, at least 1
  int iterations;   // the most steps on one level
  float threshold;  // a shorter step, in pixels of its level, is the last there
};

// The far edges count as inside.
inline bool IsOnFrame(PointDouble p, int width, int height) {
  return p.x >= 0 && p.x <= width && p.y >= 0 && p.y <= height;
}

// Moves `points` from their places in `previous` to those in `current`, which has the same sizes
// and at least one pixel. A point outside the frame stays, and so does one without texture around
// it on any level. It allocates.
void TrackPoints(FrameLevels previous, FrameLevels current, const PointTrackingOptions& options,
                 std::span<PointFloat> points);
