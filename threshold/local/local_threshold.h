// Thresholds from the window around each pixel; ovra/threshold.h has the rules.
#pragma once

#include "ovra/threshold.h"
#include "platform/services/images/images.h"

struct LocalThresholdSettings {
  int32_t windowWidth, windowHeight;
  uint32_t method;  // LocalThresholdMethod_enum
  double deviationFactor;
  uint32_t objectType;  // anything but OVRA_DARK_OBJECTS is bright
  float replaceValue;
  double deviationRange = 0;  // relative deviation is refused without one
};

// U8, I16 and U16 images. `destination` has the source's type and takes its size and attributes; it
// may be the source, which a failure then leaves as it was.
Status LocalThresholdImpl(const GRImage_struct* source, GRImage_struct* destination,
                          const LocalThresholdSettings& settings);
