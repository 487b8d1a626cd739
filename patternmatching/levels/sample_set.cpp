/*
 * Prepares the pixels on which a template is matched: normalised values, first and second
 * derivatives, and sums of their products. TemplateGradientData normalises the whole template and
 * takes its first derivatives once. FillSampleSetDerivatives then samples the set's own points,
 * which gives the set its scale, and converts the template's derivatives to that scale. The sums
 * come last, since they read the finished vectors.
 */
#include "patternmatching/levels/sample_set.h"

#include <bit>
#include <numeric>

#include "geometry/sampling/lerp.h"
#include "platform/kernels/vector_sums.h"
#include "platform/services/images/convert.h"
#include "platform/services/images/pixel_types.h"

namespace PatternMatching {
namespace {

constexpr double kImageNorm = 256;
constexpr float kDerivativeScale = 0x1p-11f;  // over 8, and from that norm to the norm 1

// Returns the factor that was applied.
double Normalise(Plane<float> pixels) {
  // For the pixels {1, 3} the mean is 2 and the squares add up to 2, so they become about -181 and
  // 181. A flat image becomes all 0, with the factor 1.
  double sum = 0, squares = 0;
  for (int y = 0; y < pixels.height; ++y) {
    for (const float value : pixels.line(y)) sum += value;
  }
  const double mean = sum / (double(pixels.width) * pixels.height);
  for (int y = 0; y < pixels.height; ++y) {
    for (float& value : pixels.line(y)) {
      value = float(value - mean);
      squares += value * value;
    }
  }
  const double factor = squares > 0 ? kImageNorm / std::sqrt(squares) : 1;
  for (int y = 0; y < pixels.height; ++y) {
    for (float& value : pixels.line(y)) value = float(value * factor);
  }
  return factor;
}

// From the template's centre, scaled to at most a half.
PointFloat LeverOf(const TemplateGradientData& data, int x, int y) {
  // A longer side of 16 has the bit count 4, so its outermost lever is 7.5 / 16, or 0.47.
  const float unit = 1.f / float(int64_t{1} << data.bitCount);
  return {float(x - (data.width - 1) * 0.5) * unit, float(y - (data.height - 1) * 0.5) * unit};
}

template <class T>
T SampleBetweenPixels(Plane<const T> pixels, double x, double y) {
  // The next column and row are read below, so the last ones are excluded: at a width of 10, 8.9
  // is sampled but 9 gives 0. Written as a negation, the test also turns away NaN.
  if (!(x >= 0 && x < pixels.width - 1 && y >= 0 && y < pixels.height - 1)) return 0;
  const int column = int(x), row = int(y);
  const auto across = [&](int line) {
    return Lerp(pixels(column, line), pixels(column + 1, line), x - column);
  };
  return T(int(Lerp(across(row), across(row + 1), y - row)));
}

void ComputeSampleSetScalarProducts(TemplateSampleSet& set) {
  set.gxgx = DotProductF32(set.gx, set.gx);
  set.gxgy = DotProductF32(set.gx, set.gy);
  set.gygy = DotProductF32(set.gy, set.gy);
  set.rgx = DotProductF32(set.r, set.gx);
  set.rgy = DotProductF32(set.r, set.gy);
  set.rdotr = DotProductF32(set.r, set.r);
  set.inverseSquaredNorm = 1 / DotProductF32(set.values, set.values);
}

}  // namespace

// `bitCount` is computed from `width` and `height`, so these must stay declared before it. The 1
// keeps an empty image from giving -1, which would be a huge unsigned number.
TemplateGradientData::TemplateGradientData(const GRImage_struct* image)
    : width(image->width),
      height(image->height),
      bitCount(std::bit_width(unsigned(std::max({width, height, 1}) - 1))),
      normalised(OVRA_IMAGE_FLOAT, 0, 0, 1) {
  ThrowUnless(IsInteger(image->type), kTypeNotSupported);
  ThrowIfError(ConvertPixels(image, normalised));
  const Plane<float> p = WritablePixelsOf<PixelFloat32>(normalised);
  scale = Normalise(p) / kImageNorm;
  // Must follow the normalising, so that the border holds normalised pixels for the derivatives at
  // the edge.
  ThrowIfError(MirrorBorder(normalised));
  for (auto* vector : {&gx, &gy, &r}) vector->resize(size_t(width) * height);
  size_t i = 0;
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x, ++i) {
      const auto across = [&](int row) { return p(x + 1, row) - p(x - 1, row); };
      const auto down = [&](int column) { return p(column, y + 1) - p(column, y - 1); };
      gx[i] = (across(y - 1) + across(y) + across(y + 1)) * kDerivativeScale;
      gy[i] = (down(x - 1) + down(x) + down(x + 1)) * kDerivativeScale;
      const PointFloat lever = LeverOf(*this, x, y);
      // A small turn moves a pixel at right angles to its lever, hence the crossed product.
      r[i] = lever.x * gy[i] - lever.y * gx[i];
    }
  }
}

