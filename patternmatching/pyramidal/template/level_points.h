// Chooses the points of a template level. A mask is a U8 image of the level's size, whose pixels
// other than 0 are left out. Failures are thrown.
#pragma once

#include "patternmatching/pyramidal/template/template_level.h"

namespace PatternMatching {

// Every pixel that the mask leaves free, without samples.
TemplateLevel SelectFreePixels(const GRImage_struct* mask);
// Those of them whose diagonal neighbours are free too.
TemplateLevel SelectInnerPixels(const GRImage_struct* mask);

// The `percentage`, 0 to 100, of strongest edge pixels among those above the noise whose diagonal
// neighbours are free too, without samples. The strongest stays even if it is noise, and on a tiny
// level all edge pixels do if they are few. With `automatic`, a level up to 2 keeps just what an
// automatic threshold passes, if that is exactly 3 % of it.
TemplateLevel SelectLevelFeatures(const GRImage_struct* image, const GRImage_struct* mask,
                                  int percentage, int level, bool automatic = true);

}  // namespace PatternMatching
