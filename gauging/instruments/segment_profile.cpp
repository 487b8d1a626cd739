/*
 * Samples grey values along a line, smooths them and judges their contrast, all on one list of
 * values that stays empty when the line misses the image.
 */
#include "gauging/instruments/segment_profile.h"

#include "geometry/sampling/point_interpolation.h"
#include "platform/kernels/numbers.h"
#include "platform/services/regions/raster.h"

SegmentProfile::SegmentProfile(const GRImage_struct* image, WidePoint from, WidePoint to) {
  const auto pixel = [](WidePoint p) {
    // A coordinate beyond 32 bits stops at the limit; wrapped round, it could land in the image.
    return Point_struct{Saturate<int32_t>(p.x), Saturate<int32_t>(p.y)};
  };
  RasterLine line{pixel(from), pixel(to)};
  if (!ClipLine(image, line)) return;
  const std::vector<float> samples = PixelsAt(image, BuildBresenham(line));
  values_.assign(samples.begin(), samples.end());
}

void SegmentProfile::Smooth() {
  // The means are taken from a copy, so that none feeds the next.
  const std::vector<double> raw = values_;
  for (size_t i = 1; i + 1 < raw.size(); ++i) values_[i] = (raw[i - 1] + raw[i] + raw[i + 1]) / 3;
}

void SegmentProfile::SmoothCircular(size_t width) {
  const std::vector<double> raw = values_;
  const size_t count = raw.size();
  ThrowUnless(count >= width, kTooFewPoints);
  for (size_t i = 0; i < count; ++i) {
    double sum = 0;
    // `count` is added first because the indices are unsigned: for i = 0 and width 3 they are
    // count - 1, 0 and 1.
    for (size_t k = 0; k < width; ++k) sum += raw[(count + i + k - width / 2) % count];
    values_[i] = sum / double(width);
  }
}

bool SegmentProfile::HasContrast(float threshold) const {
  if (values_.empty()) return false;
  float sum = 0;
  for (const double value : values_) sum += float(value);
  const float mean = sum / float(values_.size());
  double squares = 0;
  for (const double value : values_) squares += (value - mean) * (value - mean);
  return float(std::sqrt(squares / double(values_.size()))) > threshold;
}
