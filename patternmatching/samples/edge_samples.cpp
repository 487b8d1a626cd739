/*
 * Finds the edges of a U8 template once, on construction, and then draws points beside them. Draw
 * walks a Halton sequence and keeps a point if its grey level is frequent, it is not taken and an
 * edge lies in its 3 x 3 neighbourhood, as told by the strength map from ComputeEdgeStrengthMap.
 */
#include "patternmatching/samples/edge_samples.h"

#include "patternmatching/levels/work_images.h"
#include "patternmatching/samples/halton.h"
#include "platform/kernels/plane_pixels.h"
#include "platform/services/images/pixel_types.h"

namespace PatternMatching {

// With a value range below 8 the automatic threshold is 0, and every inner pixel counts. The
// border of `map` is not written.
int ComputeEdgeStrengthMap(const GRImage_struct* image, int threshold, Plane<uint32_t> map) {
  if (threshold < 1) threshold = GetImageValueRange(image) / 8;
  const Plane<const uint8_t> p = PixelsOf<PixelU8>(image);
  int count = 0;
  for (int y = 1; y < p.height - 1; ++y) {
    for (int x = 1; x < p.width - 1; ++x) {
      const int falling = p(x + 1, y + 1) - p(x - 1, y - 1),
                rising = p(x + 1, y - 1) - p(x - 1, y + 1);
      // gx is the right column less the left, gy the lower row less the upper; a vertical step
      // from 0 to 90 gives gx = 270 and a strength of 90.
      const int gx = falling + rising + p(x + 1, y) - p(x - 1, y),
                gy = falling - rising + p(x, y + 1) - p(x, y - 1);
      const int strength = std::max(std::abs(gx), std::abs(gy)) / 3;
      count += strength >= threshold;
      if (!map.empty()) map(x, y) = strength >= threshold ? strength : 0;
    }
  }
  return count;
}

// The map must be declared before the count, whose initialiser fills it; its border keeps the
// zeros of the vector.
EdgeSamples::EdgeSamples(const GRImage_struct* image)
    : pixels_(PixelsOf<PixelU8>(image)),
      counts_(CountGreyLevels(pixels_)),
      strengths_(size_t(image->width) * image->height),
      edgePixelCount_(ComputeEdgeStrengthMap(
          image, /*threshold=*/0, {strengths_.data(), image->width, image->width, image->height})) {
}

SamplePoints EdgeSamples::Draw(int count, GreyPlane taken, Generation generation) const {
  const bool first = generation == Generation::kFirst;
  // These differ where the sum is rounded up to a whole float.
  const auto place = [first](float share, int size) {
    const float offset = share * float(size - 2);
    return first ? int(offset + 2) : int(offset) + 2;
  };
  SamplePoints points;
  for (int64_t i = 0; std::ssize(points) < count && i < std::ssize(strengths_) + first; ++i) {
    const int x = place(Halton<2>(i), pixels_.width);
    const int y = place(Halton<3>(i), pixels_.height);
    // The bounds test stands first since the reads of `pixels_` and `taken` rely on it.
    if (IsInside(pixels_, x, y) && IsFrequent(counts_[pixels_(x, y)]) && !taken(x, y) &&
        IsNextToEdge(x, y))
      points.push_back({x, y});
  }
  return points;
}

bool EdgeSamples::IsNextToEdge(int x, int y) const {
  for (int row = y - 1; row <= y + 1; ++row) {
    for (int column = x - 1; column <= x + 1; ++column) {
      if (IsInside(pixels_, column, row) && strengths_[size_t(row) * pixels_.width + column] != 0)
        return true;
    }
  }
  return false;
}

}  // namespace PatternMatching
