// Corners of the structure tensor: found on the top level of a pyramid and followed down.
#include <bit>

#include "geometry/points.h"
#include "keypoints/detection/search_window.h"
#include "keypoints/detection/structure_tensor.h"
#include "operators/geometric/scaling.h"
#include "patternmatching/levels/pyramid.h"
#include "platform/services/regions/raster.h"
#include "platform/services/regions/rectangles.h"

namespace Detection {
namespace {

using PatternMatching::ImagePyramid;

// Turns a measure into a strength, which is at least 1 and grows in step with the contrast: it is
// (measure / 2^log2Unit)^power at powers of two, and linear in the logarithm between them.
struct StrengthScale {
  double log2Unit, power;

  // The units are 131.25 and 6.25.
  static StrengthScale Of(CornerResponse_enum measure) {
    return measure == OVRA_CORNER_HARRIS ? StrengthScale{7.036173612553485, 0.25}
                                         : StrengthScale{2.643856189774725, 0.5};
  }

  double Normalize(double response) const {
    const double exponent = (std::log(response) / std::log(2.0) - log2Unit) * power;
    if (!(exponent > 0)) return 1;
    const double whole = std::floor(exponent), base = std::ldexp(1.0, int(whole));
    return base + (exponent - whole) * base;
  }

  // No positive response up to this one has a strength above `threshold`.
  float FloorFor(double threshold) const {
    constexpr double kMostAboveThePower = 1.07;
    if (threshold < 1) return 0;
    return float(std::exp2(log2Unit) * std::pow(threshold / kMostAboveThePower, 1 / power));
  }
};

// Where a corner of the top level lies on level 0, unless it fades on the way.
std::optional<PointDouble> FollowDown(const ImagePyramid& pyramid, CornerResponse_enum measure,
                                      Corner corner) {
  constexpr double kFaded = 0.05;
  for (int level = pyramid.top() - 1; level >= 0; --level) {
    const PointDouble expected = 2 * corner.position;
    auto found = FindTensorMaximumNear(pyramid[level], measure, NearestPixel(expected));
    if (!found) return std::nullopt;
    const PointDouble shift = found->position - expected;
    if (std::abs(shift.x) >= 0.5 || std::abs(shift.y) >= 0.5)
      found = FindTensorMaximumNear(pyramid[level], measure, NearestPixel(found->position));
    if (!found || StrengthScale::Of(measure).Normalize(found->strength) <= kFaded * corner.strength)
      return std::nullopt;
    corner.position = found->position;
  }
  return corner.position;
}

Corners CoarseToFine(const ImagePyramid& pyramid, const CornerDetectionOptions_struct& options) {
  constexpr size_t kWorkPerLevel = 4096;
  const auto measure = CornerResponse_enum(options.response);
  const StrengthScale scale = StrengthScale::Of(measure);
  const Corners maxima = FindTensorMaxima(pyramid[pyramid.top()], measure, options.windowSize,
                                          scale.FloorFor(options.threshold));
  return SearchInBands(int(maxima.size()), kWorkPerLevel * pyramid.top(), [&](int begin, int end) {
    Corners corners;
    for (int i = begin; i < end; ++i) {
      const double strength = scale.Normalize(maxima[i].strength);
      if (!(strength > options.threshold)) continue;
      if (const auto position = FollowDown(pyramid, measure, {maxima[i].position, strength}))
        corners.push_back({*position, strength});
    }
    return corners;
  });
}

// The last level on which the shorter side has at least 16 pixels, or 0.
uint32_t HighestLevel(const GRImage_struct* image) {
  return std::bit_width(uint32_t(std::min(image->width, image->height)) / 32);
}

}  // namespace

Corners DetectTensorCorners(const GRImage_struct* image, const ROI_struct* roi,
                            const CornerDetectionOptions_struct& options, uint32_t pyramidLevels) {
  const RectBounds window = SearchWindow(image, roi, /*inset=*/1);
  ThrowUnless(IsGrey(image->type), kTypeNotSupported);
  ThrowUnless(options.windowSize == 3 || options.windowSize == 5 || options.windowSize == 7,
              kCornerBadWindowSize);
  Corners corners;
  if (options.response == OVRA_CORNER_HARRIS || options.response == OVRA_CORNER_DET_OVER_TRACE) {
    const AutoGRImage part(image->type);
    const bool whole = GetROIContourCount(roi) == 0;
    if (!whole && !IsEmpty(window)) ThrowIfError(ExtractImageWithOverlays(image, part, window));
    const int top = int(std::min(pyramidLevels, HighestLevel(image)));
    corners = CoarseToFine(ImagePyramid(whole ? image : part.get(), nullptr, top), options);
  }
  LeaveSearchWindow(window, roi, corners);
  return corners;
}

}  // namespace Detection
