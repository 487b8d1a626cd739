/*
 * Converts one RGB triple into CIE XYZ, CIE Lab or the integer colour modes of TripleFromRGB. Lab
 * is computed from XYZ, relative to the white that the caller gives.
 */
#include "platform/services/images/cie.h"

#include <cmath>

// The primaries of ITU-R BT.709, whose white is D65.
ColourValues ConvertRGBValueToCIEXYZ(ColorTriple rgb) {
  const double r = rgb.plane1 / 255.0, g = rgb.plane2 / 255.0, b = rgb.plane3 / 255.0;
  return {0.412453 * r + 0.357580 * g + 0.180423 * b, 0.212671 * r + 0.715160 * g + 0.072169 * b,
          0.019334 * r + 0.119193 * g + 0.950227 * b};
}

ColourValues ConvertRGBValueToCIELab(ColorTriple rgb, const WhitePoint& white) {
  // The cube root, and a straight line where that would become steep.
  const auto response = [](double value, double ofWhite) {
    // A white component of 0 would divide by zero, so its ratio counts as 0.
    const double ratio = ofWhite != 0 ? value / ofWhite : 0;
    return ratio > 0.008856 ? std::cbrt(ratio) : 7.787 * ratio + 16.0 / 116;
  };
  const auto [x, y, z] = ConvertRGBValueToCIEXYZ(rgb);
  const double fx = response(x, white.x), fy = response(y, white.y), fz = response(z, white.z);
  // The reference white has a response of 1 on all three axes and gives 100, 0, 0. Black has 16 /
  // 116 on each and gives zeros.
  return {116 * fy - 16, 500 * (fx - fy), 200 * (fy - fz)};
}

ColourValues RGBToColor(int32_t mode, ColorTriple rgb, const WhitePoint& white) {
  if (mode == kColourCIELab) return ConvertRGBValueToCIELab(rgb, white);
  if (mode == kColourCIEXYZ) return ConvertRGBValueToCIEXYZ(rgb);
  const auto [first, second, third] = TripleFromRGB(rgb, mode);
  return {double(first), double(second), double(third)};
}
