/*
 * Finds each point again by sliding a square patch of the previous frame over the current one
 * until the two agree. TrackPoints goes from the smallest level to the full frame and hands each
 * level's doubled result to the next as its first guess. On a level, Refine learns the patch and
 * its slopes once, then repeatedly compares it with the current frame and solves for a step. One
 * Patches serves all points: its block holds first the previous frame's pixels, then the current
 * one's, so LearnPatch must come before Mismatch.
 */
#include "platform/kernels/track_points.h"

#include <array>
#include <cstring>
#include <vector>

#include "platform/kernels/numbers.h"

namespace {

constexpr int kLanes = 16;  // sums are kept apart in this many lanes on every processor level
constexpr double kSingular = 1e-6;  // the determinant, of the squared trace

// Square blocks of pixels are laid out without gaps, so that each pass is one long loop. A block
// has a pixel more than the patch on each side for the slopes, and another for the interpolation.
struct Patches {
  // For a window of 21, side is 24, length 504 rounded up to 512, framedLength 576 and bytes 632.
  // The surplus keeps whole groups of lanes, and the rows read below them, within the buffers.
  explicit Patches(int window)
      : side(window + 3),
        length(DivideRoundingUp(window * side, kLanes) * kLanes),
        framedLength(length + DivideRoundingUp(2 * side + 2, kLanes) * kLanes),
        bytes(framedLength + side + 2 * kLanes),
        block(bytes.size()),
        patch(framedLength),
        halfInside(length),
        slopeX(length),
        slopeY(length) {
    // The half turns the difference of two neighbours into a slope. The zeros elsewhere cancel
    // whatever the gapless layout reads across the end of a row.
    for (int y = 0; y < window; ++y) std::fill_n(&halfInside[y * side], window, 0.5f);
  }

  int side, length, framedLength;
  std::vector<uint8_t> bytes;
  std::vector<float> block, patch, halfInside, slopeX, slopeY;
};

// A position as the pixel before it and the weights of that one and its three neighbours.
struct Place {
  KERNEL_INLINE Place(double x, double y) {
    // Within this limit the floor fits an int, with room to add offsets in a block.
    constexpr double kFar = 1 << 30;
    x = Limited(x, -kFar, kFar);
    y = Limited(y, -kFar, kFar);
    pixel = {int(std::floor(x)), int(std::floor(y))};
    const float right = float(x - pixel.x), down = float(y - pixel.y);
    weights = {(1 - right) * (1 - down), right * (1 - down), (1 - right) * down, right * down};
  }
  KERNEL_INLINE float Blend(const float* at, int side) const {
    return (weights[0] * at[0] + weights[1] * at[1]) +
           (weights[2] * at[side] + weights[3] * at[side + 1]);
  }

