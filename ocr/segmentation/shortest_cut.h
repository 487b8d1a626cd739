// Parts touching characters where the way from top to bottom crosses the least ink.
#pragma once

#include "ocr/segmentation/pixel_strength.h"
#include "platform/function_ref.h"

namespace Ocr {

struct ShortestCutOptions {
  // That the ways are weighed in, of the ink's size; if empty, only the ink's cores.
  GreyPlane greys;
  bool dark;  // the ink in them
  int minWidth, maxWidth;
  float widthRatio;                    // of the widest trained character; 0 when there is none
  FunctionRef<int(const Box&)> score;  // of the classification
};

// Cuts those of the blobs that are too wide for a character, unless they are tiny. Neighbouring
// pieces may share a column. Throws.
std::vector<Segment> SegmentByShortestCut(const Ink& ink, std::span<const Segment> blobs,
                                          const ShortestCutOptions& options);

}  // namespace Ocr
