/*
 * Cuts a rotated rectangle out of an image into an upright one, optionally with a mask of the
 * points that fell outside the source. A plan made from the box and the angle picks one of three
 * paths: a plain copy, a copy turned by 180 degrees in place, or bilinear sampling along the
 * rotated grid. The mask goes through the same steps as the pixels, so both stay aligned. Angles
 * are in thousandths of a degree.
 */
#include "geometry/sampling/rotated_rectangle.h"

#include <array>
#include <bit>
#include <optional>
#include <utility>
#include <vector>

#include "frame/objects/image_holder.h"
#include "geometry/points.h"
#include "geometry/sampling/lerp.h"
#include "geometry/sampling/sampling.h"
#include "platform/services/regions/angles.h"
#include "platform/services/regions/rectangles.h"
#include "platform/services/regions/roi_shapes.h"

namespace {

// `along` has length 1, so neighbouring points of the grid are one pixel apart and the output
// keeps the scale of the source.
struct RectanglePlan {
  enum Path { kUpright, kHalfTurn, kResample };

  Path path;
  int width, height;
  PointDouble start, along;  // of the grid: its first point, and the step to the next column

  PointDouble At(int column, int row) const {
    return start + column * along + row * QuarterTurnClockwise(along);
  }
};

// The differences are taken in 64 bits because those of two 32 bit values may not fit in 32.
RectanglePlan PlanRotatedRectangle(const RectBounds& box, int32_t angleWord) {
  const int width = Saturate<int32_t>(std::abs(int64_t{box.right} - box.left));
  const int height = Saturate<int32_t>(std::abs(int64_t{box.bottom} - box.top));
  // The sign is reversed because y grows downwards: a positive angle turns counterclockwise on the
  // screen. At 90 degrees `along` is (0, -1), so a 10 x 10 box at the origin starts at (0, 10) and
  // its rows run upwards.
  const double angle = -(angleWord * 0.001) / kDecimalDegreesPerRadian;
  const PointDouble along{std::cos(angle), std::sin(angle)}, half{width / 2.0, height / 2.0};
  const PointDouble corner =
      -half.x * along - half.y * QuarterTurnClockwise(along);  // from the centre
  const PointDouble shift = half + corner;

  // The choice depends on how far the corner moves, not on the angle alone. Half a degree moves
  // the corner of a 100 x 100 box by about 0.44 in x and y, so it is copied as it stands; one
  // degree moves it by about 0.87 and is resampled.
  const auto isSmall = [](PointDouble p) { return std::abs(p.x) < 0.5 && std::abs(p.y) < 0.5; };
  const auto path = isSmall(shift)           ? RectanglePlan::kUpright
                    : isSmall(corner - half) ? RectanglePlan::kHalfTurn
                                             : RectanglePlan::kResample;
  return {path, width, height, {float(box.left + shift.x), float(box.top + shift.y)}, along};
}

// With a pixel to spare, so that rounding cannot matter.
bool IsRotatedRectangleInside(const RectanglePlan& plan, int width, int height) {
  // The grid is a rectangle, so if its four corners lie inside, the points between them do too.
  const int right = plan.width - 1, bottom = plan.height - 1;
  return std::ranges::all_of(
      std::array{plan.At(0, 0), plan.At(right, 0), plan.At(0, bottom), plan.At(right, bottom)},
      [&](PointDouble p) { return p.x >= 1 && p.x <= width - 2 && p.y >= 1 && p.y <= height - 2; });
}

// Grey values are truncated, and the last column and row lie inside.
void ResampleRectangle(Plane<const uint8_t> image, Plane<uint8_t> out, RectanglePlan plan,
                       uint8_t fill, uint8_t* outside) {
  constexpr int kRows = 4;  // whose sums, of one step after the other, do not wait for each other
  const int width = out.width;
  // Positions for four rows at a time, but samples for only one, as each row is written out before
  // the next is sampled.
  std::vector<PointDouble> points(size_t{kRows} * width);
  std::vector<double> samples(width);
  // Carried from one group of rows to the next. Positions here are running sums, unlike those of
  // At, which multiplies from the start.
  PointDouble rowStart = plan.start;
  for (int top = 0; top < out.height; top += kRows) {
    std::array<PointDouble, kRows> next;
    for (PointDouble& start : next)
      start = std::exchange(rowStart, rowStart + QuarterTurnClockwise(plan.along));
    for (int x = 0; x < width; ++x) {
      for (int i = 0; i < kRows; ++i)
        points[size_t(i) * width + x] = std::exchange(next[i], next[i] + plan.along);
    }
    // The last group may have fewer than four rows. Positions beyond it are computed, and fit in
    // `points`, but are not sampled.
    for (int y = top; y < std::min(top + kRows, out.height); ++y) {
      const auto pointAt = [row = &points[size_t(y - top) * width]](int x) { return row[x]; };
      SamplePointsOrFill<double>(image, kBilinear, pointAt, 0, width, samples.data(), double(fill),
                                 outside ? outside + size_t(y) * width : nullptr);
      std::ranges::transform(samples, out.row(y), [](double value) { return uint8_t(value); });
    }
  }
}

// The colour samplers read all four neighbours, so the last column and row lie outside.
template <class T>
void ResampleRectangle(Plane<const T> image, Plane<T> out, RectanglePlan plan, T fill,
                       uint8_t* outside) {
  // Settled once for the whole grid, which spares the test at each pixel when nothing can fall
  // outside.
  const bool allInside = IsRotatedRectangleInside(plan, image.width, image.height);
  const double lastX = image.width - 1, lastY = image.height - 1;
  for (int y = 0; y < out.height; ++y) {
    for (int x = 0; x < out.width; ++x) {
      const PointDouble p = plan.At(x, y);
      // At p.x == lastX the right neighbour would be a column past the image, hence the strict
      // comparison.
      if (!allInside && !(p.x >= 0 && p.x < lastX && p.y >= 0 && p.y < lastY)) {
        out(x, y) = fill;
        if (outside) outside[size_t(y) * out.width + x] = 255;
      } else if constexpr (std::is_same_v<T, HSL_struct>) {
        out(x, y) = BilinearSampleHSL32(p.x, p.y, image.first, image.step);
      } else {
        out(x, y) = BilinearSampleRGB32(p.x, p.y, image.first, image.step);
      }
    }
  }
}

void CopyUprightRectangle(const GRImage_struct* source, GRImage_struct* destination,
                          const RectBounds& box, const void* fill) {
  // The fill has to come first, since the copy then overwrites the part that the source covers. It
  // is skipped when the box lies wholly inside the source.
  if (!Covers(BoundsOf(source), box)) ThrowIfError(FillImage(destination, fill));
  ThrowIfError(CopyImageRect(source, box, destination, {0, 0}));
}

// Marks everything as outside, then clears the part the source covers. `outside` must already hold
// a byte for each pixel of the box. With box.left = -2 and a width of 5, each covered row keeps
// two marks and clears the next three.
void MarkOutsideUpright(const GRImage_struct* source, const RectBounds& box, int width,
                        std::span<uint8_t> outside) {
  std::ranges::fill(outside, 255);
  const RectBounds inside = Intersection(BoundsOf(source), box);
  for (int y = inside.top; y < inside.bottom; ++y) {
    std::fill_n(&outside[size_t(y - box.top) * width + (inside.left - box.left)],
                inside.right - inside.left, 0);
  }
}

// Swaps each row with its mirror row, reading the latter backwards. The middle row of an odd
// height is its own mirror and is swapped only up to half its width; going further would undo the
// swaps.
template <class T>
void RotateImageHalfTurn(Plane<T> image) {
  for (int top = 0, bottom = image.height - 1; top <= bottom; ++top, --bottom) {
    const std::span<T> upper = image.line(top), lower = image.line(bottom);
    const int count = top < bottom ? image.width : image.width / 2;
    std::swap_ranges(upper.begin(), upper.begin() + count, lower.rbegin());
  }
}

// A grey value beyond the range of bytes loses its higher bits.
template <class T>
T WrappedFillPixel(float grey, uint32_t colour) {
  if constexpr (std::is_class_v<T>) {
    return std::bit_cast<T>(colour);
  } else {
    // Narrowing keeps the low byte, so 300 becomes 44 and -1 becomes 255.
    return T(Saturate<int32_t>(grey));
  }
}

}  // namespace

