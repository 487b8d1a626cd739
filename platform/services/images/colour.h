// The colour models with one byte a plane. All colour functions use this arithmetic, so that a
// colour falls into the same class, range or table entry whichever of them looks at it.
#pragma once

#include <cstdint>
#include <type_traits>

#include "ovra/types.h"
#include "platform/kernels/kernel.h"
#include "platform/services/runtime/arrays.h"

enum ColorModeCode : int32_t {
  kColourRGB,
  kColourHSL,               // the model of HSL32 images; its lightness is the luma
  kColourHexconeValue,      // hue, saturation, largest channel
  kColourHexconeLightness,  // hue, saturation, mean of the largest and the smallest channel
  kColourCIELab,
  kColourCIEXYZ,
};

// Red, green and blue, or hue, saturation and lightness or value.
struct ColorTriple {
  uint8_t plane1, plane2, plane3;
  bool operator==(const ColorTriple&) const = default;
};

// The HSL lightness of 8-bit channels. The 498 is the half of the 16-bit scale, 128000 / 257.
KERNEL_INLINE constexpr uint8_t LightnessOf(uint32_t red, uint32_t green, uint32_t blue) {
  return uint8_t((299 * red + 587 * green + 114 * blue + 498) / 1000);
}

// What a pixel counts as in a profile: an RGB pixel as the mean of its colours, an HSL pixel as its
// lightness.
template <class T>
KERNEL_INLINE float LevelOf(const T& pixel) {
  if constexpr (std::is_arithmetic_v<T>) {
    return pixel;
  } else if constexpr (std::is_same_v<T, HSL_struct>) {
    return pixel.lightness;
  } else {
    return float((pixel.blue + pixel.green + pixel.red) / 3.0);
  }
}

struct HSLComponents {
  double hue;                      // 0.5 to 255; truncated, it is the hue byte
  uint32_t saturation, lightness;  // 0 to 255
};
// The channels run from 0 to 65535: a byte times 257.
HSLComponents RGBToHSLComponents(uint32_t red, uint32_t green, uint32_t blue);

// Alpha is kept both ways. Greys come back exactly, other colours mostly within a level or two.
HSL_struct RGBToHSLPixel(RGB_struct pixel);
RGB_struct ConvertHSLtoRGB(HSL_struct pixel);
// The same for two separate planes of one size, faster and on all cores.
void RGBToHSLPixels(Plane<const RGB_struct> in, Plane<HSL_struct> out);
void HSLToRGBPixels(Plane<const HSL_struct> in, Plane<RGB_struct> out);

// Between red, green, blue and the first four modes; any other mode throws kBadColorMode.
ColorTriple TripleFromRGB(ColorTriple rgb, int32_t mode);
ColorTriple TripleToRGB(ColorTriple colour, int32_t mode);

// Gives 0x00RRGGBB for one colour and for the ColorTriples of a list and of a table, whose results
// take their sizes. Each of the three is left out when its input or its output is null.
Status ColorToInteger(ColorTriple colour, const Array1D* list, const Array2D* table, int32_t mode,
                      uint32_t* integer, Array1D* integerList, Array2D* integerTable);