  Point_struct pixel;
  std::array<float, 4> weights;
};

KERNEL_INLINE double Total(const float (&lanes)[kLanes]) {
  double quarters[4];
  for (int i = 0; i < 4; ++i)
    quarters[i] = double(lanes[i] + lanes[i + 8]) + double(lanes[i + 4] + lanes[i + 12]);
  return (quarters[0] + quarters[2]) + (quarters[1] + quarters[3]);
}

// Beyond the frame its edge is repeated.
KERNEL_INLINE void LoadBlock(Plane<const uint8_t> frame, Point_struct corner, Patches& patches) {
  const int side = patches.side;
  // Rows are copied in groups of 16 bytes, which can reach up to 15 past the block, so those must
  // lie in the frame too.
  const bool inside = corner.x >= 0 && corner.x + side + kLanes <= frame.width;
  uint8_t* const bytes = patches.bytes.data();
  for (int y = 0; y < side; ++y) {
    const uint8_t* const row = frame.row(Limited(corner.y + y, 0, frame.height - 1));
    uint8_t* const out = bytes + y * side;
    if (inside) {
      // The surplus bytes land on the start of the next row, which is written afterwards, so the
      // rows must go downward.
      for (int x = 0; x < side; x += kLanes) std::memcpy(out + x, row + corner.x + x, kLanes);
    } else {
      for (int x = 0; x < side; ++x) out[x] = row[Limited(corner.x + x, 0, frame.width - 1)];
    }
  }
  float* const block = patches.block.data();
  for (int i = 0; i < side * side; i += kLanes) {
    LANES_ROLLED for (int k = 0; k < kLanes; ++k) block[i + k] = bytes[i + k];
  }
}

struct SlopeSums {
  double xx, xy, yy;
};

// Starts a pixel further up and left than the patch, so that its outermost pixels have neighbours
// for their slopes. The sums returned are the matrix of the equations in Refine.
KERNEL_INLINE SlopeSums LearnPatch(Plane<const uint8_t> frame, Place place, Patches& patches) {
  LoadBlock(frame, {place.pixel.x - 1, place.pixel.y - 1}, patches);
  const int side = patches.side;
  const float *const block = patches.block.data(), *const halfInside = patches.halfInside.data();
  float* const framed = patches.patch.data();
  for (int i = 0; i < patches.framedLength; i += kLanes) {
    LANES_ROLLED for (int k = 0; k < kLanes; ++k) framed[i + k] = place.Blend(block + i + k, side);
  }
  float *const slopeX = patches.slopeX.data(), *const slopeY = patches.slopeY.data();
  float xx[kLanes] = {}, xy[kLanes] = {}, yy[kLanes] = {};
  for (std::ptrdiff_t i = 0; i < patches.length; i += kLanes) {
    LANES_ROLLED for (int k = 0; k < kLanes; ++k) {
      const float* const at = framed + side + 1 + i + k;
      const float x = slopeX[i + k] = (at[1] - at[-1]) * halfInside[i + k];
      const float y = slopeY[i + k] = (at[side] - at[-side]) * halfInside[i + k];
      xx[k] += x * x;
      xy[k] += x * y;
      yy[k] += y * y;
    }
  }
  return {Total(xx), Total(xy), Total(yy)};
}

// The slopes, weighted by how the patch differs from the loaded block.
KERNEL_INLINE PointDouble Mismatch(Place place, const Patches& patches) {
  const int side = patches.side;
  // Skipping a row and a column passes over the frame of the patch, since the current block is
  // loaded without one.
  const float *const block = patches.block.data(), *const patch = &patches.patch[side + 1];
  const float *const slopeX = patches.slopeX.data(), *const slopeY = patches.slopeY.data();
  float x[kLanes] = {}, y[kLanes] = {};
  for (std::ptrdiff_t i = 0; i < patches.length; i += kLanes) {
    LANES_ROLLED for (int k = 0; k < kLanes; ++k) {
      const float difference = patch[i + k] - place.Blend(block + i + k, side);
      x[k] += difference * slopeX[i + k];
      y[k] += difference * slopeY[i + k];
    }
  }
  return {Total(x), Total(y)};
}

// Improves the guess `to` of where `from` went, on one level.
KERNEL PointDouble Refine(Plane<const uint8_t> previous, Plane<const uint8_t> current,
                          PointDouble from, PointDouble to, const PointTrackingOptions& options,
                          Patches& patches) {
  const double half = (options.window - 1) / 2.0;
  const auto [xx, xy, yy] = LearnPatch(previous, {from.x - half, from.y - half}, patches);
  const double determinant = xx * yy - xy * xy;
  // Equality counts, so that a flat patch, whose sums are all 0, never reaches the division. A
  // straight edge leaves here as well: xx = 100 with xy = yy = 0 gives 0 <= 0.01.
  if (determinant <= kSingular * (xx + yy) * (xx + yy)) return to;

  Point_struct loaded{};
  for (int i = 0; i < options.iterations; ++i) {
    const Place place(to.x - half, to.y - half);
    // At first the block still holds the previous frame; later it is reloaded only if the step led
    // to another whole pixel.
    if (i == 0 || place.pixel.x != loaded.x || place.pixel.y != loaded.y)
      LoadBlock(current, loaded = place.pixel, patches);
    const auto [x, y] = Mismatch(place, patches);
    // Solves xx * dx + xy * dy = x and xy * dx + yy * dy = y. With xx = 4, xy = 1, yy = 2, x = 5
    // and y = 3, the determinant is 7 and the step (1, 1).
    const double dx = (yy * x - xy * y) / determinant, dy = (xx * y - xy * x) / determinant;
    to = {to.x + dx, to.y + dy};
    if (std::sqrt(dx * dx + dy * dy) < options.threshold) break;
    if (!IsOnFrame(to, current.width, current.height)) break;
  }
  return to;
}

}  // namespace

void TrackPoints(FrameLevels previous, FrameLevels current, const PointTrackingOptions& options,
                 std::span<PointFloat> points) {
  Patches patches(options.window);
  const int top = int(previous.size()) - 1;
  for (PointFloat& point : points) {
    // A NaN coordinate fails this test too, and the point stays.
    if (!IsOnFrame({point.x, point.y}, previous[0].width, previous[0].height)) continue;
    // With four levels, x = 100 starts as 12.5 and is doubled three times on the way down.
    PointDouble from{std::ldexp(double(point.x), -top), std::ldexp(double(point.y), -top)};
    PointDouble to = from;
    for (int level = top; level >= 0; --level) {
      to = Refine(previous[level], current[level], from, to, options, patches);
      if (level == 0) break;
      from = {2 * from.x, 2 * from.y};
      to = {2 * to.x, 2 * to.y};
    }
    point = {float(to.x), float(to.y)};
  }
}
