/*
 * Measures integer images (border mean, value range, bit depth) and makes the altered copies that
 * matchers work on. Turning starts from TurnBy, whose cosine and sine serve both TurnedSize and
 * the mapping in TurnedBack, so the box and its contents agree on the angle. The mapping runs
 * backwards, from a pixel of the box to a place in the source. No state outlives a call.
 */
#include "patternmatching/levels/work_images.h"

#include "operators/geometric/rotation_rules.h"
#include "operators/statistics/pixel_range.h"
#include "platform/services/regions/angles.h"

namespace PatternMatching {
namespace {

struct Turn {
  double cosine, sine;
};

// Quarter turns are exact.
Turn TurnBy(double degrees) {
  const double rest = WithinOneTurn(degrees), radians = ToRadians(rest);
  const Turn turn{std::cos(radians), std::sin(radians)};
  // Computed from radians, the cosine of 90 degrees is about 6e-17 instead of 0. Unrounded, such a
  // rest could push the ceil in TurnedSize up by a pixel.
  return std::fmod(rest, 90) == 0 ? Turn{std::round(turn.cosine), std::round(turn.sine)} : turn;
}

// Looks up the pixels of the bounding box in the source, and nothing beyond its outer centres.
struct TurnedBack {
  static constexpr int kBits = 22, kSpareBits = kBits - kRotationBits;
  static constexpr int kFraction = (1 << kRotationBits) - 1, kOutside = -8;

  KERNEL_INLINE auto operator()(int x, int y) const {
    const double dx = x - boxCentre.x, dy = y - boxCentre.y;
    const double u = dx * turn.cosine - dy * turn.sine, v = dx * turn.sine + dy * turn.cosine;
    const auto fixed = [](double value) { return RoundHalfAway(value * (1 << kBits)); };
    // Whole pixels go into left and top, so the fixed-point start holds a fraction below 1
    // whatever the image size. int() truncates towards zero and may leave that fraction negative;
    // the shifts below round down and correct it: u = -0.5 gives column centre.x - 1 and a
    // fraction of one half.
    const int left = centre.x + int(u), top = centre.y + int(v), half = 1 << (kSpareBits - 1);
    const int startX = fixed(u - int(u)) + half, startY = fixed(v - int(v)) + half;
    return [=, stepX = fixed(turn.cosine), stepY = fixed(turn.sine), end = last](int i) {
      const int px = (startX + i * stepX) >> kSpareBits, py = (startY + i * stepY) >> kSpareBits;
      const int column = left + (px >> kRotationBits), row = top + (py >> kRotationBits);
      const int fx = px & kFraction, fy = py & kFraction;
      // A right or lower neighbour is needed only where the fraction is not 0, so a position
      // exactly on the last column or row is still covered.
      const bool covered =
          (column >= 0) & (row >= 0) & (column + (fx > 0) <= end.x) & (row + (fy > 0) <= end.y);
      return SourcePosition{covered ? column : kOutside, row, fx, fy};
    };
  }

