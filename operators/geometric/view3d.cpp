#include "operators/geometric/view3d.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstdlib>
#include <span>

#include "operators/geometric/redraw.h"
#include "operators/geometric/symmetry.h"
#include "ovra/transforms.h"
#include "platform/services/regions/angles.h"

namespace {

constexpr int kMaxBarHeight = 256;
constexpr View3DAppearance kDefaultAppearance{
    .alpha = 30, .beta = 30, .border = 20, .background = 85, .plane = OVRA_VIEW3D_MAGNITUDE};

// NaN gives the flattest angle.
float LimitedAngle(float degrees) { return Limited(degrees, 15.f, 45.f); }

struct Axis {
  explicit Axis(double radians)
      : cosine(float(std::cos(radians))), sine(float(std::sin(radians))) {}
  float cosine, sine;
};

// The grid has the axes u, to the right and toward the viewer, and v, to the right and away.
struct Relief {
  int width, height;  // of the source
  uint32_t direction;
  int reduction, maxHeight, border;
  float alpha, beta;

  bool IsSideways() const { return direction != 0 && direction != 2; }
  int SideAlongU() const { return IsSideways() ? height : width; }
  int SideAlongV() const { return IsSideways() ? width : height; }
  // From one pixel of a bar to the next, in 1/256 grey level.
  int GreyStep() const { return 65536 / maxHeight; }

  // These angles are in single precision and those of DrawBars in double: the size depends on it.
  Point_struct OutputSize(bool hasDownwardBars) const {
    const Axis first(alpha / 57.29578f), second(beta / 57.29578f);
    const float u = float(SideAlongU()) / float(reduction);
    const float v = float(SideAlongV()) / float(reduction);
    const int64_t across = int64_t(first.cosine * u + second.cosine * v);
    const int64_t down = int64_t(first.sine * u + second.sine * v) + maxHeight;
    return {Saturate<int>(across + across % 2 + 2 * border),
            Saturate<int>(down + down % 2 + 2 * border + (hasDownwardBars ? maxHeight : 0))};
  }

  Point_struct SourcePoint(int u, int v) const {
    const int row = IsSideways() ? u : height / reduction - 1 - v;
    const Point_struct point{(IsSideways() ? v : u) * reduction, row * reduction};
    const bool halfTurned = direction == 1 || direction == 2;
    return halfTurned ? Point_struct{width - 1 - point.x, height - 1 - point.y} : point;
  }
};

// The greys of the tallest upward bar and, from the same black foot, of the tallest downward one.
class BarGreys {
 public:
  explicit BarGreys(const Relief& relief) : tallest_(relief.maxHeight - 1) {
    for (int k = -tallest_; k <= tallest_; ++k)
      greys_[tallest_ + k] = uint8_t(std::abs(k) * relief.GreyStep() >> 8);
  }

  // Up for a positive height and down for a negative one; cut at the ends of the column.
  void DrawSignedColumn(std::span<uint8_t> column, int foot, int height) const {
    const int tip = foot - std::clamp(height, -tallest_, tallest_);
    const int top = std::max(std::min(foot, tip), 0);
    const int end = std::min(std::max(foot, tip) + 1, int(column.size()));
    if (top < end) std::copy_n(&greys_[tallest_ + top - foot], end - top, &column[top]);
  }

