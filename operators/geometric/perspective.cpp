/*
 * Derives the matrix that takes a rectangle to a quadrangle, and warps images with such a matrix.
 * The warp works backwards: CheckedInverse turns the matrix round, WarpMapping finds the source
 * position of a result pixel, and PickPixel, LinearRule or CatmullRomRule makes the value from the
 * pixels there. WarpPixels chooses the pair and ParallelWarp runs it over the image. Positions
 * count from pixel centres, so the last column of an image is its width less 1.
 */
#include "operators/geometric/perspective.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <optional>

#include "frame/objects/image_holder.h"
#include "geometry/fits/projection.h"
#include "geometry/points.h"
#include "geometry/solvers/matrix.h"
#include "operators/geometric/redraw.h"
#include "platform/services/regions/roi_shapes.h"

namespace {

using Quadrangle = std::array<PointDouble, 4>;

// Walks round the corners and counts the turns to either side. Both directions of travel pass, so
// mirrored shapes are allowed. Three corners in a line give a turn of 0 and fail, as does a
// crossed outline with two turns each way.
bool IsConvex(const Quadrangle& corners) {
  int left = 0, right = 0;
  for (int i = 0; i < 4; ++i) {
    const PointDouble corner = corners[(i + 1) % 4];
    const double turn = Cross(corner - corners[i], corners[(i + 2) % 4] - corner);
    left += turn < 0;
    right += turn > 0;
  }
  return left == 4 || right == 4;
}

// Reads the first contour alone. A rotated rectangle is accepted if its fifth word is 0, and then
// counts as a plain one.
RectBounds RectangleOf(const ROI_struct* roi) {
  ThrowUnless(GetROIContourCount(roi) > 0, kBadRegion);
  const ROIContour_struct* contour = roi->first;
  const bool rotated = contour->kind == OVRA_CONTOUR_ROTATED_RECT;
  ThrowUnless(rotated || contour->kind == OVRA_CONTOUR_RECT, kBadRegion);
  ThrowIfError(ValidateROIContour(contour, /*strict=*/true));
  const auto words = ContourWords(contour);
  ThrowUnless(!rotated || words[4] == 0, kBadRegion);
  return {words[0], words[1], words[2], words[3]};
}

Quadrangle QuadrangleOf(const ROI_struct* roi) {
  ThrowUnless(GetROIContourCount(roi) > 0, kBadRegion);
  const ROIContour_struct* contour = roi->first;
  // Four corners and the closing point.
  ThrowUnless(contour->kind == OVRA_CONTOUR_POLYGON && ContourWords(contour).size() == 10,
              kBadRegion);
  Quadrangle corners;
  std::ranges::transform(ContourPoints(contour).first(4), corners.begin(), PixelCentre);
  return corners;
}

// Takes (0,0), (1,0), (1,1) and (0,1) to p[0] to p[3]. The corners must have passed IsConvex:
// Cross(a, b) is the turn at p[2] and would be 0 for corners in a line. For a parallelogram the
// skew is 0, so g and k vanish and the matrix is affine.
ProjectiveMatrix FromUnitSquare(const Quadrangle& p) {
  const PointDouble a = p[1] - p[2], b = p[3] - p[2], skew = p[0] - p[1] + p[2] - p[3];
  const double g = Cross(skew, b) / Cross(a, b), k = Cross(a, skew) / Cross(a, b);
  const PointDouble across = p[1] - p[0] + g * p[1], down = p[3] - p[0] + k * p[3];
  return {across.x, down.x, p[0].x, across.y, down.y, p[0].y, g, k, 1};
}

ProjectiveMatrix CheckedInverse(const double* coefficients, const ImageInfo* source) {
  ThrowUnless(coefficients[8] != 0, kNoSolution);
  ProjectiveMatrix matrix;  // with w = 1 at the origin, so that its products stay in range
  for (int i = 0; i < 9; ++i) matrix[i] = coefficients[i] / coefficients[8];

  // At least 1, so that an image one pixel wide or high still spans an area; otherwise IsConvex
  // would refuse it.
  const double right = std::max(source->width - 1, 1), bottom = std::max(source->height - 1, 1);
  Quadrangle corners{{{0, 0}, {right, 0}, {right, bottom}, {0, bottom}}};
  for (PointDouble& corner : corners) {
    // The divisor is linear in x and y. If it is positive at the four corners, it is positive over
    // the whole image and no pixel is thrown to infinity.
    ThrowUnless(matrix[6] * corner.x + matrix[7] * corner.y + 1 > 0, kNoSolution);
    corner = Project(matrix, corner);
  }
  // The inversion works in place, so the corners had to be projected before it.
  ThrowUnless(IsConvex(corners) && InvertMatrix3x3({matrix.data(), 3, 3}) != 0, kNoSolution);
  return matrix;
}

// Fractions are in 1/65536 pixel. Rounding to them keeps the edge pixels that the last bits of the
// matrix would lose.
template <bool kToNearest>
struct WarpMapping {
  ProjectiveMatrix inverse;
  double lastColumn, lastRow;