void FillSampleSetDerivatives(TemplateSampleSet& set, const TemplateGradientData& data,
                              const GRImage_struct* image, bool withRotation) {
  const size_t count = set.points.size();
  for (auto* vector : {&set.values, &set.gx, &set.gy, &set.dxx, &set.dxy, &set.dyy})
    vector->resize(count);
  for (auto* vector : {&set.r, &set.rx, &set.ry, &set.rr}) vector->resize(withRotation ? count : 0);
  const PointDouble centre{(data.width - 1) * 0.5, (data.height - 1) * 0.5};
  set.scale = SampleRotatedPointsNormalized(image, data.width, data.height, centre, 0, set.points,
                                            set.values);
  set.bitCount = data.bitCount;

  // The derivatives in `data` are on the scale of the whole template. If that is 0.01 and the
  // points alone give 0.02, they are doubled.
  const auto rescaled = [&](float value) { return float(float(value * set.scale) / data.scale); };
  const Plane<const float> p = PixelsOf<PixelFloat32>(data.normalised);
  const float unit = std::ldexp(1.f, -data.bitCount);
  for (size_t i = 0; i < count; ++i) {
    const auto [x, y] = set.points[i];
    const size_t pixel = size_t(y) * data.width + x;
    const float gx = data.gx[pixel], gy = data.gy[pixel];
    // Points on the template's edge are allowed, as the mirrored border supplies the neighbours
    // outside.
    const float dxx = (p(x - 1, y) - 2 * p(x, y) + p(x + 1, y)) * kDerivativeScale;
    const float dyy = (p(x, y - 1) - 2 * p(x, y) + p(x, y + 1)) * kDerivativeScale;
    const float dxy =
        (p(x + 1, y - 1) - p(x - 1, y - 1) + p(x - 1, y + 1) - p(x + 1, y + 1)) * kDerivativeScale;
    set.gx[i] = rescaled(gx);
    set.gy[i] = rescaled(gy);
    set.dxx[i] = rescaled(dxx);
    set.dxy[i] = rescaled(dxy);
    set.dyy[i] = rescaled(dyy);
    if (!withRotation) continue;
    const auto [u, v] = LeverOf(data, x, y);
    set.r[i] = rescaled(data.r[pixel]);
    // The terms with `unit` arise because the lever itself changes by `unit` from one pixel to the
    // next.
    set.rx[i] = rescaled(u * dxy - v * dxx + gy * unit);
    set.ry[i] = rescaled(u * dyy - v * dxy - gx * unit);
    set.rr[i] =
        rescaled(v * v * dxx - 2 * u * v * dxy + u * u * dyy - gy * v * unit - gx * u * unit);
  }
  ComputeSampleSetScalarProducts(set);
}

double SampleRotatedPointsNormalized(const GRImage_struct* image, int templateWidth,
                                     int templateHeight, PointDouble centre, double radians,
                                     std::span<const Point_struct> points,
                                     std::span<float> values) {
  const PointDouble own{(templateWidth - 1) * 0.5, (templateHeight - 1) * 0.5};
  const bool unmoved =
      std::max({std::abs(radians), std::abs(centre.x - own.x), std::abs(centre.y - own.y)}) <
      std::numeric_limits<double>::epsilon();
  const double sine = std::sin(radians), cosine = std::cos(radians);
  ForIntegerType(image->type, [&]<class P>(P) {
    const auto pixels = PixelsOf<P>(image);
    std::ranges::transform(points, values.begin(), [&](Point_struct point) -> float {
      if (unmoved) return pixels(point.x, point.y);
      const double dx = point.x - own.x, dy = point.y - own.y;
      // At a quarter turn, a point 1 to the right of the template's centre lands 1 row above
      // `centre`: its cosine of 0 adds nothing to x, and -sine adds -1 to y.
      return SampleBetweenPixels(pixels, cosine * dx + sine * dy + centre.x,
                                 -sine * dx + cosine * dy + centre.y);
    });
  });
  // Mean and norm run over all of `values`, so it must be exactly as long as `points`.
  const double mean = std::accumulate(values.begin(), values.end(), 0.0) / double(values.size());
  double squares = 0;
  for (float& value : values) {
    // Has to come before the value is centred, as it takes off the mean itself.
    squares += (value - mean) * (value - mean);
    value = float(value - mean);
  }
  const double factor = squares > 0 ? 1 / std::sqrt(squares) : 1;
  for (float& value : values) value = float(value * factor);
  return factor;
}

}  // namespace PatternMatching
