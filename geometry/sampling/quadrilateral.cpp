/*
 * Samples an image on a grid spanned by four corners and delivers an image, the sum of each
 * column, or the levels as floats. GridSides finds the ends of each row, PointRow the points
 * between them, and a CalibratedSampler their values. Shorter routes serve whole-pixel steps and
 * 8-bit bilinear samples without a calibration. The corners run round the grid: 0 and 1 end its
 * first row, 3 and 2 its last. The public functions check their input, choose the pixel type and
 * turn what is thrown into a status.
 */
#include "geometry/sampling/quadrilateral.h"

#include "geometry/sampling/calibrated_sampler.h"
#include "platform/services/images/colour.h"

// Which steps are taken in single precision and which in double decides the last bit of a sample.
namespace {

// Evenly spaced points.
struct PointRow {
  PointFloat start;
  PointDouble step;
  int first = 0;  // the points that are skipped

  KERNEL_INLINE PointFloat operator()(int k) const {
    // Each point is computed from the start and rounded once, so errors do not add up along the
    // row.
    return ToFloat(ToDouble(start) + (first + k) * step);
  }
  // Rounds the new start to single precision. Setting `first` instead leaves the points as they
  // are to the last bit, so the two are not interchangeable.
  PointRow From(int k) const { return {(*this)(k), step}; }
};

PointRow PointsBetween(PointFloat first, PointFloat last, int count) {
  // A single point needs no step, and the division below would be by zero.
  if (count <= 1) return {first, {}};
  // Four points from x = 0 to 9 have 3 steps of 3 between them.
  const float steps = float(count - 1);
  return {first, {(last.x - first.x) / steps, (last.y - first.y) / steps}};
}

struct GridSides {
  GridSides(const PointFloat* corners, int height)
      : left(PointsBetween(corners[0], corners[3], height)),
        right(PointsBetween(corners[1], corners[2], height)) {}

  // Like PointsBetween from side to side, but it multiplies by a reciprocal in double precision
  // where that one divides in single. Sums and sampled images can therefore differ in the last
  // bit, and swapping the two would change results.
  KERNEL_INLINE PointRow RowToSum(int y, int width) const {
    const PointFloat first = left(y), last = right(y);
    const double perStep = width > 1 ? 1.0 / (width - 1) : 0;
    return {first, perStep * PointDouble{last.x - first.x, last.y - first.y}};
  }

