/*
 * Places template points in an image by a pose, reads the values there and normalizes such
 * samples. Both ways of sampling build a Placement first and dispatch on the pixel type. Points
 * pass through SampleBlock in blocks, which handles turns, edges and windows; an unturned run well
 * inside the image takes the shorter BlendAlongRow instead. Both paths must give equal samples,
 * because a run's position decides which one it takes.
 */
#include "patternmatching/candidates/pose_sampling.h"

#include <cmath>
#include <cstring>

#include "geometry/sampling/lerp.h"
#include "platform/services/images/pixel_types.h"

namespace PatternMatching {
namespace {

constexpr int kBlock = 128;  // points that go through the steps together

// A pose with all that is worked out once.
struct Placement {
  Placement(const PoseSampler& sampler, Pose at)
      : pose(at),
        pivot(sampler.pivot),
        sine(std::sin(at.radians)),
        cosine(std::cos(at.radians)),
        bilinear(sampler.bilinear) {
    // Both limits are inclusive. A left or top of 0 becomes the double just above -1, so -0.5 is
    // inside and -1 is not; another start is taken as it is. The end is the double just below the
    // limit, so a width of 3 admits 2.9 but not 3.
    const auto justBelow = [](int limit) { return std::nextafter(limit, kBottom<double>); };
    const RectBounds window = sampler.window.value_or(RectBounds{});
    const auto from = [](int limit) { return limit != 0 ? limit : std::nextafter(-1.0, 0.0); };
    first = {from(window.left), from(window.top)};
    last = {justBelow(sampler.window ? window.right : sampler.image->width),
            justBelow(sampler.window ? window.bottom : sampler.image->height)};
  }

  KERNEL_INLINE PointDouble Place(Point_struct point) const {
    const double u = point.x - pivot.x, v = point.y - pivot.y;
    return {cosine * u + pose.x + sine * v, pose.y - sine * u + cosine * v};
  }
  // The single & evaluates all four tests without branches, which suits vector code. A NaN fails
  // every comparison and so lies outside.
  KERNEL_INLINE bool IsInside(PointDouble p) const {
    return (p.x >= first.x) & (p.x <= last.x) & (p.y >= first.y) & (p.y <= last.y);
  }

