/*
 * Resamples a parallelogram of an image into upright rows. The constructor moves the corners into
 * the image and stores a start and an end point for each row, stepping up the left side. SampleRow
 * looks up the pair of its row and walks along it in fixed-point steps, blending four pixels for
 * each sample. Rows share just the image and the stored lines, which sampling does not change, so
 * SampleAll can fill them in any order.
 */
#include "codes/matrix/support/strip_sampler.h"

#include "frame/parallel.h"

namespace {

constexpr int kFractionBits = 10, kOne = 1 << kFractionBits;
constexpr size_t kCostPerSample = 32;  // as many bytes could be moved meanwhile
constexpr int kRounding = 0x82400;     // slightly more than a half of kOne x kOne

int64_t ToFixed(double value) { return int64_t(value * kOne + 0.5); }

PointDouble CornerWithin(GreyView image, Point_struct corner) {
  const auto within = [](int value, int size) {
    return value >= size ? size - 2 : std::max(value, 0);
  };
  return PixelCentre({within(corner.x, image.width), within(corner.y, image.height)});
}

// A line that the image's edge cuts short ends in copies of its last sample.
void SampleLine(GreyView image, PointDouble start, PointDouble end, std::span<uint8_t> out) {
  // Two less than the size leaves a pixel to the right and one below for the blending. The length
  // is measured after this, so that the part outside the image does not count.
  for (PointDouble* p : {&start, &end}) {
    *p = {std::clamp(p->x, 0., image.width - 2.), std::clamp(p->y, 0., image.height - 2.)};
  }
  const double length = PointLength(end - start);
  const size_t count = std::min(out.size(), size_t(length));
  // Such a line may have no direction to divide out, and the fill at the end would read out[-1].
  if (count == 0) {
    if (!out.empty()) out[0] = image(int(start.x), int(start.y));
    return;
  }
  const PointDouble direction = (end - start) / length;
  const int64_t stepX = ToFixed(direction.x), stepY = ToFixed(direction.y);
  // The rounded steps drift, on a long line by more than the pixel that is left to the edge.
  const int64_t lastX = ToFixed(image.width - 1) - 1, lastY = ToFixed(image.height - 1) - 1;
  int64_t x = ToFixed(start.x), y = ToFixed(start.y);
  for (uint8_t& sample : out.first(count)) {
    // The step comes before the sample, so the start itself is skipped. The limit keeps the pixel
    // at most at width - 2: for a width of 100 it is 101375, and 101375 >> 10 = 98.
    x = std::clamp<int64_t>(x + stepX, 0, lastX);
    y = std::clamp<int64_t>(y + stepY, 0, lastY);
    const uint8_t* above = &image(int(x >> kFractionBits), int(y >> kFractionBits));
    const uint8_t* below = above + image.step;
    const int right = int(x & (kOne - 1)), down = int(y & (kOne - 1));
    // Blending along x adds 10 fraction bits and along y 10 more, which the final shift removes.
    // The largest sum, about 255 x 2^20, fits an int.
    const int top = above[0] * kOne + (above[1] - above[0]) * right;
    const int bottom = below[0] * kOne + (below[1] - below[0]) * right;
    sample = uint8_t((top * kOne + (bottom - top) * down + kRounding) >> 2 * kFractionBits);
  }
  std::ranges::fill(out.subspan(count), out[count - 1]);
}

}  // namespace

StripSampler::StripSampler(GreyView image, Point_struct bottomLeft, Point_struct bottomRight,
                           Point_struct topLeft)
    : image_(image) {
  PointDouble start = CornerWithin(image, bottomLeft), end = CornerWithin(image, bottomRight);
  const PointDouble up = CornerWithin(image, topLeft) - start;
  const float width = float(PointLength(end - start)), height = float(PointLength(up));
  width_ = int(width + 0.5);
  lines_.resize(int(height + 0.5));
  // Both ends move by the same step of one pixel, so the rows stay parallel to the bottom side and
  // the fourth corner is not needed. A height that rounds to 0 gives no lines, and the division is
  // not reached.
  for (Line& line : lines_) {
    line = {start, end};
    start = start + up / height;
    end = end + up / height;
  }
}

void StripSampler::SampleRow(int y, std::span<uint8_t> pixels) const {
  const auto& [start, end] = lines_[height() - 1 - y];
  SampleLine(image_, start, end, pixels);
}

GreyPicture StripSampler::SampleAll() const {
  GreyPicture strip(width(), height());
  ParallelRows(height(), width() * kCostPerSample, [&](int first, int last) {
    for (int y = first; y < last; ++y) SampleRow(y, {strip.row(y), size_t(width())});
  });
  return strip;
}