  PointRow left, right;
};

bool IsWhole(PointDouble p) { return p.x == std::trunc(p.x) && p.y == std::trunc(p.y); }

template <class T>
T GreyPixel(float value) {
  // For HSL the value becomes the lightness, without hue or saturation. Other colours get it in
  // all three channels, limited to the range of a channel.
  if constexpr (std::is_same_v<T, HSL_struct>) {
    return {Saturate<uint8_t>(value), 0, 0, 0};
  } else if constexpr (std::is_class_v<T>) {
    const auto grey = Saturate<decltype(T::red)>(value);
    return {grey, grey, grey, 0};
  } else {
    return Saturate<T>(value);
  }
}

// A point outside counts as the nearest one inside.
template <class T>
void SampleRow(const CalibratedSampler<T>& sampler, PointRow points, int first, int end, T* out) {
  if (first == end) return;
  // From a whole start in whole steps each point falls on a pixel, so no interpolation is needed
  // and pixels can be copied. A calibration would move the points off the pixels.
  if (sampler.converts() || !IsWhole(ToDouble(points.start)) || !IsWhole(points.step)) {
    return sampler.Sample(points, first, end, out);
  }
  const Plane<const T> image = sampler.image();
  const PointFloat from = points(first);
  const PointDouble to = ToDouble(from) + (end - 1 - first) * points.step;
  const SampleBounds<double> bounds(image);
  // If both ends lie inside, so does everything between them, and the copy below needs no further
  // test. Otherwise SamplePoints takes care of the points outside.
  if (end - first == 1 || !bounds.Contains(ToDouble(from)) || !bounds.Contains(to)) {
    return SamplePoints(image, kZeroOrder, points, first, end, out);
  }
  const T* const pixels = &image(int(from.x), int(from.y));
  // The distance in memory from one sample to the next: a step of (0, 1) gives one image row, (-1,
  // 0) gives -1.
  const ptrdiff_t stride = ptrdiff_t(points.step.y) * image.step + ptrdiff_t(points.step.x);
  if (stride == 1) return void(std::copy_n(pixels, end - first, out + first));
  for (int k = 0; k < end - first; ++k) out[first + k] = pixels[k * stride];
}

// Calls use(first, samples) for one stretch of a row after the other.
template <class T, class Use>
void ForEachStretch(const CalibratedSampler<T>& sampler, PointRow points, int count, Use use) {
  constexpr int kStretch = 4 * PointBatch<float>::kCapacity;
  T samples[kStretch];
  // The last step is cut to what is left, so `first` ends exactly on `count` and cannot overflow
  // near INT32_MAX.
  for (int first = 0; first < count; first += std::min(kStretch, count - first)) {
    const int size = std::min(kStretch, count - first);
    // The points still derive from the start of the row, so cutting it into stretches changes no
    // sample.
    points.first = first;
    SampleRow(sampler, points, 0, size, samples);
    use(first, Plane<T>{samples, 0, size, 1});
  }
}

// The image is convex, but for a lens, so only the ends of a row can lie outside.
template <class T>
void SampleClippedRow(const CalibratedSampler<T>& sampler, PointRow points, int count, T fill,
                      T* out) {
  // The samples will fill [first, end). Of six points with 0, 1 and 5 outside, 2 to 4 remain. If
  // all are outside, the two meet and SampleRow has nothing to do.
  int first = 0, end = count;
  while (first < end && !sampler.IsPointInImage(points(first))) out[first++] = fill;
  while (first < end && !sampler.IsPointInImage(points(end - 1))) out[--end] = fill;
  SampleRow(sampler, points, first, end, out);
}

// Short rows share their batches, which are filled up to whole vectors: the ends of the loops would
// otherwise cost more than the samples do. Calls use(y, samples) for each row, rowAt(y).
constexpr int kShortRow = PointBatch<float>::kCapacity / 2 - 4;  // two fill a batch
template <class RowAt, class Use>
KERNEL __attribute__((flatten)) void ForEachShortRow(Plane<const uint8_t> image, int width,
                                                     int height, RowAt rowAt, Use use) {
  // Points are written 8 at a time, up to 7 past the row's width. The loop over the rows keeps
  // room for them, and the next row overwrites them. Two rows of kShortRow need 2 * (capacity / 2
  // - 4) + 8 places, exactly one batch. A width above kShortRow might not fit even once, and the
  // outer loop would make no progress.
  constexpr int kPointLanes = 8, kPixelLanes = 32;
  PointBatch<float> batch;
  uint8_t samples[batch.kCapacity];
  for (int y = 0, next = 0; y < height;) {
    int count = 0;
    for (; next < height && count + width + kPointLanes <= batch.kCapacity;
         ++next, count += width) {
      const PointRow points = rowAt(next);
      for (int first = 0; first < width; first += kPointLanes) {
        LANES for (int i = 0; i < kPointLanes; ++i) {
          const PointFloat point = points(first + i);
          batch.x[count + first + i] = point.x;
          batch.y[count + first + i] = point.y;
        }
      }
    }
    // 70 points become 96. This stays within the batch as long as its capacity is a multiple of
    // 32.
    batch.count = DivideRoundingUp(count, kPixelLanes) * kPixelLanes;
    // The padding reads the first pixel in place of leftover positions, and its samples are
    // dropped.
    for (int i = count; i < batch.count; ++i) batch.x[i] = batch.y[i] = 0;
    SampleBatch(image, kBilinear, batch, samples);
    // `y` catches up with `next`, so each row is handed out once and in order. The rows lie
    // `width` apart in `samples`.
    for (const uint8_t* row = samples; y < next; ++y, row += width) use(y, row);
  }
}

// For points inside the image, of which rowAt(y) gives a row.
template <class RowAt>
void SampleInBatches(Plane<const uint8_t> image, RowAt rowAt, Plane<uint8_t> out) {
  // Cuts a wide grid into upright strips that are narrow enough for ForEachShortRow.
  for (int left = 0; left < out.width; left += kShortRow) {
    const int width = std::min(out.width - left, kShortRow);
    const auto partAt = [=](int y) {
      PointRow points = rowAt(y);
      // Replaces any `first` of the row, so rowAt has to return rows that start at 0, as From
      // does.
      points.first = left;
      return points;
    };
    ForEachShortRow(image, width, out.height, partAt, [=](int y, const uint8_t* samples) {
      std::copy_n(samples, width, &out(left, y));
    });
  }
}

template <class T>
void SampleGrid(const CalibratedSampler<T>& sampler, const PointFloat* corners, uint32_t frameWidth,
                T fill, Plane<T> grid) {
  const GridSides sides(corners, grid.height);
  const int width = grid.width, height = grid.height;
  const auto pointsInRow = [=](int y) {
    return PointsBetween(sides.left(y), sides.right(y), width);
  };
  const auto isWellInside = [&](PointFloat p) {  // with a pixel's room to round
    // Two opposite corners of a box around the point are enough, since the image is a rectangle.
    return sampler.IsPointInImage({p.x - 1, p.y - 1}) && sampler.IsPointInImage({p.x + 1, p.y + 1});
  };
  // The batches know no fill, so all corners must lie well inside. The other points of the grid
  // lie between the corners and are then inside too.
  const bool sharesBatches = std::is_same_v<T, uint8_t> && sampler.interpolation() == kBilinear &&
                             !sampler.converts() && std::all_of(corners, corners + 4, isWellInside);
  // The columns from `first` on of the rows from `top` on.
  const auto samplePart = [&](int top, int bottom, int first, int count) {
    // Only 8-bit pixels fit the batches, so for other types this branch must not even be compiled.
    if constexpr (std::is_same_v<T, uint8_t>) {
      if (sharesBatches) {
        const auto rowAt = [=](int y) { return pointsInRow(top + y).From(first); };
        return SampleInBatches(sampler.image(), rowAt, grid.part(first, top, count, bottom - top));
      }
    }
    for (int y = top; y < bottom; ++y) {
      const PointRow points = pointsInRow(y).From(first);
      T* const out = &grid(first, y);
      // With both ends inside, the test of single points can be skipped. It looks at the ends of
      // the whole row, so a part of a row takes the other way.
      if (count == width && sampler.IsPointInImage(sides.left(y)) &&
          sampler.IsPointInImage(sides.right(y))) {
        SampleRow(sampler, points, 0, count, out);
      } else {
        SampleClippedRow(sampler, points, count, fill, out);
      }
    }
  };
  // The frame covers everything once its upper and lower parts meet. At height 5 that takes a
  // width of 3; a width of 2 still leaves row 2 between them.
  if (frameWidth == 0 || frameWidth >= uint32_t(height + 1) / 2)
    return samplePart(0, height, 0, width);
  // In a 10 x 8 grid a frame of 2 samples rows 0, 1, 6 and 7 whole, and columns 0, 1, 8 and 9 of
  // the rows between. Columns 2 to 7 there get the fill.
  const int frame = int(frameWidth), side = std::min(frame, width), rightPart = width - side;
  samplePart(0, frame, 0, width);
  samplePart(height - frame, height, 0, width);
  samplePart(frame, height - frame, 0, side);
  samplePart(frame, height - frame, rightPart, side);
  // In a grid narrower than two frames the side parts overlap and leave no gap to fill.
  for (int y = frame; y < height - frame && side < rightPart; ++y)
    std::fill(&grid(side, y), &grid(rightPart, y), fill);
}

template <class T>
KERNEL_INLINE int32_t AddSample(int32_t sum, T sample) {
  if constexpr (std::is_integral_v<T>) {
    // Added in 64 bits, so a sum beyond the range of 32 stops at the limit and does not wrap.
    return Saturate<int32_t>(int64_t{sum} + sample);
  } else if constexpr (std::is_same_v<T, float>) {
    // The sum goes back to a whole number after each sample, so fractions do not build up. Above
    // 2^24 a float no longer holds every whole number.
    return Saturate<int32_t>(float(sum) + sample);
  } else if constexpr (std::is_same_v<T, HSL_struct>) {
    return AddSample(sum, sample.lightness);
  } else {
    return AddSample(sum, LevelOf(sample));
  }
}

// Walks by addition, half a pixel ahead, so that truncation finds the nearest pixel.
template <class T>
void AddNearestPixels(const CalibratedSampler<T>& sampler, PointRow points,
                      std::span<int32_t> sums) {
  const Plane<const T> image = sampler.image();
  const SampleBounds<float> bounds(image);
  // 2.6 becomes 3.1, which truncates to 3. The walk begins at `start` and ignores `first`, so it
  // needs a row that skips nothing.
  PointFloat ahead{points.start.x + 0.5f, points.start.y + 0.5f};
  for (int32_t& sum : sums) {
    // The sampler with a calibration expects the true position, so the half pixel is taken off
    // again. Nearest limits a copy, and the walk itself goes on outside the image.
    sum = AddSample(sum, sampler.converts()
                             ? sampler.Sample({ahead.x - 0.5f, ahead.y - 0.5f})
                             : ExactPointInterpolator::Sample(image, bounds.Nearest(ahead)));
    // Rounded at each step, unlike the points of a PointRow. Computing them by multiplication
    // could pick other pixels.
    ahead = ToFloat(ToDouble(ahead) + points.step);
  }
}

template <class T>
void SumGridRows(const CalibratedSampler<T>& sampler, const PointFloat* corners, int height,
                 std::span<int32_t> sums) {
  const GridSides sides(corners, height);
  const int width = int(sums.size());
  if constexpr (std::is_same_v<T, uint8_t>) {
    // Up to 8421504 rows of 255 stay below INT32_MAX, so the short route can add without limiting
    // each sum. This counts on sums that start at 0.
    const bool sumsFit = height <= INT32_MAX / UINT8_MAX;
    if (sumsFit && width <= kShortRow && sampler.interpolation() == kBilinear &&
        !sampler.converts()) {
      return ForEachShortRow(
          sampler.image(), width, height, [=](int y) { return sides.RowToSum(y, width); },
          [=](int, const uint8_t* row) {
            LANES for (int x = 0; x < width; ++x) sums[x] += row[x];
          });
    }
  }
  const auto addStretch = [&](int first, Plane<T> samples) {
    // The same row is read and written, so the samples are added in place.
    const Plane<int32_t> row{&sums[first], 0, samples.width, 1};
    MapPixels(
        row, [](int32_t sum, T sample) { return AddSample(sum, sample); }, row, samples);
  };
  for (int y = 0; y < height; ++y) {
    const PointRow points = sides.RowToSum(y, width);
    // Nearest pixels have their own walk, whose rounding differs from that of the stretches.
    if (sampler.interpolation() == kZeroOrder) {
      AddNearestPixels(sampler, points, sums);
    } else {
      ForEachStretch(sampler, points, width, addStretch);
    }
  }
}

template <class T>
void SampleLevels(const CalibratedSampler<T>& sampler, const PointFloat* corners,
                  Plane<float> levels) {
  const GridSides sides(corners, levels.height);
  for (int y = 0; y < levels.height; ++y) {
    // The same points as in SampleGrid, not those of RowToSum.
    const PointRow points = PointsBetween(sides.left(y), sides.right(y), levels.width);
    ForEachStretch(sampler, points, levels.width, [&](int first, Plane<T> samples) {
      MapPixels(
          levels.part(first, y, samples.width, 1), [](T sample) { return LevelOf(sample); },
          samples);
    });
  }
}

}  // namespace

