/*
 * Brings 16-bit images down to 8 bits and measures edge strength on 8-bit ones. The conversion
 * first reads the value range, which decides between plain limiting and scaling, and then maps the
 * pixels by one function. The two functions share no state.
 */
#include "patternmatching/levels/eight_bit_images.h"

#include "frame/objects/image_holder.h"
#include "frame/parallel.h"
#include "operators/statistics/pixel_range.h"
#include "patternmatching/levels/work_images.h"
#include "platform/services/images/pixel_types.h"

namespace PatternMatching {

void ConvertTo8BitByRange(const GRImage_struct* source, GRImage_struct* destination) {
  if (!IsOneOf<PixelI16, PixelU16>(source->type)) return;
  const auto [least, greatest] = PixelValueRangeOf(source);
  const uint32_t depth = BitDepthOf(source);
  const int surplus = (depth == 0 || depth > 16 ? 16 : int(depth)) - 8;
  const bool scales = surplus >= 0 && (greatest > 255 || greatest - least > 255);
  const bool centres = scales && source->type == OVRA_IMAGE_I16;
  // A 12-bit U16 image has the surplus 4 and the factor 1/16, so 4095 becomes 255. For a 16-bit
  // I16 image the factor is 1/512, and 32767 becomes 63 + 128 = 191.
  const float factor = scales ? std::ldexp(1.f, -surplus - centres) : 1;
  const auto narrow = [factor, zero = centres ? 128 : 0](auto value) {
    return Saturate<uint8_t>(int(value * factor) + zero);
  };
  PrepareDestination(source, destination);
  ForPixelType<PixelI16, PixelU16>(source->type, [&]<class P>(P) {
    ParallelMapPixels(WritablePixelsOf<PixelU8>(destination), narrow, PixelsOf<P>(source));
  });
}

int ComputeEdgeStrengthMap(const GRImage_struct* image, int threshold, Plane<uint32_t> map) {
  // A range below 8 gives 0 here, which every inner pixel reaches.
  if (threshold < 1) threshold = GetImageValueRange(image) / 8;
  const Plane<const uint8_t> p = PixelsOf<PixelU8>(image);
  int count = 0;
  for (int y = 1; y < p.height - 1; ++y) {
    for (int x = 1; x < p.width - 1; ++x) {
      const int falling = p(x + 1, y + 1) - p(x - 1, y - 1),
                rising = p(x + 1, y - 1) - p(x - 1, y + 1);
      const int gx = falling + rising + p(x + 1, y) - p(x - 1, y),
                gy = falling - rising + p(x, y + 1) - p(x, y - 1);
      // Each response sums three differences of at most 255, so the strength stays within 0 to
      // 255.
      const int strength = std::max(std::abs(gx), std::abs(gy)) / 3;
      count += strength >= threshold;
      if (!map.empty()) map(x, y) = strength >= threshold ? strength : 0;
    }
  }
  return count;
}

}  // namespace PatternMatching
