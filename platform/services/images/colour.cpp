/*
 * Converts colours between RGB and three models with one byte a plane, HSL and two hexcones, for
 * single colours, lists and whole images. RGB is the hub: ConvertRun takes a run of pixels from
 * its mode to RGB and on to another, and RunToRGB and RunFromRGB choose the arithmetic. Pixels
 * travel as 32-bit words with alpha in the top byte. Single colours pass through the same kernels
 * or, from RGB to HSL, through arithmetic that gives the same bytes. Two tables, from channel
 * differences to hue and from hue to channel shares, are built on first use and only read
 * afterwards.
 */
#include "platform/services/images/colour.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <numbers>
#include <utility>

#include "platform/services/images/colour_rows.h"
#include "platform/services/images/rows.h"
#include "platform/services/regions/angles.h"

namespace {

// These decimal values, not the exact ones, decide on which side of a step a hue falls.
constexpr double kRoot3 = 1.732050807569;
// The 256 hue bytes span about one turn, so hue 85 lies near 120 degrees, at green. HueOf
// multiplies by this number and HueLeans divides by it; changing one use alone would turn the
// colours on their way back.
constexpr double kHuesPerRadian = 40.743666543153;

// 255 * 257 = 65535, so a widened byte spans the whole 16-bit scale.
constexpr int kByteTo16 = 257;
// Moving this many bytes takes as long as converting one pixel.
constexpr size_t kBytesWorthAPixel = 32;

// The differences are on the 16-bit scale.
double HueOf(int redMinusGreen, int greenMinusBlue) {
  // x is 2R - G - B, which puts red at angle 0, green at a third of a turn and blue at two thirds.
  // For a grey both are 0, and the hue byte becomes 0.
  const double x = 2 * redMinusGreen + greenMinusBlue, y = kRoot3 * greenMinusBlue;
  double angle = 0;  // of (x, y), from 0 to a whole turn
  if (x != 0) {
    // The arc tangent covers only the right half plane, so the steps below restore the quadrant.
    // Pure green has y / x = -1.732, which gives -60 + 180 = 120 degrees.
    angle = std::atan(y / x);
  } else if (y != 0) {
    // Here the quotient would divide by zero. A negative y gives minus a quarter turn, which the
    // whole turn added below makes three quarters.
    angle = std::copysign(kDecimalHalfPi, y);
  }
  if (x < 0) {
    angle += kDecimalPi;
  } else if (y < 0) {
    angle += kDecimalTwoPi;
  }
  // The 0.5 rounds once a caller truncates. Just below a whole turn the sum passes 256, which
  // would wrap to 0 in a byte, so it stops at 255: (255, 0, 1) reaches 256.36 and gets hue 255.
  return std::min(angle * kHuesPerRadian + 0.5, 255.0);
}

// On either scale. The quotient of bytes is exact in single precision, which vectorises.
template <class Number>
KERNEL_INLINE int SaturationOf(int red, int green, int blue) {
  const int sum = red + green + blue, low = std::min(red, std::min(green, blue));
  // For (200, 100, 50) this is 765 * 50 / 350 = 109, so the saturation is 146. The divisor of at
  // least 1 lets black run through the same arithmetic; the next line then gives it 0.
  const int greyness = int(Number(765 * low) / Number(std::max(sum, 1)));
  return sum == 0 ? 0 : 255 - greyness;
}

// A hue depends only on two differences of channels, so a table replaces the arc tangent exactly.
class HueTable {
 public:
  static constexpr int kSide = 511;

  HueTable() {
    for (int i = 0; i < kSide; ++i) {
      for (int j = 0; j < kSide; ++j) {
        // Widening the differences gives HueOf the same numbers that it gets from RGBToHSLPixel,
        // so the two agree on each byte. Pairs that no pixel can have, such as 255 and 255, are
        // filled too.
        hues_[i * kSide + j] = uint8_t(HueOf((i - 255) * kByteTo16, (j - 255) * kByteTo16));
      }
    }
  }
  // The places come first, so that their arithmetic vectorises.
  void LookUp(const uint32_t* pixels, int count, uint32_t* hues) const {
    const auto placeOf = [](uint32_t pixel) {
      const int red = pixel >> 16 & 255, green = pixel >> 8 & 255, blue = pixel & 255;
      return uint32_t((red - green + 255) * kSide + green - blue + 255);
    };
    // For a moment `hues` holds places in the table, at most 510 * 511 + 510 = 261120, its last
    // entry. The loop below replaces each place with its hue.
    MapRun(hues, count, placeOf, pixels);
    _Pragma("GCC unroll 4") for (int x = 0; x < count; ++x) hues[x] = hues_[hues[x]];
  }