Status ResampleQuadrilateral(const GRImage_struct* source, GRImage_struct* destination,
                             const PointFloat* corners, uint32_t interpolation, uint32_t width,
                             uint32_t height, uint32_t frameWidth, float fill,
                             const ImageCalibrationView& view, bool* valid, bool boundsTest) {
  // Returned before anything else, because the clean-up after a failure would clear the source.
  if (source == destination) return kSourceIsDestination;
  const Status status = StatusOf([&] {
    ThrowUnless(source && destination && corners, kNullPointer);
    ThrowUnless(source->type == destination->type, kTypeNotSupported);
    ThrowIfError(ResizeImage(destination, int(width), int(height)));
    ForGreyOrColourType(source->type, [&]<class P>(P) {
      // Made before the test for pixels, so that a bad interpolation code is noticed for an empty
      // destination too.
      const CalibratedSampler sampler(PixelsOf<P>(source), CheckedInterpolation(interpolation),
                                      view, valid, boundsTest);
      if (!HasPixels(destination)) return;
      SampleGrid(sampler, corners, frameWidth, GreyPixel<ValueOf<P>>(fill),
                 WritablePixelsOf<P>(destination));
    });
  });
  // A failure leaves no half-filled image behind. The destination may itself be the null pointer
  // that was refused, and the status of the clearing must not replace the first failure.
  if (status != kSuccess && status != kOutOfMemory && destination) (void)ClearImage(destination);
  return status;
}