  // Returns a function of the offset within a run of pixels. It holds its own copy of the mapping
  // and does not depend on this object's lifetime.
  KERNEL_INLINE auto operator()(int left, int row) const {
    return [*this, left, row](int i) {
      // After this is added, the low bits of a double are the number with 16 bits of fraction.
      constexpr double kZero = 0x1.8p36, kNowhere = kZero - 8;
      const double column = left + i;
      const auto line = [&](int k) {
        return inverse[k] * column + (inverse[k + 1] * row + inverse[k + 2]);
      };
      const double scale = 1 / line(6);  // Project, with one division
      // For a position of 2.25 the low bits become 0x24000: the whole part 2 above 16 bits of
      // fraction, 0x4000.
      const double x = line(0) * scale + kZero, y = line(3) * scale + kZero;
      const auto fixed = [](double position, double last) {
        // The test follows the rounding, so a position a hair below 0 counts as 0. NaN fails both
        // comparisons and goes to kNowhere, which reads as pixel -8, beyond the reach of four
        // taps. The single & avoids a branch.
        const double kept = (position >= kZero) & (position <= kZero + last) ? position : kNowhere;
        // Half a pixel is added after the range test, so 2.5 picks pixel 3 while the last column
        // still picks itself.
        return std::bit_cast<uint64_t>(kept) + (kToNearest ? 0x8000 : 0);
      };
      const uint64_t across = fixed(x, lastColumn), down = fixed(y, lastRow);
      return SourcePosition{int32_t(across >> 16), int32_t(down >> 16), int32_t(across) & 0xFFFF,
                            int32_t(down) & 0xFFFF};
    };
  }
};

KERNEL_INLINE float WeightOf(int fraction) { return float(fraction) * 0x1p-16f; }

template <class T>
KERNEL_INLINE T Rounded(float value) {
  return std::is_integral_v<T> ? Saturate<T>(value + 0.5f) : T(value);
}

// Exactly on a pixel, an infinity or NaN beside it must not count. Selects without a branch.
KERNEL_INLINE float UnlessOnPixel(float mixed, float pixel, int fraction) {
  // A mask of all ones when the fraction is 0. Without it, an infinite neighbour times a weight of
  // 0 would give NaN.
  const uint32_t onPixel = -uint32_t(fraction == 0);
  return std::bit_cast<float>((std::bit_cast<uint32_t>(pixel) & onPixel) |
                              (std::bit_cast<uint32_t>(mixed) & ~onPixel));
}

struct LinearRule {
  static constexpr int kTaps = 2;

  template <class T>
  KERNEL_INLINE T operator()(const WarpCell<T, 2>& cell, int fx, int fy) const {
    const auto [a, b, c, d] = CornersOf(cell);
    if constexpr (sizeof(T) == 1) {
      // Each mix adds 8 bits of scale, so two give 16. Halfway between 10 and 20 the first gives
      // 3840 and the second 983040; adding 0x8000 and shifting by 16 leaves 15.
      const auto mix = [](int from, int to, int t) { return (from << 8) + (to - from) * (t >> 8); };
      return T((mix(mix(a, b, fx), mix(c, d, fx), fy) + 0x8000) >> 16);
    } else if constexpr (sizeof(T) == 2) {
      const auto mix = [](float from, float to, int t) { return from + (to - from) * WeightOf(t); };
      return Rounded<T>(mix(mix(int(a), int(b), fx), mix(int(c), int(d), fx), fy));
    } else {
      const auto mix = [](float from, float to, int t) {
        return UnlessOnPixel(from + (to - from) * WeightOf(t), from, t);
      };
      return mix(mix(a, b, fx), mix(c, d, fx), fy);
    }
  }
};

struct CatmullRomRule {
  static constexpr int kTaps = 4;

