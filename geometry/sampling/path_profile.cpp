/*
 * Sums the samples on a short line across each point of a path, or takes their median, giving one
 * profile element per point. The positions for a stretch of the path are gathered first, sampled
 * together, and split up again by the counts noted while gathering. An element whose line leaves
 * the image gets a marker of -1, and real results are moved off that value. Errors thrown on the
 * way come back as a Status.
 */
#include "geometry/sampling/path_profile.h"

#include "geometry/sampling/calibrated_sampler.h"

namespace {

// Samples are summed as doubles, which is exact for those of integer images.
template <class Value, class T>
double ProfileSample(T pixel) {
  if constexpr (std::is_same_v<T, HSL_struct>) {
    return pixel.lightness;
  } else if constexpr (std::is_class_v<T>) {
    // Integer division: channels 10, 20 and 31 count as 20.
    return (pixel.blue + pixel.green + pixel.red) / 3;
  } else if constexpr (std::is_same_v<T, float> && std::is_integral_v<Value>) {
    // Each sample loses its fraction before the sum, so 1.6 + 1.6 gives 2 in an integer profile.
    return Saturate<int32_t>(pixel);
  } else {
    return pixel;
  }
}

template <class Value>
constexpr Value kMarker = Value(-1);
static_assert(kMarker<uint32_t> == kOutsideSum && kMarker<float> == kOutsideValue);

void Store(double value, uint32_t& element) {
  // Negative results wrap, so -5 is stored as 4294967291. A true -1 would read as the marker and
  // becomes -2.
  element = uint32_t(value == -1 ? -2 : Saturate<int32_t>(value));
}
void Store(double value, float& element) {
  // Compared after the cast, because a double close to -1 can round to the marker.
  element = float(value) == kOutsideValue ? std::nextafter(kOutsideValue, -2.0f) : float(value);
}

// Of length 1, or 0 where the neighbours of the point coincide.
PointFloat NormalAt(std::span<const PointFloat> path, size_t i) {
  // At either end the point itself stands in for the missing neighbour.
  const PointFloat before = path[i > 0 ? i - 1 : 0], after = path[std::min(i + 1, path.size() - 1)];
  const float dx = after.x - before.x, dy = after.y - before.y;
  const float length = std::sqrt(dx * dx + dy * dy);
  // A path going right has the normal {0, -1}, up on the screen. With a zero normal, all samples
  // fall on the centre.
  return length == 0 ? PointFloat{} : PointFloat{dy / length, -dx / length};
}

// Appends the centre, then pair after pair outwards, up to the first point outside the image.
// Returns how many it appended.
template <class T>
int AppendPointsAcrossPath(const CalibratedSampler<T>& sampler, PointFloat centre,
                           PointFloat normal, int width, float spacing,
                           std::vector<PointFloat>& points) {
  PointFloat point = centre;
  int count = 0;
  while (count < width && sampler.IsPointInImage(point)) {
    points.push_back(point);
    // The distances run 0, 1, -1, 2, -2 and so on, in units of the spacing.
    const int pair = count++ / 2 + 1;
    const float distance = spacing * float(count % 2 == 1 ? pair : -pair);
    point = {centre.x + distance * normal.x, centre.y + distance * normal.y};
  }
  return count;
}

// NaN counts as the largest value.
double MedianOf(std::span<double> samples) {
  const auto middle = samples.begin() + samples.size() / 2;
  // With NaN among the samples, plain < is not the strict weak ordering that nth_element requires.
  std::ranges::nth_element(samples, middle, [](double a, double b) {
    return a < b || (std::isnan(b) && !std::isnan(a));
  });
  return *middle;
}

// Collects the points of a stretch of the path, so that they can be sampled as one batch.
template <class Value, class T>
void SamplePath(const CalibratedSampler<T>& sampler, std::span<const PointFloat> path, int width,
                float spacing, bool median, std::span<Value> profile) {
  constexpr int kBatch = PointBatch<float>::kCapacity;
  // A width beyond the capacity still gets one path point per batch. The width must be at least 1,
  // which also keeps the stretch within insideCounts.
  const size_t stretch = std::max(1, kBatch / width);
  std::vector<PointFloat> points;
  points.reserve(kBatch);
  std::vector<T> pixels;
  std::vector<double> ordered;
  int insideCounts[kBatch];
  for (size_t first = 0; first < path.size(); first += stretch) {
    const size_t end = std::min(path.size(), first + stretch);
    points.clear();
    for (size_t i = first; i < end; ++i) {
      insideCounts[i - first] =
          AppendPointsAcrossPath(sampler, path[i], NormalAt(path, i), width, spacing, points);
    }
    pixels.resize(points.size());
    sampler.Sample([list = points.data()](int k) { return list[k]; }, 0, int(points.size()),
                   pixels.data());

    const T* across = pixels.data();
    // The count of the old i must be added before i moves on; lines cut short take up fewer than
    // `width` pixels.
    for (size_t i = first; i < end; across += insideCounts[i - first], ++i) {
      if (insideCounts[i - first] < width) {
        profile[i] = kMarker<Value>;
      } else if (median) {
        ordered.resize(width);
        std::transform(across, across + width, ordered.begin(), ProfileSample<Value, T>);
        Store(MedianOf(ordered), profile[i]);
      } else {
        double sum = 0;
        for (int k = 0; k < width; ++k) sum += ProfileSample<Value>(across[k]);
        Store(sum, profile[i]);
      }
    }
  }
}

template <class Value>
Status ExtractPathProfile(const GRImage_struct* image, std::vector<Value>& profile,
                          std::span<const PointFloat> path, uint32_t interpolation, uint64_t width,
                          uint32_t gap, const ImageCalibrationView& view, bool* converted,
                          bool median) {
  return StatusOf([&] {
    ThrowUnless(image, kNullPointer);
    ForGreyOrColourType(image->type, [&]<class P>(P) {
      // The sampler only clears this flag, so it has to start as true.
      if (converted) *converted = true;
      profile.assign(path.size(), 0);
      ThrowUnless(width <= INT32_MAX, kOutOfMemory);
      // Keeps the samples centred on the path: a width of 4 becomes 3, and 0 becomes 1.
      const int oddWidth = (int(width) - 1) / 2 * 2 + 1;
      const CalibratedSampler sampler(PixelsOf<P>(image), CheckedInterpolation(interpolation), view,
                                      converted, /*boundsTest=*/false);
      // Adding 1.0 as a double keeps the largest gap from wrapping to 0.
      SamplePath<Value>(sampler, path, oddWidth, float(gap + 1.0), median, profile);
    });
  });
}

}  // namespace

Status ExtractPathProfileU32(const GRImage_struct* image, std::vector<uint32_t>& profile,
                             std::span<const PointFloat> path, uint32_t interpolation,
                             uint64_t width, uint32_t gap, const ImageCalibrationView& view,
                             bool* converted, bool median) {
  return ExtractPathProfile(image, profile, path, interpolation, width, gap, view, converted,
                            median);
}

Status ExtractPathProfileF32(const GRImage_struct* image, std::vector<float>& profile,
                             std::span<const PointFloat> path, uint32_t interpolation,
                             uint64_t width, uint32_t gap, const ImageCalibrationView& view,
                             bool* converted, bool median) {
  return ExtractPathProfile(image, profile, path, interpolation, width, gap, view, converted,
                            median);
}