 private:
  uint8_t hues_[kSide * kSide];
};

// How a hue divides saturation s among the channels: each has the share (1 + s * lean) / 3.
using HueLean = std::array<double, 3>;  // red, green, blue

const std::array<HueLean, 256>& HueLeans() {
  // The static is initialised once even if several threads arrive together, so parallel rows may
  // be the first to ask.
  static const auto leans = [] {
    constexpr double kSector = 2 * std::numbers::pi / 3;
    std::array<HueLean, 256> all;
    for (int hue = 0; hue < 256; ++hue) {
      // A sector is a third of a turn and begins at red, green or blue; `angle` is counted from
      // that primary.
      const int sector = std::min(int(hue / kHuesPerRadian / kSector), 2);
      const double angle = hue / kHuesPerRadian - sector * kSector;
      const double high = std::cos(angle) / std::cos(kSector / 2 - angle);
      // The three leans sum to 0, so the shares sum to 1 at any saturation. Hue 0 gives cos 0 /
      // cos 60 degrees = 2, hence the leans 2, -1 and -1: at full saturation red takes everything.
      all[hue][sector] = high;
      all[hue][(sector + 1) % 3] = 1 - high;
      all[hue][(sector + 2) % 3] = -1;
    }
    return all;
  }();
  return leans;
}

// 0xAAHHSSLL to 0xAARRGGBB.
KERNEL_INLINE uint32_t ToRGB(uint32_t pixel, const HueLean& lean) {
  const double saturation = int(pixel >> 8 & 255) * (1.0 / 255);
  const double red = 1 + saturation * lean[0], green = 1 + saturation * lean[1],
               blue = 1 + saturation * lean[2];
  // Scales the shares so that their luma is the lightness. Leans run from -1 to 2 and sum to 0, so
  // apart from rounding the divisor is at least 3 * 0.114. Hue 0, saturation 255 and lightness 76
  // give 76 / 0.897 = 84.73, and red becomes 254.
  const double scale = int(pixel & 255) / (0.299 * red + 0.587 * green + 0.114 * blue);
  // A bright, saturated colour can ask for more than 255. The clamp keeps it out of the
  // neighbouring byte, and the result is then darker than its lightness.
  const auto channel = [=](double share) { return std::min(int(scale * share + 0.5), 255); };
  return (pixel & 0xFF000000) | channel(red) << 16 | channel(green) << 8 | channel(blue);
}

// The look-ups come first, block by block, so that the arithmetic vectorises.
void RowToRGB(Plane<const HSL_struct> in, Plane<RGB_struct> out) {
  constexpr int kBlock = 256;
  const auto& leanOf = HueLeans();
  // About 6 KB of stack. The leans of a block are fetched before its pixels are written, so `out`
  // may lie on `in`.
  HueLean leans[kBlock];
  for (int left = 0, count; left < out.width; left += count) {
    count = std::min(kBlock, out.width - left);
    for (int x = 0; x < count; ++x) leans[x] = leanOf[in(left + x, 0).hue];
    MapPixels(
        PlaneAs<uint32_t>(out.part(left, 0, count, 1)),
        [](uint32_t pixel, const HueLean& lean) { return ToRGB(pixel, lean); },
        PlaneAs<const uint32_t>(in.part(left, 0, count, 1)), Plane<HueLean>{leans});
  }
}

// Hexcone hues run from 0 to 65535.
constexpr int kSixth = 10922, kGreenHue = 21845, kBlueHue = 43690;

// Half the distance of the largest and the smallest channel. In double precision the quotient
// truncates as that of integers would.
KERNEL_INLINE int HalfChroma(int saturation, int level, bool withValue) {
  // The smaller factor is at most 32640 for a widened byte, and 32640 * 65535 still fits an int.
  if (!withValue) return std::min(level, 65536 - level) * saturation >> 16;
  // With a value, the level is the largest channel V, but the saturation S is still that of the
  // lightness model. Taking 65536 as 1, half the chroma is V * S / (1 + S) up to V = (1 + S) / 2,
  // and (1 - V) * S / (1 - S) above.
  const bool isLight = 2 * level > saturation + 65536;
  const int room = isLight ? 65536 - level : level;
  return int(double(room) * saturation / (65536 + (isLight ? -saturation : saturation)));
}

// One channel is the largest, one the smallest, and the third on its way between the two.
KERNEL_INLINE uint32_t FromHexcone(uint32_t planes, bool withValue) {
  const int hue = int(planes >> 16 & 255) * kByteTo16, level = int(planes & 255) * kByteTo16;
  // Hue 14, saturation 153 and value 200 give a chroma of 2 * 19274 = 38548 and a bottom of 12852.
  // Red, 3598 from the hue, gets the top, 200; green gets 38548 * 3598 / 10922 = 12698 above the
  // bottom, 99; blue gets the bottom, 50.
  const int chroma = 2 * HalfChroma(int(planes >> 8 & 255) * kByteTo16, level, withValue);
  const int bottom = level - (withValue ? chroma : chroma / 2);
  // Red sits where 65535 meets 0, so its distance is the shorter way round. Green and blue need no
  // such care: more than a third away they get the smallest channel in any case.
  const int fromRed = std::min(hue, 65536 - hue), fromGreen = std::abs(hue - kGreenHue),
            fromBlue = std::abs(hue - kBlueHue);
  const int fromPrimary = std::min(fromRed, std::min(fromGreen, fromBlue));
  const auto byte = [=](int rise) { return std::min(std::max((bottom + rise) >> 8, 0), 255); };
  const int low = byte(0), high = byte(chroma), between = byte(chroma * fromPrimary / kSixth);
  const auto channel = [=](int fromOwn) {
    return fromOwn <= kSixth ? high : fromOwn <= kGreenHue ? between : low;
  };
  return (planes & 0xFF000000) | channel(fromRed) << 16 | channel(fromGreen) << 8 |
         channel(fromBlue);
}

// Both quotients truncate as integers would: the first in single, the second in double precision.
KERNEL_INLINE uint32_t ToHexcone(uint32_t pixel, bool withValue) {
  const int red = pixel >> 16 & 255, green = pixel >> 8 & 255, blue = pixel & 255;
  const int low = std::min(red, std::min(green, blue)), high = std::max(red, std::max(green, blue));
  const int spread = high - low, sum = (high + low) * kByteTo16;
  // On a tie red goes before green and green before blue. (255, 255, 0) therefore counts from red:
  // 10922 on the wide scale, hue byte 42.
  const int lean = red == high ? green - blue : green == high ? blue - red : red - green;
  const int base = red == high ? 0 : green == high ? kGreenHue : kBlueHue;
  // Hues just before red come out negative, and the mask wraps them: (255, 0, 1) gives -42, then
  // 65494, and hue byte 255. For a grey the divisor of 1 avoids 0 / 0.
  const int hue = (int(float(lean * kSixth) / float(std::max(spread, 1))) + base) & 65535;
  // The spread is measured against the distance of the sum from black or white, whichever is
  // nearer. Only black needs the divisor of 1. The result can reach 65536, which `byte` still
  // turns into 255.
  const int saturation =
      int(double(spread * kByteTo16) * 65536 / std::max(std::min(sum, 131072 - sum), 1));
  const auto byte = [](uint32_t value) { return (value + kByteTo16 / 2) / kByteTo16; };
  return (pixel & 0xFF000000) | byte(hue) << 16 | byte(saturation) << 8 |
         (withValue ? high : (high + low) / 2);
}

// These two may work in place, on at most PlaneConverter::kRun words.
void RunFromRGB(const uint32_t* in, int count, int32_t mode, uint32_t* out) {
  if (mode == kColourHexconeValue)
    return MapRun(
        out, count, [](uint32_t pixel) { return ToHexcone(pixel, true); }, in);
  if (mode == kColourHexconeLightness)
    return MapRun(
        out, count, [](uint32_t pixel) { return ToHexcone(pixel, false); }, in);
  static const HueTable table;
  // The hues need their own buffer, because `out` may be `in` and the channels are still to be
  // read. More than kRun pixels would overrun it.
  uint32_t hues[PlaneConverter::kRun];
  table.LookUp(in, count, hues);
  // Whole words vectorise far better than records of four bytes.
  const auto toHSL = [](uint32_t pixel, uint32_t hue) {
    const int red = pixel >> 16 & 255, green = pixel >> 8 & 255, blue = pixel & 255;
    return (pixel & 0xFF000000) | hue << 16 | SaturationOf<float>(red, green, blue) << 8 |
           LightnessOf(red, green, blue);
  };
  MapRun(out, count, toHSL, in, +hues);
}

void RunToRGB(const uint32_t* in, int count, int32_t mode, uint32_t* out) {
  // What is neither HSL nor hexcone value is taken as hexcone lightness, so kColourRGB must not
  // come here; ConvertRun sees to that.
  if (mode == kColourHSL) {
    return RowToRGB({reinterpret_cast<const HSL_struct*>(in), count, count, 1},
                    {reinterpret_cast<RGB_struct*>(out), count, count, 1});
  }
  if (mode == kColourHexconeValue)
    return MapRun(
        out, count, [](uint32_t planes) { return FromHexcone(planes, true); }, in);
  MapRun(
      out, count, [](uint32_t planes) { return FromHexcone(planes, false); }, in);
}

// The modes differ.
void ConvertRun(const uint32_t* in, int count, int32_t from, int32_t to, uint32_t* out) {
  // std::exchange passes on `in` and then points it at `out`, so the second step reads what the
  // first wrote. From HSL to a hexcone, `out` holds RGB in between; from RGB, `in` is still the
  // caller's.
  if (from != kColourRGB) RunToRGB(std::exchange(in, out), count, from, out);
  if (to != kColourRGB) RunFromRGB(in, count, to, out);
}

uint32_t WordOf(ColorTriple colour) {
  // The top byte stays 0, which gives ColorToInteger its 0x00RRGGBB.
  return colour.plane1 << 16 | colour.plane2 << 8 | colour.plane3;
}
ColorTriple TripleOf(uint32_t word) {
  return {PlaneOf(word, 0), PlaneOf(word, 1), PlaneOf(word, 2)};
}

void ToIntegers(const void* triples, size_t count, int32_t mode, void* integers) {
  for (size_t i = 0; i < count; ++i) {
    static_cast<uint32_t*>(integers)[i] =
        WordOf(TripleToRGB(static_cast<const ColorTriple*>(triples)[i], mode));
  }
}

}  // namespace

