// Local contrast in place of brightness: values from 0 to twice the cap; the cap means none.
#pragma once

#include "ovra/stereo.h"
#include "platform/services/images/pixel_types.h"
#include "platform/services/images/scratch_image.h"

namespace Stereo {

// The gradient along row `y`, between the rows `above` and `below`. The ends get the cap.
void XSobelRow(Plane<const uint8_t> image, int above, int y, int below, int cap, uint8_t* out);

// A U8 image as block matching compares it. The options were checked.
class Prefiltered {
 public:
  Prefiltered(const GRImage_struct* source, const PrefilterOptions_struct& options);
  Plane<const uint8_t> pixels() const { return pixels_; }

 private:
  AutoGRImage filtered_{OVRA_IMAGE_U8};
  Plane<const uint8_t> pixels_;
};

}  // namespace Stereo