  Pose pose;
  PointDouble pivot;
  double sine, cosine;
  bool bilinear;
  PointDouble first, last;  // both inside
};

KERNEL_INLINE int Blend(int a, int b, int c, int d, double fx, double fy) {
  return int(Lerp(Lerp(a, b, fx), Lerp(c, d, fx), fy));
}

// Placing and blending run as vectors; only the pixels are fetched one by one, in pairs.
template <class T>
KERNEL void SampleBlock(Plane<const T> image, Placement placement, const Point_struct* points,
                        int count, float* samples) {
  int32_t columns[kBlock], rows[kBlock], inside[kBlock];
  double fx[kBlock], fy[kBlock];
  const double right = image.width - 1, bottom = image.height - 1;
  // The 2 by 2 read starts at most one before the last column and row. In 70 columns x = 69 gives
  // column 68 with fx = 1, so all weight falls on the last pixel and nothing beyond it is read.
  const int lastColumn = std::max(image.width - 2, 0), lastRow = std::max(image.height - 2, 0);
  for (int i = 0; i < count; ++i) {
    const PointDouble p = placement.Place(points[i]);
    const double x = Limited(p.x, 0.0, right), y = Limited(p.y, 0.0, bottom);
    inside[i] = placement.IsInside(p) ? -1 : 0;
    columns[i] = std::min(int(x), lastColumn);
    fx[i] = x - columns[i];
    rows[i] = std::min(int(y), lastRow);
    fy[i] = y - rows[i];
  }
  // Rounding the fractions to 0 or 1 lets the same blend return a single pixel; a fraction of 0.5
  // goes to the right or lower one.
  for (int i = 0; i < (placement.bilinear ? 0 : count); ++i) {
    fx[i] = int(fx[i] + 0.5);
    fy[i] = int(fy[i] + 0.5);
  }
  T upper[kBlock][2], lower[kBlock][2];
  const std::ptrdiff_t down = image.height > 1 ? image.step : 0;
  for (int i = 0; i < count; ++i) {
    const T* pixel = &image(columns[i], rows[i]);
    if (image.width > 1) {
      std::memcpy(upper[i], pixel, sizeof upper[i]);
      std::memcpy(lower[i], pixel + down, sizeof lower[i]);
    } else {
      upper[i][0] = upper[i][1] = pixel[0];
      lower[i][0] = lower[i][1] = pixel[down];
    }
  }
  LANES for (int i = 0; i < count; ++i) {
    // The mask -1 keeps all bits of the blended value, and 0 clears them.
    samples[i] =
        float(inside[i] & Blend(upper[i][0], upper[i][1], lower[i][0], lower[i][1], fx[i], fy[i]));
  }
}

// Unturned, a run lies along a row and all its points have the same weights.
template <class T>
KERNEL void BlendAlongRow(Plane<const T> image, PointDouble start, int count, float* samples) {
  const int column = int(start.x), row = int(start.y);
  const double fx = start.x - column, fy = start.y - row;
  const T *upper = &image(column, row), *lower = upper + image.step;
  LANES for (int i = 0; i < count; ++i) {
    samples[i] = float(Blend(upper[i], upper[i + 1], lower[i], lower[i + 1], fx, fy));
  }
}

// The end must stay below the last column because BlendAlongRow reads one pixel past each
// position, and the start must not be negative because it truncates. Testing both ends is enough,
// as the other points lie between them.
bool LiesAlongRow(const ImageInfo* image, const Placement& placement, PointDouble start,
                  int count) {
  const PointDouble end = {start.x + (count - 1), start.y};
  return placement.bilinear && placement.pose.radians == 0 && placement.IsInside(start) &&
         placement.IsInside(end) && start.x >= 0 && start.y >= 0 && end.x < image->width - 1 &&
         start.y < image->height - 1;
}

struct Moments {
  int64_t sum = 0, squares = 0;
};

KERNEL Moments MomentsOf(std::span<const float> samples) {
  Moments moments;
  for (const float sample : samples) {
    const int32_t value = int32_t(sample);
    moments.sum += value;
    // Samples have at most 16 bits, so a square is at most 65535 * 65535 = 4294836225 and fits 32
    // unsigned bits. Negative values wrap to the right product: -3 gives 9.
    moments.squares += uint32_t(value) * uint32_t(value);
  }
  return moments;
}

}  // namespace

void PoseSampler::SampleAtPoints(Pose pose, std::span<const Point_struct> points,
                                 float* samples) const {
  const Placement placement(*this, pose);
  ForIntegerType(image->type, [&]<class P>(P) {
    if (!HasPixels(image)) return void(std::fill_n(samples, points.size(), 0));
    for (size_t i = 0; i < points.size(); i += kBlock) {
      const int count = int(std::min<size_t>(kBlock, points.size() - i));
      SampleBlock(PixelsOf<P>(image), placement, &points[i], count, samples + i);
    }
  });
}

void PoseSampler::SampleAlongRuns(Pose pose, std::span<const LevelRun> runs, float* samples) const {
  const Placement placement(*this, pose);
  std::vector<Point_struct> waiting;
  const auto flush = [&] {
    if (waiting.empty()) return;
    SampleAtPoints(pose, waiting, samples);
    samples += waiting.size();
    waiting.clear();
  };
  ForIntegerType(image->type, [&]<class P>(P) {
    for (const auto [x, y, length] : runs) {
      const PointDouble start = placement.Place({x, y});
      if (LiesAlongRow(image, placement, start, length)) {
        // Waiting points come before this run in the output, so they are written first, which also
        // moves `samples` on to the run's place.
        flush();
        BlendAlongRow(PixelsOf<P>(image), start, length, samples);
        samples += length;
        continue;
      }
      waiting.resize(waiting.size() + length);
      Point_struct* points = waiting.data() + waiting.size() - length;
      for (int i = 0; i < length; ++i) points[i] = {x + i, y};
      if (waiting.size() >= 8 * kBlock) flush();
    }
    flush();
  });
}

double NormalizeSamplesF32(std::span<float> samples, float* centred) {
  if (samples.empty()) return 0;
  const auto [sum, squares] = MomentsOf(samples);
  const double mean = double(sum) / double(samples.size());
  // The sum of squared deviations, from exact integer sums: 1, 2, 3 gives 14 - 2 * 6 = 2 and thus
  // the factor 0.707. Equal samples give 0 and keep the factor 1, so that they all become 0.
  const double energy = double(squares) - mean * double(sum);
  const double factor = energy > 0 ? 1 / std::sqrt(energy) : 1;
  const Plane<float> values{samples.data(), 0, int(samples.size()), 1};
  const auto scale = [&](float* out, double by) {
    const auto rule = [=](float value) { return float(float(value - mean) * by); };
    MapPixels(Plane<float>{out, 0, values.width, 1}, rule, values);
  };
  // This must come first, since the next call overwrites the samples.
  if (centred) scale(centred, 1);
  scale(samples.data(), factor);
  return mean;
}

}  // namespace PatternMatching
