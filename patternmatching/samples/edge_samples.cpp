#include "patternmatching/samples/edge_samples.h"

#include "patternmatching/levels/eight_bit_images.h"
#include "patternmatching/samples/halton.h"
#include "platform/kernels/plane_pixels.h"
#include "platform/services/images/pixel_types.h"

namespace PatternMatching {

EdgeSamples::EdgeSamples(const GRImage_struct* image)
    : pixels_(PixelsOf<PixelU8>(image)),
      counts_(CountGreyLevels(pixels_)),
      strengths_(size_t(image->width) * image->height),
      edgePixelCount_(ComputeEdgeStrengthMap(
          image, /*threshold=*/0, {strengths_.data(), image->width, image->width, image->height})) {
}

SamplePoints EdgeSamples::Draw(int count, GreyPlane taken, Generation generation) const {
  const bool first = generation == Generation::kFirst;
  const auto place = [first](float share, int size) {
    const float offset = share * float(size - 2);
    return first ? int(offset + 2) : int(offset) + 2;
  };
  SamplePoints points;
  for (int64_t i = 0; std::ssize(points) < count && i < std::ssize(strengths_) + first; ++i) {
    const int x = place(RadicalInverse<2>(i), pixels_.width);
    const int y = place(RadicalInverse<3>(i), pixels_.height);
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