Status ResampleQuadrilateralProfile(const GRImage_struct* source, std::vector<int32_t>& profile,
                                    const PointFloat* corners, uint32_t interpolation,
                                    uint32_t width, uint32_t height,
                                    const ImageCalibrationView& view, bool* valid,
                                    bool boundsTest) {
  return StatusOf([&] {
    ThrowUnless(source && corners, kNullPointer);
    ForGreyOrColourType(source->type, [&]<class P>(P) {
      ThrowUnless(width <= INT32_MAX && height <= INT32_MAX, kCountTooLarge);
      // Sets all sums to 0, whatever the vector held before. With no rows, or a source without
      // pixels, these zeros are the result.
      profile.assign(width, 0);
      if (height == 0) return;
      const CalibratedSampler sampler(PixelsOf<P>(source), CheckedInterpolation(interpolation),
                                      view, valid, boundsTest);
      if (HasPixels(source)) SumGridRows(sampler, corners, int(height), profile);
    });
  });
}

Status ResampleQuadrilateralLevels(const GRImage_struct* source, std::vector<float>& levels,
                                   const PointFloat* corners, uint32_t interpolation,
                                   uint32_t width, uint32_t height,
                                   const ImageCalibrationView& view, bool* valid, bool boundsTest) {
  return StatusOf([&] {
    ThrowUnless(source && corners, kNullPointer);
    // Here a source without pixels is a failure, whereas ResampleQuadrilateralProfile returns
    // zeros.
    ThrowUnless(HasPixels(source), kNoPixels);
    ThrowUnless(width <= INT32_MAX && height <= INT32_MAX, kCountTooLarge);
    // Multiplied as size_t, since 65536 x 65536 would be 0 in 32 bits. Row y starts at y * width.
    levels.resize(size_t{width} * height);
    ForGreyOrColourType(source->type, [&]<class P>(P) {
      const CalibratedSampler sampler(PixelsOf<P>(source), CheckedInterpolation(interpolation),
                                      view, valid, boundsTest);
      SampleLevels(sampler, corners, {levels.data(), width, int(width), int(height)});
    });
  });
}