  Turn turn;
  Point_struct centre, boxCentre, last;
};

}  // namespace

SharedImage SharedCopyOf(const GRImage_struct* image) {
  if (!image) return nullptr;
  auto copy = std::make_shared<AutoGRImage>(image->type);
  ThrowIfError(DuplicateImage(image, *copy));
  return copy;
}

float ComputeBorderMean(const GRImage_struct* image) {
  if (!image) return 0;
  int64_t sum = 0;
  ForIntegerType(image->type, [&]<class P>(P) {
    const auto pixels = PixelsOf<P>(image);
    if (pixels.empty()) return;
    for (int x = 0; x < pixels.width; ++x) sum += pixels(x, 0) + pixels(x, pixels.height - 1);
    for (int y = 0; y < pixels.height; ++y) sum += pixels(0, y) + pixels(pixels.width - 1, y);
  });
  // The divisor counts the corners twice, as the sum does: 3 x 2 pixels of value 7 sum to 70, and
  // 70 / (6 + 4) is 7. The test for 0 also prevents 0 / 0 without pixels.
  return sum == 0 ? 0 : float(double(sum) / (2.0 * image->width + 2.0 * image->height));
}

int32_t GetImageValueRange(const GRImage_struct* image) {
  ThrowUnless(IsInteger(image->type), kTypeNotSupported);
  if (!HasPixels(image)) return 0;
  const auto [minimum, maximum] = PixelValueRangeOf(image);
  return int32_t(maximum - minimum);
}

int GetEffectiveBitDepth(const GRImage_struct* image) {
  ThrowUnless(IsInteger(image->type), kTypeNotSupported);
  if (image->type == OVRA_IMAGE_U8) return 8;
  const uint32_t depth = BitDepthOf(image);
  return depth == 0 || (depth == 15 && image->type == OVRA_IMAGE_I16) ? 16 : int(depth);
}

const GRImage_struct* Convert16BitDepthImage(int bitDepth, const GRImage_struct* source,
                                             std::optional<AutoGRImage>& work) {
  if (bitDepth != 16) return source;
  // This destroys the image that `work` held before, so `source` must not be that one. The
  // returned pointer is valid as long as `work` keeps the new image.
  work.emplace(source->type, source->width, source->height);
  ForPixelType<PixelI16, PixelU16>(source->type, [&]<class P>(P) {
    using T = ValueOf<P>;
    ParallelMapPixels(
        WritablePixelsOf<P>(*work), [](T value) { return T(value / 2); }, PixelsOf<P>(source));
  });
  return *work;
}

BoxSize TurnedSize(BoxSize size, double degrees) {
  const Turn turn = TurnBy(degrees);
  const auto side = [&](int along, int across) {
    // One less than the side is the distance between its outer pixel centres; the last 1 turns a
    // distance back into a count. 5 x 3 at 45 degrees gives 6 * 0.707 + 1 = 5.24, hence 6 x 6.
    return Saturate<int>(
        std::ceil((along - 1) * std::abs(turn.cosine) + (across - 1) * std::abs(turn.sine) + 1));
  };
  return {side(size.width, size.height), side(size.height, size.width)};
}

void RotateImageToBoundingBox(const GRImage_struct* source, GRImage_struct* destination,
                              double degrees, int32_t fill) {
  ForIntegerType(source->type, [&]<class P>(P) {
    ThrowUnless(HasPixels(source) && std::isfinite(degrees), kBadRegion);
    const Point_struct last{source->width - 1, source->height - 1};
    const auto [width, height] = TurnedSize({source->width, source->height}, degrees);
    ThrowIfError(ResizeImage(destination, width, height));
    const TurnedBack mapping{
        TurnBy(degrees), {last.x / 2, last.y / 2}, {(width - 1) / 2, (height - 1) / 2}, last};
    WarpRows(PixelsOf<P>(source), WritablePixelsOf<P>(destination), 0, height, mapping,
             RotationBlend<P>{}, ValueOf<P>(fill));
  });
}

void AppendForwardNeighbours(Point_struct from, Point_struct to, Point_struct first,
                             Point_struct last, std::vector<Point_struct>& points) {
  const auto append = [&](std::initializer_list<Point_struct> candidates) {
    for (const Point_struct p : candidates) {
      if (p.x >= first.x && p.x <= last.x && p.y >= first.y && p.y <= last.y) points.push_back(p);
    }
  };
  // Mirrors `from` at `to`: a step from (5, 5) to (6, 5) leads to (7, 4), (7, 5) and (7, 6), a
  // diagonal one to (6, 6) leads to (7, 6), (6, 7) and (7, 7). Without a step nothing is appended.
  const int x = 2 * to.x - from.x, y = 2 * to.y - from.y;
  if (x != to.x && y != to.y)
    append({{x, to.y}, {to.x, y}, {x, y}});
  else if (x != to.x)
    append({{x, y - 1}, {x, y}, {x, y + 1}});
  else if (y != to.y)
    append({{x - 1, y}, {x, y}, {x + 1, y}});
}

}  // namespace PatternMatching
