// Colour modes and white references as the C functions take them.
#pragma once

#include "frame/calls/export.h"
#include "ovra/colour_values.h"
#include "platform/services/images/cie.h"

// All modes but the two of CIE.
inline Step RequirePlaneMode(int32_t mode) {
  return Require(uint32_t(mode) <= kColourHexconeLightness,
                 IsCIE(mode) ? kColorModeNotSupported : kBadColorMode);
}

inline WhitePoint WhiteOf(const WhiteReference* white) {
  return white ? WhitePoint{white->x, white->y, white->z} : WhitePoint{};
}
