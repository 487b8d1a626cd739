// Groups the particles of a region into lines, which may slope.
#pragma once

#include <array>
#include <vector>

#include "ocr/session/settings.h"
#include "platform/services/images/images.h"

namespace Ocr {

struct TextObject {
  std::array<PointFloat, 4> corners;  // clockwise from the top left
  std::vector<RectBounds> particles;
};

// The lines from top to bottom; none for too few like particles or a tilt above 20 degrees. `ink`
// is a binary U8 image with a border of 2, which is cleared. Without any particle kNoPixels is
// thrown.
std::vector<TextObject> FindTextObjectRegions(GRImage_struct* ink, const SpacingSettings& spacing);

}  // namespace Ocr
