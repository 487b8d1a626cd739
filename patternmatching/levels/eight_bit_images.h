// The 8-bit images in which the sample-based learners and matchers work. Failures are thrown.
#pragma once

#include "platform/kernels/kernel.h"
#include "platform/services/images/images.h"

namespace PatternMatching {

inline void CheckMinimumTemplateSize(int width, int height) {
  ThrowUnless(width >= 8 && height >= 8, kTemplateTooSmall);
}

// Makes `destination`, a U8 image, of an I16 or U16 source; any other changes nothing. Pixels that
// span at most 255 and end at 255 are only limited. Otherwise the bit depth is brought to 8: signed
// pixels then have half the contrast, and 0 becomes 128.
void ConvertTo8BitByRange(const GRImage_struct* source, GRImage_struct* destination);

// Counts the inner pixels of a U8 image whose larger 3 x 3 Prewitt response, over 3, reaches the
// threshold; one below 1 is an eighth of the value range. `map` is empty or has the image's size:
// its inner pixels get that strength, or 0 where it is too small.
int ComputeEdgeStrengthMap(const GRImage_struct* image, int threshold, Plane<uint32_t> map = {});

}  // namespace PatternMatching