HSLComponents RGBToHSLComponents(uint32_t red, uint32_t green, uint32_t blue) {
  // The unsigned differences wrap below zero, and the casts make them signed again. The lightness
  // is scaled to a byte and rounded in one division: full red gives (299 * 65535 + 128000) /
  // 257000 = 76.
  return {HueOf(int(red - green), int(green - blue)), uint32_t(SaturationOf<int>(red, green, blue)),
          (299 * red + 587 * green + 114 * blue + 128000) / 257000};
}

HSL_struct RGBToHSLPixel(RGB_struct pixel) {
  const auto [hue, saturation, lightness] =
      RGBToHSLComponents(pixel.red * kByteTo16, pixel.green * kByteTo16, pixel.blue * kByteTo16);
  return {uint8_t(lightness), uint8_t(saturation), uint8_t(hue), pixel.alpha};
}

RGB_struct ConvertHSLtoRGB(HSL_struct pixel) {
  return std::bit_cast<RGB_struct>(ToRGB(std::bit_cast<uint32_t>(pixel), HueLeans()[pixel.hue]));
}

void RequireByteMode(int32_t mode) {
  // Relies on the four byte modes standing first and side by side in ColorModeCode.
  ThrowUnless(mode >= kColourRGB && mode <= kColourHexconeLightness, kBadColorMode);
}

