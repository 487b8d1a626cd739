/*
 * Turns an image about its centre by going backwards, from each destination pixel to a place in
 * the source. RotateImpl first looks for a turn that merely reorders pixels; otherwise it fixes
 * the size of the result and the offset between the two centres, and hands a fixed-point mapping
 * to the parallel warp. Sine and cosine are integers in 1/512, and positions come out in 1/1024
 * pixel, the unit that the blending rules expect. Overlays are given the same angle and offset as
 * the pixels.
 */
#include "operators/geometric/rotation.h"

#include <cmath>
#include <optional>

#include "operators/geometric/redraw.h"
#include "operators/geometric/rotation_rules.h"
#include "operators/geometric/symmetry.h"
#include "platform/services/attachments/overlays.h"
#include "platform/services/regions/angles.h"

namespace {

struct Size {
  int width, height;
};

double RadiansOf(float degrees) { return degrees / kDecimalDegreesPerRadian; }

// Compares without tolerance. With `keepSize` the angle arrives unreduced, so -180 finds no match
// and takes the fixed-point path, as quarter turns do, since their transposed result would swap
// the sides.
std::optional<PixelOrientation> ExactTurn(float degrees, bool keepSize) {
  if (degrees == 0 || degrees == 360) return PixelOrientation{};
  if (degrees == 180) return PixelOrientation{.rightToLeft = true, .bottomUp = true};
  if (degrees == 90 && !keepSize) return PixelOrientation{.transposed = true, .bottomUp = true};
  if (degrees == 270 && !keepSize) return PixelOrientation{.transposed = true, .rightToLeft = true};
  return std::nullopt;
}

// The first corner is truncated and the others are rounded outward, so the sizes at an angle and at
// its negative may differ by a pixel.
int ExtentOf(std::initializer_list<double> corners) {
  // For 100 x 100 at 45 degrees the x corners run from -20.7 to 120.7 and the first is about 50,
  // giving 121 + 21 = 142. In y the first corner is the lowest, -20.7, which is truncated to -20
  // and gives 141.
  double low = std::trunc(*corners.begin()), high = low;
  for (const double corner : std::span(corners).subspan(1)) {
    low = std::min(low, std::floor(corner));
    high = std::max(high, std::ceil(corner));
  }
  return Saturate<int>(high - low);
}

Size TurnedSize(Size size, float degrees) {
  // ExtentOf rounds outward, so a tiny change of a corner near a whole number adds or removes a
  // pixel. The float precision here is therefore part of the resulting size.
  const double cosine = float(std::cos(RadiansOf(degrees)));
  const double sine = float(std::sin(RadiansOf(degrees)));
  const double w = float(size.width) * 0.5f, h = float(size.height) * 0.5f;
  const auto turnedX = [&](double x, double y) { return x * cosine - y * sine + w; };
  const auto turnedY = [&](double x, double y) { return y * cosine + x * sine + h; };
  return {ExtentOf({turnedX(-w, -h), turnedX(w, -h), turnedX(w, h), turnedX(-w, h)}),
          ExtentOf({turnedY(-w, -h), turnedY(w, -h), turnedY(w, h), turnedY(-w, h)})};
}

// In 1/512: positive values are rounded, negative ones truncated.
int FixedPointOf(double value) {
  // The sine of 17 degrees is 149.69 / 512 and gives 150; that of -17 degrees gives -149, because
  // the difference to `whole` is then never positive.
  const int whole = int(value * 512);
  return whole + (value * 512 - whole > 0.5);
}

// Turns about the centre of the destination, which lies on the source at that centre plus `offset`.
struct RotationMapping {
  int cosine, sine;  // in 1/512, which makes 1/1024 pixel of distances in half pixels
  Size size;         // of the destination
  Point_struct offset;

