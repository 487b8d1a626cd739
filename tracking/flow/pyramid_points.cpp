/*
 * Follows single points from one 8-bit frame to another through pyramids of halved images. The
 * smoothing kernel is first turned into integer taps, which serve to build one pyramid for each
 * frame; the points are then tracked in parallel, in a copy of the caller's list. Results that
 * leave the frame become NaN. The lowest level of a pyramid is the frame's own pixels, so both
 * frames must stay alive and unchanged during the call.
 */
#include <cfloat>
#include <memory>

#include "frame/iterations.h"
#include "frame/parallel.h"
#include "geometry/points.h"
#include "platform/kernels/halve.h"
#include "platform/kernels/track_points.h"
#include "platform/services/images/pixel_types.h"
#include "tracking/flow/flow.h"

namespace Tracking {
namespace {

constexpr int kSmallestWindow = 2, kLargestWindow = 1024;
constexpr float kFarOutside = 100;

// The first `size` weights as 32768ths of their sum.
std::vector<int16_t> FixedPointTaps(std::span<const float> kernel, int size) {
  ThrowUnless(size >= 3 && size % 2 == 1 && size_t(size) <= kernel.size(), kBadSmoothingKernel);
  float sum = 0;
  for (int i = 0; i < size / 2; ++i) {
    // Comparing opposite weights also rejects NaN, which equals nothing. A NaN in the middle fails
    // the test of the sum below.
    ThrowUnless(kernel[i] != 0 && kernel[i] == kernel[size - 1 - i], kBadSmoothingKernel);
    sum += kernel[i];
  }
  sum = 2 * sum + kernel[size / 2];
  ThrowUnless(sum > FLT_EPSILON, kBadSmoothingKernel);
  std::vector<int16_t> taps;
  // Weights of 1, 2, 1 have the sum 4 and become 8192, 16384, 8192. A share of 1 would be 32768,
  // one more than int16_t holds, hence the saturation.
  for (const float weight : kernel.first(size))
    taps.push_back(Saturate<int16_t>(std::nearbyint(weight / sum * 32768)));
  return taps;
}

class Pyramid {
 public:
  Pyramid(const GRImage_struct* frame, const PyramidFlowParameters& parameters,
          std::span<const int16_t> taps)
      : levels_{PixelsOf<PixelU8>(frame)} {
    for (int level = 0; level < parameters.levels; ++level) {
      const Plane<const uint8_t> in = levels_.back();
      const int width = DivideRoundingUp(in.width, 2), height = DivideRoundingUp(in.height, 2);
      // The frame itself stays a level whatever its size. For 640 x 480 and a window of 32, levels
      // of 320 x 240, 160 x 120 and 80 x 60 are added, and 40 x 30 ends the loop.
      if (std::min(width, height) < parameters.windowSize) break;
      pixels_.push_back(std::make_unique_for_overwrite<uint8_t[]>(size_t(width) * height));
      const Plane<uint8_t> out{pixels_.back().get(), width, width, height};
      ParallelRows(height, width * taps.size(),
                   [&](int begin, int end) { HalveRows(in, out, taps, begin, end); });
      levels_.push_back(out);
    }
  }

  FrameLevels levels() const { return levels_; }

 private:
  std::vector<Plane<const uint8_t>> levels_;
  // Each level has its own allocation, so the planes in levels_ keep pointing at valid pixels when
  // this vector grows.
  std::vector<std::unique_ptr<uint8_t[]>> pixels_;
};

void TrackPointsPyramidal(const GRImage_struct* previous, const GRImage_struct* current,
                          const PyramidFlowParameters& parameters, std::span<const int16_t> taps,
                          std::span<PointFloat> points) {
  // The frames have equal sizes, as the caller has checked, so both pyramids get the same number
  // of levels.
  const Pyramid from(previous, parameters, taps), to(current, parameters, taps);
  const PointTrackingOptions options{parameters.windowSize,
                                     std::min(parameters.iterations, kMostIterations),
                                     float(parameters.threshold)};
  const size_t bytesWorthAPoint = 32 * from.levels().size() * options.window * options.window;
  ThrowUnless(points.size() <= INT32_MAX, kCountTooLarge);
  // Each call gets its own stretch of the points, so the workers need no lock.
  ParallelRows(int(points.size()), bytesWorthAPoint, [&](int begin, int end) {
    TrackPoints(from.levels(), to.levels(), options, points.subspan(begin, end - begin));
  });
}

}  // namespace

FollowedPoints OpticalFlowPyramidLucasKanadeImpl(const GRImage_struct* previous,
                                                 const GRImage_struct* current,
                                                 const PyramidFlowParameters& parameters,
                                                 std::span<const float> kernel,
                                                 std::span<PointFloat> points) {
  ThrowUnless(previous->type == OVRA_IMAGE_U8, kTypeNotSupported);
  ThrowUnless(current->type == OVRA_IMAGE_U8, kTypesDiffer);
  ThrowUnless(SameSize(previous, current), kSizesDiffer);
  ThrowUnless(parameters.levels >= 0, kFlowBadLevelCount);
  const std::vector<int16_t> taps = FixedPointTaps(kernel, parameters.kernelSize);
  // The kernel has been checked even when there are no points, but the window size has not.
  if (points.empty()) return {};
  ThrowUnless(HasPixels(previous), kSizesDiffer);
  ThrowUnless(parameters.windowSize >= kSmallestWindow && parameters.windowSize <= kLargestWindow,
              kFlowBadWindowSize);

  const int width = previous->width, height = previous->height;
  // This changes the caller's own list: on a 640 x 480 frame a point outside becomes (740, 580).
  // The copy made below starts from the changed position.
  for (PointFloat& point : points) {
    if (!IsOnFrame(ToDouble(point), width, height))
      point = {float(width) + kFarOutside, float(height) + kFarOutside};
  }
  FollowedPoints followed{{points.begin(), points.end()}, std::vector<double>(points.size())};
  TrackPointsPyramidal(previous, current, parameters, taps, followed.points);
  for (size_t i = 0; i < points.size(); ++i) {
    PointFloat& to = followed.points[i];
    if (!IsOnFrame(ToDouble(to), width, height)) to = {NAN, NAN};
    // Tracking ran on the copy, so `points` still holds the starting positions. For a lost point
    // both differences are NaN.
    followed.displacements[i] = PointLength({to.x - points[i].x, to.y - points[i].y});
  }
  return followed;
}

}  // namespace Tracking