  template <class T>
  KERNEL_INLINE T operator()(const WarpCell<T, 4>& cell, int fx, int fy) const {
    const auto mix = [](float a, float b, float c, float d, int fraction) {
      const float t = WeightOf(fraction), u = 1 - t;
      // Written as differences from b, so equal neighbours give exactly b. Halfway, the weights
      // are -1/16, 9/16, 9/16 and -1/16. The result may overshoot: 0, 255, 255, 0 gives about 287,
      // which Rounded has to limit.
      const float mixed = b + (c - b) * (t * (0.5f + t * (2 - 1.5f * t))) -
                          ((a - b) * u + (d - b) * t) * (0.5f * t * u);
      return std::is_integral_v<T> ? mixed : UnlessOnPixel(mixed, b, fraction);
    };
    const auto along = [&](const T(&row)[4]) { return mix(row[0], row[1], row[2], row[3], fx); };
    return Rounded<T>(
        mix(along(cell.at[0]), along(cell.at[1]), along(cell.at[2]), along(cell.at[3]), fy));
  }
};

int CheckedMethod(int32_t interpolation) {
  // The edge bit is taken off first, so that it does not turn a known method into an unknown one.
  const int method = interpolation & ~kWarpSmoothEdge;
  ThrowUnless(method == kWarpNearest || method == kWarpLinear || method == kWarpCubic ||
                  method == kWarpCatmullRom,
              kBadInterpolation);
  return method;
}

template <class T>
void WarpPixels(Plane<const T> in, Plane<T> out, const ProjectiveMatrix& inverse, int method,
                T fill) {
  const double lastColumn = in.width - 1, lastRow = in.height - 1;
  const WarpMapping<false> mapping{inverse, lastColumn, lastRow};
  if (method == kWarpNearest) {
    // PickPixel needs the mapping that rounds to the nearest pixel; the rules that mix need the
    // true fraction. The last branch serves both kWarpCubic and kWarpCatmullRom.
    ParallelWarp(in, out, WarpMapping<true>{inverse, lastColumn, lastRow}, PickPixel{}, fill);
  } else if (method == kWarpLinear) {
    ParallelWarp(in, out, mapping, LinearRule{}, fill);
  } else {
    ParallelWarp(in, out, mapping, CatmullRomRule{}, fill);
  }
}

}  // namespace

Status GetPerspectiveTransformImpl(const ROI_struct* rectangle, const ROI_struct* quadrangle,
                                   TypedArray2D<double>& coefficients) {
  return StatusOf([&] {
    const RectBounds box = RectangleOf(rectangle);
    const Quadrangle corners = QuadrangleOf(quadrangle);
    // Distances run from the first to the last pixel centre, with right and bottom exclusive: left
    // 10 and right 20 give 9.
    const double across = box.right - 1.0 - box.left, down = box.bottom - 1.0 - box.top;
    ThrowUnless(box.left >= 0 && box.top >= 0 && across >= 0 && down >= 0, kBadRegion);
    // The order decides the status: a rectangle one pixel wide with a bad quadrangle reports the
    // quadrangle.
    ThrowUnless(IsConvex(corners), kGeneralFailure);
    ThrowUnless(across > 0 && down > 0, kBadRegion);

    ProjectiveMatrix matrix = FromUnitSquare(corners);
    // Puts the step from the rectangle to the unit square in front of the matrix. The third column
    // needs the first two already divided. Its last cell may no longer be 1, which CheckedInverse
    // evens out.
    for (int k = 0; k < 9; k += 3) {
      matrix[k] /= across;
      matrix[k + 1] /= down;
      matrix[k + 2] -= matrix[k] * box.left + matrix[k + 1] * box.top;
    }
    coefficients.AssignFrom(matrix.data(), 3, 3);
  });
}

Status PerspectiveWarpImpl(const GRImage_struct* source, GRImage_struct* destination,
                           const TypedArray2D<double>& coefficients, int32_t interpolation, int32_t,
                           float fill) {
  return StatusOf([&] {
    ThrowUnless(source && destination, kNotAnImage);
    ThrowUnless(destination->type == source->type, kTypesDiffer);
    ThrowUnless(coefficients.size() >= 9, kBadWindowSize);
    ForPixelType<PixelU8, PixelU16, PixelFloat32>(source->type, [&]<class P>(P) {
      // Sizing comes before the checks on method and matrix, so a failed warp still has a
      // destination of the right size to fill.
      ThrowIfError(ResizeImage(destination, source->width, source->height));
      TakeBitDepth(source, destination);
      const auto fillPixel = FillPixel<P>(fill, 0);
      // Failures are caught here so that the fill below can run, and are thrown again after it.
      // When source and destination are the same image the fill is left out, which keeps the
      // input.
      const Status status = StatusOf([&] {
        ThrowUnless(HasPixels(source), kGeneralFailure);
        const int method = CheckedMethod(interpolation);
        const ProjectiveMatrix inverse = CheckedInverse(coefficients.data(), source);

        // A warp reads source pixels in any order and cannot write over them. The spare must live
        // until WarpPixels is done, since the input may lie in it.
        std::optional<AutoGRImage> spare;
        const auto in = PixelsOf<P>(ApartFrom(destination, source, spare));
        WarpPixels(in, WritablePixelsOf<P>(destination), inverse, method, fillPixel);
      });
      // An earlier picture must not pass for the result.
      if (status != kSuccess && destination != source) (void)FillImage(destination, &fillPixel);
      ThrowIfError(status);
    });
  });
}
