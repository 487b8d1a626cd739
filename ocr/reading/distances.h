// How far the masks of a character lie from those of a trained one.
#pragma once

#include "ocr/reading/masks.h"

namespace Ocr {

// Each adds up the groups of 1, 2 or 4 neighbouring samples in which any bit differs.
enum class Measure {
  kPlain,    // with a mild stress on the ends and the middle of each line
  kOutline,  // with a strong one
  kShape,    // of pairs of lines, with a stress on the first and middle rows and the last columns
};

// `featureMode` is an OcrFeatureMode_enum.
int Distance(const Masks& character, const Masks& trained, int featureMode, Measure measure);

}  // namespace Ocr
