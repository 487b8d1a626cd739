/*
 * Picks points of a grey image whose neighbourhood is uniform, counted separately for two grey
 * classes. Draw walks a Halton sequence, has IsUniformAround test each free position of a wanted
 * class, and Take records those that pass. The map of taken pixels, which starts from the mask,
 * and the class counts persist between calls, so a later Draw only adds to the earlier points.
 */
#include "patternmatching/samples/uniform_samples.h"

#include <algorithm>

#include "patternmatching/samples/halton.h"
#include "platform/kernels/plane_pixels.h"

namespace PatternMatching {

UniformSamples::UniformSamples(GreyPlane pixels, GreyPlane mask, GreyClasses classes, int quota,
                               int limit)
    : pixels_(pixels),
      classes_(classes),
      quota_(std::max(quota, 1)),
      limit_(limit),
      taken_(size_t(pixels.width) * pixels.height) {
  // Rows are packed at the pixel width, so no mask line may be longer than that. A mask of height
  // 0 leaves all pixels free.
  for (int y = 0; y < mask.height; ++y)
    std::ranges::copy(mask.line(y), &taken_[size_t(y) * pixels.width]);
}

bool UniformSamples::IsFull(int greyClass) const {
  const int count =
      greyClass == kBothClasses ? std::min(counts_[0], counts_[1]) : counts_[greyClass];
  return count >= quota_ || std::ssize(points_) >= limit_;
}

int UniformSamples::Draw(int window, int greyClass) {
  const size_t before = points_.size();
  // The sequence restarts at 0 on each call; the taken pixels keep a point from being drawn twice.
  for (int64_t i = 0; i < std::ssize(taken_) && !IsFull(greyClass); ++i) {
    // With width 100 and window 11, a fraction of 0.5 gives int(39) + 11 = 50.
    const int x = int(ShiftedHalton<2>(i) * float(pixels_.width - 2 * window)) + window;
    const int y = int(ShiftedHalton<3>(i) * float(pixels_.height - 2 * window)) + window;
    if (!IsInside(pixels_, x, y) || taken()(x, y)) continue;
    const int own = classes_.ClassOf(pixels_(x, y));
    // A full class turns points away while the other still fills up.
    const bool wanted = (greyClass == kBothClasses || own == greyClass) && !IsFull(own);
    if (wanted && IsUniformAround({x, y}, window / 2)) Take({x, y}, window / 2);
  }
  return int(points_.size() - before);
}

bool UniformSamples::IsUniformAround(Point_struct point, int reach) const {
  // The surroundings are uniform if they have the point's class, or in a large template nearly
  // its grey level.
  constexpr int kLargeSide = 500, kLargeTolerance = 10;
  const auto [x, y] = point;
  if (!IsInside(pixels_, x - reach, y - reach) || !IsInside(pixels_, x + reach, y + reach))
    return false;
  const bool large = std::min(pixels_.width, pixels_.height) >= kLargeSide;
  const auto isAlike = [&, own = pixels_(x, y)](int grey) {
    return large ? std::abs(grey - own) <= kLargeTolerance
                 : classes_.ClassOf(grey) == classes_.ClassOf(own);
  };
  const GreyPlane around = pixels_.part(x - reach, y - reach, 2 * reach + 1, 2 * reach + 1);
  for (int row = 0; row < around.height; ++row) {
    if (!std::ranges::all_of(around.line(row), isAlike)) return false;
  }
  return true;
}

void UniformSamples::Take(Point_struct point, int reach) {
  const int own = classes_.ClassOf(pixels_(point.x, point.y));
  points_.push_back(point);
  ++counts_[own];
  for (int y = point.y - reach; y <= point.y + reach; ++y) {
    for (int x = point.x - reach; x <= point.x + reach; ++x) {
      // Pixels of the other class, which the grey tolerance can admit in a large template, stay
      // free.
      if (classes_.ClassOf(pixels_(x, y)) == own) taken_[size_t(y) * pixels_.width + x] = 1;
    }
  }
}

}  // namespace PatternMatching
