/*
 * Changes grey levels by simple rules. Brightness, contrast and gamma are worked out once for the
 * 256 levels and applied as a lookup table, while inversion subtracts each pixel from the sum of
 * the two ends of a range.
 */
#include "operators/levels/grey_corrections.h"

#include <cmath>

#include "operators/levels/lookup.h"
#include "operators/pixelwise/masked_transform.h"
#include "operators/statistics/pixel_range.h"
#include "platform/services/regions/angles.h"

// The line passes through the brightness at 128. Gamma bends it between its own two ends, which
// stay where they are if gamma is positive: with a gamma of 2 and the other defaults, 128 becomes
// (128 / 255)^2 * 255 = 64.25, stored as 64.
std::array<int16_t, 256> BuildBCGTable(const BCGParameters& parameters) {
  const double slope = std::tan(ToRadians(parameters.contrast));
  const auto line = [&](int k) { return (k - 128) * slope + parameters.brightness; };
  const double low = std::min(line(0), line(255)), span = std::max(line(0), line(255)) - low;
  std::array<int16_t, 256> table;
  for (int k = 0; k < 256; ++k) {
    const double rise = line(k) - low;
    // A flat line has a span of 0, which must not be divided by.
    const double bent = span > 0 ? std::pow(rise / span, double{parameters.gamma}) * span : 0;
    table[k] = rise == 0 && parameters.gamma < 0 ? 255 : Saturate<uint8_t>(bent + low + 0.5);
  }
  return table;
}

Status BCGLookupImpl(const GRImage_struct* source, const GRImage_struct* mask,
                     GRImage_struct* destination, const BCGParameters& parameters) {
  if (source->type != OVRA_IMAGE_U8) return kTypeNotSupported;
  return LookupImageCore(source, mask, destination, BuildBCGTable(parameters));
}

Status InverseImpl(const GRImage_struct* source, const GRImage_struct* mask,
                   GRImage_struct* destination) {
  if (destination->type != source->type) return kTypesDiffer;
  return StatusOf([&] {
    ForGreyType(source->type, [&]<class P>(P) {
      using T = ValueOf<P>;
      constexpr bool kFullScale = P::kType == OVRA_IMAGE_U8;
      // U8 goes on even if the mask misses, since it needs no range from the source.
      if (!kFullScale && MissesImage(mask, source)) return;
      // The record has no mask, so pixels outside the mask count for the range too.
      const auto [low, high] = OutputRangeOf(RecordOf({}, source, nullptr, nullptr));
      // In I16, -30000 and -20000 add up to 15536 after wrapping; 15536 + 30000 wraps to -20000,
      // as it should.
      const T sum = T(T(low) + T(high));  // may wrap around; the difference wraps back
      const auto reflect = [&](const PixelOperationRecord& record) {
        MapUnderMask<T>(record, [sum](T pixel) { return T(sum - pixel); });
      };
      TransformUnderMask(source, mask, destination, reflect);
    });
  });
}