  KERNEL_INLINE auto operator()(int x, int y) const {
    constexpr int kFraction = (1 << kRotationBits) - 1;
    const int64_t lastX = size.width - 1, lastY = size.height - 1;
    // Distances from the centre are doubled to stay whole when the centre falls between two
    // pixels: four columns give -3, -1, 1 and 3. Times 1/512 that makes 1/1024 pixel, and 512 *
    // lastX is the centre itself.
    const int64_t dx = 2 * int64_t{x} - lastX, dy = 2 * int64_t{y} - lastY;
    const int64_t startX = 512 * lastX + dx * cosine - dy * sine;
    const int64_t startY = 512 * lastY + dx * sine + dy * cosine;
    // Within a strip 32 bits are enough, whatever the size of the image.
    const uint32_t column = (startX >> kRotationBits) + offset.x;
    const uint32_t row = (startY >> kRotationBits) + offset.y;
    // Shift and mask split a negative position consistently: -1 becomes column -1 with fraction
    // 1023, so fractions stay within 0 to 1023 left of and above the source too.
    const int fx = startX & kFraction, fy = startY & kFraction;
    // One pixel to the right changes the doubled distance by 2, hence the doubled steps.
    return [=, stepX = 2 * cosine, stepY = 2 * sine](int i) {
      const int right = fx + i * stepX, down = fy + i * stepY;
      return SourcePosition{int32_t(column + (right >> kRotationBits)),
                            int32_t(row + (down >> kRotationBits)), right & kFraction,
                            down & kFraction};
    };
  }
};

// Halves go toward the source pixel that lies under destination pixel (0, 0) before the turn.
struct NearestRotationMapping {
  RotationMapping exact;

  KERNEL_INLINE auto operator()(int x, int y) const {
    return [line = exact(x, y), origin = exact.offset](int i) {
      // `zero` is where the unshifted position 0 lies. From there on a fraction of 512 stays and
      // 513 moves up; below it 512 already moves up. So 0.5 and -0.5 both end at `zero`.
      const auto nearest = [](int whole, int fraction, int zero) {
        return int32_t(uint32_t(whole) + (fraction + (whole < zero) > 512));
      };
      const SourcePosition at = line(i);
      return SourcePosition{nearest(at.column, at.fx, origin.x), nearest(at.row, at.fy, origin.y),
                            0, 0};
    };
  }
};

}  // namespace

Status RotateImpl(const GRImage_struct* source, GRImage_struct* destination, float degrees,
                  float greyFill, uint32_t colourFill, uint32_t interpolation, int32_t keepSize) {
  return StatusOf([&] {
    RequireGreyOrPacked(source);
    // Has to precede the reduction to one turn, which has no meaning for NaN or infinity.
    ThrowUnless(std::isfinite(degrees), kBadAngleRange);
    if (!keepSize) degrees = WithinOneTurn(degrees);

    const std::optional<PixelOrientation> exact = ExactTurn(degrees, keepSize);
    Size size{source->width, source->height};
    // Stays zero when the size is kept, as the centres then coincide.
    Point_struct offset{};
    // Only the overlays use this offset; ReorientPixels needs none.
    if (exact && exact->transposed) {
      size = {source->height, source->width};
      offset = {(source->width - size.width) / 2, (source->height - size.height) / 2};
    } else if (!exact && !keepSize) {
      // Centre of the source minus centre of the result, each halved on its own. 100 x 100 at 45
      // degrees becomes 142 x 141, and the offset is 49 - 70 = -21 both ways.
      size = TurnedSize(size, degrees);
      offset = {(source->width - 1) / 2 - (size.width - 1) / 2,
                (source->height - 1) / 2 - (size.height - 1) / 2};
    }

    RedrawSameType(source, destination, size.width, size.height, [&](GRImage_struct* target) {
      ThrowIfError(
          RotateAndDuplicateImOverlays(source, target, degrees, keepSize, offset.x, offset.y));
      if (exact) {
        ReorientPixels(source, target, *exact);
      } else {
        const RotationMapping mapping{FixedPointOf(std::cos(RadiansOf(degrees))),
                                      FixedPointOf(std::sin(RadiansOf(degrees))), size, offset};
        ForGreyOrPackedType(source->type, [&]<class P>(P) {
          const auto in = PixelsOf<P>(source);
          const auto out = WritablePixelsOf<P>(target);
          const auto fill = FillPixel<P>(greyFill, colourFill);
          // PickPixel goes with the mapping that has already rounded and returns zero fractions;
          // the blend needs the exact one.
          if (interpolation == 0) {
            ParallelWarp(in, out, NearestRotationMapping{mapping}, PickPixel{}, fill);
          } else {
            ParallelWarp(in, out, mapping, RotationBlend<P>{}, fill);
          }
        });
      }
    });
  });
}