PlaneConverter::PlaneConverter(const GRImage_struct* image, int32_t mode)
    : native_(NativeMode(image)), mode_(mode) {
  // native_ is already set here, as RGB for a type that has no planes; the throw then keeps such a
  // converter from existing.
  RequireColour32(image);
  RequireByteMode(mode);
}

const uint32_t* PlaneConverter::ToPlanes(const uint32_t* pixels, int count,
                                         uint32_t* buffer) const {
  // `buffer` stays unwritten here, so callers must read through the returned pointer.
  if (mode_ == native_) return pixels;
  ConvertRun(pixels, count, native_, mode_, buffer);
  return buffer;
}

void PlaneConverter::ToPixels(uint32_t* words, int count) const {
  if (mode_ != native_) ConvertRun(words, count, mode_, native_, words);
}

void RGBToHSLPixels(Plane<const RGB_struct> in, Plane<HSL_struct> out) {
  SpreadRows(out.height, out.width * kBytesWorthAPixel, [&](int begin, int end) {
    for (int y = begin; y < end; ++y) {
      for (int x = 0, count; x < out.width; x += count) {
        // RunFromRGB has room for kRun hues, so longer rows are cut.
        count = std::min(PlaneConverter::kRun, out.width - x);
        RunFromRGB(&PlaneAs<const uint32_t>(in)(x, y), count, kColourHSL,
                   &PlaneAs<uint32_t>(out)(x, y));
      }
    }
  });
}