// The words are left, top, right, bottom and, if there is a fifth, the angle; without it the angle
// is 0.
Status ExtractRotatedRectangle(const GRImage_struct* source, GRImage_struct* destination,
                               std::span<const int32_t> rectangle, float greyFill,
                               uint32_t colourFill, double* degrees,
                               std::vector<uint8_t>* outside) {
  return StatusOf([&] {
    ThrowUnless(source && destination, kNullPointer);
    ThrowUnless(source->type == destination->type, kTypesDiffer);
    ThrowUnless(rectangle.size() >= 4, kBadRegion);
    const RectBounds box{rectangle[0], rectangle[1], rectangle[2], rectangle[3]};
    const int32_t angle = rectangle.size() > 4 ? rectangle[4] : 0;
    const RectanglePlan plan = PlanRotatedRectangle(box, angle);

    ForPixelType<PixelU8, PixelRGB32, PixelHSL32>(source->type, [&]<class P>(P) {
      // `source` may refer to this from the next line on, so it has to live until the last read.
      // The source is set apart before the destination is resized, because both may be the same
      // image.
      std::optional<AutoGRImage> spare;
      source = ApartFrom(destination, source, spare);
      ThrowIfError(ResizeImage(destination, plan.width, plan.height));
      // Comes before the return for an empty result, so that the mask always matches the new size.
      // Zero means inside.
      if (outside) outside->assign(size_t(plan.width) * plan.height, 0);
      if (!HasPixels(destination)) return;
      const auto fill = WrappedFillPixel<ValueOf<P>>(greyFill, colourFill);
      const auto out = WritablePixelsOf<P>(destination);
      if (plan.path == RectanglePlan::kResample) {
        // For bytes the overload that is not a template is chosen, so the template only sees the
        // two colour types.
        ResampleRectangle(PixelsOf<P>(source), out, plan, fill,
                          outside ? outside->data() : nullptr);
      } else {
        CopyUprightRectangle(source, destination, box, &fill);
        if (outside) MarkOutsideUpright(source, box, plan.width, *outside);
        if (plan.path == RectanglePlan::kHalfTurn) {
          RotateImageHalfTurn(out);
          // Reversing the whole list turns the mask by 180 degrees too, as entry i moves to n - 1
          // - i.
          if (outside) std::ranges::reverse(*outside);
        }
      }
    });
    // Reached for an empty result as well, but not after a failure. An angle word of -90000 is
    // reported as 270.
    if (degrees) {
      *degrees = PositiveRemainder(angle, kAngleWordsPerTurn) * 0.001;
    }
  });
}
