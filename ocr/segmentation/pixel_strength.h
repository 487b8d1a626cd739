// Cuts a line into characters, mostly at its empty columns.
#pragma once

#include <vector>

#include "ocr/segmentation/ink.h"

namespace Ocr {

struct Segment {
  Box box;
  int64_t pixelCount;
};

// At most `limit` characters, from left to right.
std::vector<Segment> SegmentByPixelStrength(Ink& ink, const SpacingSettings& spacing, size_t limit);

}  // namespace Ocr
