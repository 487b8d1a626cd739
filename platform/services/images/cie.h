// The CIE colour spaces, from linear channels: no gamma is undone.
#pragma once

#include <array>

#include "platform/services/images/colour.h"

inline bool IsCIE(int32_t mode) { return mode == kColourCIELab || mode == kColourCIEXYZ; }

struct WhitePoint {
  double x = 0.950456, y = 1, z = 1.088754;
};
using ColourValues = std::array<double, 3>;  // planes 1, 2 and 3

ColourValues ConvertRGBValueToCIEXYZ(ColorTriple rgb);
// Against a white component of 0 every colour has the ratio 0.
ColourValues ConvertRGBValueToCIELab(ColorTriple rgb, const WhitePoint& white);
// Any of the six modes; another throws kBadColorMode.
ColourValues RGBToColor(int32_t mode, ColorTriple rgb, const WhitePoint& white = {});