void HSLToRGBPixels(Plane<const HSL_struct> in, Plane<RGB_struct> out) {
  SpreadRows(out.height, out.width * kBytesWorthAPixel, [&](int begin, int end) {
    for (int y = begin; y < end; ++y) RowToRGB(in.rows(y, y + 1), out.rows(y, y + 1));
  });
}

ColorTriple TripleFromRGB(ColorTriple rgb, int32_t mode) {
  RequireByteMode(mode);
  if (mode == kColourRGB) return rgb;
  if (mode != kColourHSL) return TripleOf(ToHexcone(WordOf(rgb), mode == kColourHexconeValue));
  // RGB_struct begins with blue, hence the reversed order. The alpha of 0 is a filler that the
  // triple drops.
  const HSL_struct pixel = RGBToHSLPixel({rgb.plane3, rgb.plane2, rgb.plane1, 0});
  return {pixel.hue, pixel.saturation, pixel.lightness};
}

ColorTriple TripleToRGB(ColorTriple colour, int32_t mode) {
  RequireByteMode(mode);
  if (mode == kColourRGB) return colour;
  if (mode != kColourHSL) return TripleOf(FromHexcone(WordOf(colour), mode == kColourHexconeValue));
  const RGB_struct pixel = ConvertHSLtoRGB({colour.plane3, colour.plane2, colour.plane1, 0});
  return {pixel.red, pixel.green, pixel.blue};
}

Status ColorToInteger(ColorTriple colour, const Array1D* list, const Array2D* table, int32_t mode,
                      uint32_t* integer, Array1D* integerList, Array2D* integerTable) {
  return StatusOf([&] {
    // Checked first, so that a bad mode fails even when nothing is asked for or the list is empty.
    // A failure further down leaves the results written before it in place.
    RequireByteMode(mode);
    if (integer) ToIntegers(&colour, 1, mode, integer);
    if (list && integerList) {
      const size_t count = ElementsOf<ColorTriple>(list).size();
      uint32_t* integers = ResizedElements<uint32_t>(integerList, count);
      ToIntegers(ElementsOf<ColorTriple>(list).data(), count, mode, integers);
    }
    if (table && integerTable) {
      uint32_t rows, columns;
      const void* triples;
      void* integers;
      ThrowIfError(GetArray2DSize(table, &rows, &columns));
      ThrowIfError(ResizeArray2D(integerTable, sizeof(uint32_t), rows, columns));
      ThrowIfError(GetConstArray2DPtr(table, &triples));
      // Fetched after the resize, so that it points to storage of the new size.
      ThrowIfError(GetArray2DPtr(integerTable, &integers));
      // Widened before multiplying, since the product of two 32-bit sizes could wrap.
      ToIntegers(triples, size_t{rows} * columns, mode, integers);
    }
  });
}