 private:
  int tallest_;
  std::array<uint8_t, 2 * kMaxBarHeight - 1> greys_;
};

// Far bars first, so that near ones cover them. Each row of `columns` is a column of the view.
template <class HeightAt>
void DrawBars(const Relief& relief, Plane<uint8_t> columns, HeightAt heightAt) {
  const Axis first(relief.alpha / kDecimalDegreesPerRadian),
      second(relief.beta / kDecimalDegreesPerRadian);
  const int countU = relief.SideAlongU() / relief.reduction;
  const int countV = relief.SideAlongV() / relief.reduction;
  const int base = int(float(countV) * second.sine) + relief.border + relief.maxHeight;
  const BarGreys greys(relief);
  for (int v = countV - 1; v >= 0; --v) {
    for (int u = 0; u < countU; ++u) {
      const int x = relief.border + int(float(u) * first.cosine + float(v) * second.cosine);
      const int foot = base + int(float(u) * first.sine - float(v) * second.sine);
      // Without a border the outermost bars can stand a pixel outside the view.
      if (x < columns.height)
        greys.DrawSignedColumn(columns.line(x), foot, heightAt(relief.SourcePoint(u, v)));
    }
  }
}

void DrawGreyBars(const Relief& relief, Plane<const uint8_t> in, Plane<uint8_t> columns) {
  std::array<int, 256> heights;
  for (int grey = 0; grey < 256; ++grey) heights[grey] = grey * 256 / relief.GreyStep();
  DrawBars(relief, columns, [&](Point_struct at) { return heights[in(at.x, at.y)]; });
}

// The divisor that brings the spectrum of an image of this size to about the range of grey levels.
double ComplexDisplayScale(int width, int height) {
  const double side = double(std::bit_floor(std::max((uint32_t(width) + height) / 32, 1u)));
  return 2 * side * side;
}

double GreyLevelOf(Complex_struct pixel, uint32_t plane, double scale) {
  const double real = pixel.real, imaginary = pixel.imaginary;
  switch (plane) {
    case OVRA_VIEW3D_REAL:
      return real / scale;
    case OVRA_VIEW3D_IMAGINARY:
      return imaginary / scale;
    case OVRA_VIEW3D_MAGNITUDE:
      return std::sqrt(real * real + imaginary * imaginary) / scale;
    case OVRA_VIEW3D_PHASE:
      return std::abs(real) < 1e-10 ? 90 : std::atan(imaginary / real) * kDecimalDegreesPerRadian;
  }
  return 0;
}

// Reads with opposite quadrants exchanged; the last column or row of an odd size stays.
void DrawComplexBars(const Relief& relief, Plane<const Complex_struct> in, uint32_t plane,
                     Plane<uint8_t> columns) {
  const double scale = ComplexDisplayScale(in.width, in.height);
  const auto opposite = [](int i, int half) { return i < half ? i + half : i - half; };
  DrawBars(relief, columns, [&](Point_struct at) {
    if (at.x < in.width / 2 * 2 && at.y < in.height / 2 * 2)
      at = {opposite(at.x, in.width / 2), opposite(at.y, in.height / 2)};
    return Saturate<int>(GreyLevelOf(in(at.x, at.y), plane, scale) * 256 / relief.GreyStep());
  });
}

}  // namespace

Status View3DImpl(const GRImage_struct* source, GRImage_struct* destination, int32_t sizeReduction,
                  int32_t maxHeight, uint32_t direction, const View3DAppearance* appearance) {
  return StatusOf([&] {
    ThrowUnless(source && destination, kNotAnImage);
    ThrowUnless(destination != source || source->type == OVRA_IMAGE_U8, kTypesDiffer);
    const View3DAppearance look = appearance ? *appearance : kDefaultAppearance;
    const Relief relief{
        .width = source->width,
        .height = source->height,
        .direction = direction,
        .reduction = std::max(1, std::min({sizeReduction, source->width / 8, source->height / 8})),
        .maxHeight = std::clamp(maxHeight, 2, kMaxBarHeight),
        .border = std::clamp(look.border, 0, 64),
        .alpha = LimitedAngle(look.alpha),
        .beta = LimitedAngle(look.beta)};
    const bool isComplex = source->type == OVRA_IMAGE_COMPLEX;
    const bool isSigned = look.plane <= OVRA_VIEW3D_PHASE && look.plane != OVRA_VIEW3D_MAGNITUDE;
    const Point_struct size = relief.OutputSize(isComplex && isSigned);

    Redraw(source, destination, size.x, size.y, [&](GRImage_struct* target) {
      ThrowUnless(isComplex || source->type == OVRA_IMAGE_U8, kTypeNotSupported);
      ThrowUnless(target->type == OVRA_IMAGE_U8, kTypeNotSupported);
      const uint8_t background = Saturate<uint8_t>(look.background);
      if (direction > 3) return ThrowIfError(FillImage(target, &background));

      // Drawn on its side, where a bar is one run of bytes.
      const AutoGRImage transposed(OVRA_IMAGE_U8, size.y, size.x);
      ThrowIfError(FillImage(transposed, &background));
      const auto columns = WritablePixelsOf<PixelU8>(transposed);
      if (isComplex) {
        DrawComplexBars(relief, PixelsOf<PixelComplex>(source), look.plane, columns);
      } else {
        DrawGreyBars(relief, PixelsOf<PixelU8>(source), columns);
      }
      ReorientPixels(transposed, target, {.transposed = true});
    });
    InvalidateCalibrationAndOverlays(destination);
  });
}
