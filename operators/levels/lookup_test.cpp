/*
 * Checks lookup, brightness and contrast, inversion, equalizing and histogram matching, partly
 * through the exported calls and partly through the functions behind them. Random images are
 * compared with a rule written out pixel by pixel. The other tests use a few pixels whose results
 * can be worked out by hand, often with the image as its own destination.
 */
#include "gw/lookup.h"

#include <cmath>

#include "colour/planes/lookup.h"
#include "operators/levels/equalize.h"
#include "operators/levels/grey_corrections.h"
#include "operators/levels/lookup.h"
#include "testing/checks.h"

namespace {

using Bytes = std::vector<uint8_t>;

// The values run 0, 1, 2 along each row, so a third of the mask is off, and 2 has to count as on
// just like 1.
TestImage StripedMask(int width, int height, int left, int top) {
  auto mask = GeneratedImage<PixelU8>(width, height, [](int x, int y) { return (x + y) % 3; });
  ThrowIfError(SetOffset(mask, left, top));
  return mask;
}

TEST(LookupThreads, AgreesWithThePlainRule) {
  const auto table = AllPixels<PixelI16>(RandomImage<PixelI16>(65536, 1));
  std::vector<int32_t> wide(table.begin(), table.end());
  // Brings the entries that U8 pixels use down to -327..327, so that some lie within 0..255 and
  // others have to be limited.
  for (int i = 0; i < 256; ++i) wide[i] /= 100;
  // Does not fit into 16 bits: a 16-bit pixel of 300 must become 70000 - 65536 = 4464.
  wide[300] = 70000;
  ForEachType<PixelU8, PixelI16, PixelU16>([&]<class P>(P) {
    for (const auto& [width, height] : {std::pair{2, 3}, {64, 2}, {131, 5}, {1100, 500}}) {
      const auto source = RandomImage<P>(width, height);
      for (const int left : {-1, 0, 1}) {  // -1: no mask
        const auto mask = StripedMask(width, height, left, 0);
        const auto expected = GeneratedImage<P>(width, height, [&](int x, int y) {
          const int pixel = PixelsOf<P>(source)(x, y), entry = wide[uint16_t(pixel)];
          // With the mask moved to 1, column 0 lies outside it and is copied like the pixels where
          // the mask is 0.
          if (left >= 0 && (x < left || (x - left + y) % 3 == 0)) return pixel;
          return P::kType == OVRA_IMAGE_U8 ? std::clamp(entry, 0, 255) : entry;
        });
        const TestImage result(P::kType), inPlace = source;
        ASSERT_TRUE(ovraLookup2(result, source, wide.data(), left < 0 ? nullptr : mask.get()));
        ASSERT_TRUE(ovraLookup2(inPlace, inPlace, wide.data(), left < 0 ? nullptr : mask.get()));
        EXPECT_TRUE(SamePixels(result, expected)) << width << " " << left;
        EXPECT_TRUE(SamePixels(inPlace, expected)) << width << " " << left;
      }
    }
  });
}

TEST(Lookup, AShortTableGoesOnAsTheIdentityAndIsNotChanged) {
  const auto bytes = ImageOf<PixelU8>({{0, 1, 2, 200}});
  const auto words = ImageOf<PixelI16>({{0, 1, -1, -32768}});
  const HostArray<int16_t> table{300, -5};
  const HostArray<int32_t> wideTable{70000};
  // `none` stands for no mask, and the empty destinations send the results back into the sources.
  GW_GRImage_struct none{}, inPlace{}, alsoInPlace{};
  HostError error;
  GW_UserLookup(bytes.ref(), &none, &inPlace, table, &error);
  GW_UserLookup2(words.ref(), &none, &alsoInPlace, wideTable, &error);
  EXPECT_EQ(error.Take(), kSuccess);
  // 300 is limited to 255 and -5 to 0; 2 and 200 lie beyond the two entries and stay.
  EXPECT_EQ(AllPixels<PixelU8>(bytes), (Bytes{255, 0, 2, 200}));
  EXPECT_TRUE(SamePixels(words, ImageOf<PixelI16>({{4464, 1, -1, -32768}})));
  // Limiting the entries must not reach the caller's table.
  EXPECT_EQ(table.elements(), (std::vector<int16_t>{300, -5}));
}

TEST(Lookup, MasksThatMissOrAreTheDestination) {
  // The mask covers 9..10 in both directions, far from the 3 x 1 source.
  const auto source = ImageOf<PixelU8>({{0, 0, 0}}), away = StripedMask(2, 2, 9, 9);
  const int16_t table[256] = {7};
  const int32_t wideTable[256] = {7};
  const TestImage result;
  ASSERT_TRUE(ovraLookup2(result, source, wideTable, away));
  // The wide call leaves the empty destination as it is, whereas the other one below copies the
  // source.
  EXPECT_EQ(result->width, 0);
  ASSERT_TRUE(ovraLookup(result, source, table, away));
  EXPECT_TRUE(SamePixels(result, source));

  const auto mask = Drawn({".#"});
  ASSERT_TRUE(ovraLookup(mask, source, table, mask));
  // The mask is one pixel narrower than the source. Its first pixel is off, its second turns 0
  // into 7, and the third pixel lies outside it and is copied.
  EXPECT_EQ(AllPixels<PixelU8>(mask), (Bytes{0, 7, 0}));
}

TEST(Lookup, Refusals) {
  const TestImage u8(OVRA_IMAGE_U8, 1, 1), u16(OVRA_IMAGE_U16, 1, 1), rgb(OVRA_IMAGE_RGB32, 1, 1);
  const std::vector<int16_t> table(65536);
  EXPECT_EQ(Outcome(ovraLookup(u16, u16, table.data(), nullptr)), kTypeNotSupported);
  // The destination comes first in these calls, so this is a U8 source with a U16 destination.
  EXPECT_EQ(Outcome(ovraLookup(u16, u8, table.data(), nullptr)), kTypesDiffer);
  EXPECT_EQ(Outcome(ovraLookup(u8, u8, table.data(), u16)), kTypeNotSupported);
  EXPECT_EQ(Outcome(ovraLookup(u8, u8, nullptr, nullptr)), kNullPointer);
  EXPECT_EQ(Outcome(ovraInverse(rgb, rgb, nullptr)), kTypeNotSupported);
  EXPECT_EQ(Outcome(ovraEqualize(u8, TestImage(), nullptr, nullptr, nullptr)), kNoPixels);
  EXPECT_EQ(EqualizeImpl(u8, nullptr, u8, nullptr, {2, 1}), kBadThresholdRange);
}

TEST(BrightnessContrastGamma, Tables) {
  struct Case {
    BCGParameters parameters;
    int at0, at128, at255;
  };
  // At -45 degrees the line falls from 256, limited to 255, to 1. At 0 degrees it is flat, so
  // gamma has nothing to bend. A gamma of -1 lifts everything to 255 or above, and NaN ends up as
  // 0.
  for (const Case& c : {Case{{}, 0, 128, 255}, Case{{128, 45, 2}, 0, 64, 255},
                        Case{{148, 45, 1}, 20, 148, 255}, Case{{128, -45, 1}, 255, 128, 1},
                        Case{{90, 0, 0}, 90, 90, 90}, Case{{90, 0, 2}, 90, 90, 90},
                        Case{{128, 45, -1}, 255, 255, 255}, Case{{NAN, NAN, NAN}, 0, 0, 0}}) {
    const auto image = ImageOf<PixelU8>({{0, 128, 255}});
    ASSERT_EQ(BCGLookupImpl(image, nullptr, image, c.parameters), kSuccess);
    EXPECT_TRUE(
        SamePixels(image, ImageOf<PixelU8>({{uint8_t(c.at0), uint8_t(c.at128), uint8_t(c.at255)}})))
        << c.parameters.brightness << " " << c.parameters.contrast << " " << c.parameters.gamma;
  }
  const auto colour = ImageOf<PixelRGB32>({{{10, 20, 30, 40}, {10, 20, 30, 40}}});
  // The first parameters, with a brightness of 131, raise the third component by 3, and the last
  // ones raise the first component by 1. The fourth component and the pixel outside the mask stay.
  ASSERT_EQ(ColorBCGLookupImpl(colour, Drawn({"#."}), colour, {131}, {130}, {129}), kSuccess);
  EXPECT_TRUE(SamePixels(colour, ImageOf<PixelRGB32>({{{11, 22, 33, 40}, {10, 20, 30, 40}}})));
}

TEST(Inverse, U8UsesTheFullScaleAndTheOthersTheirOwnRange) {
  const auto check = [](const TestImage& image, const TestImage& expected) {
    // The third pixel is outside the mask and keeps its value, but it still counts for the range
    // of the types other than U8.
    ASSERT_TRUE(ovraInverse(image, image, Drawn({"##."})));
    EXPECT_TRUE(SamePixels(image, expected));
  };
  check(ImageOf<PixelU8>({{100, 120, 150}}), ImageOf<PixelU8>({{155, 135, 150}}));
  check(ImageOf<PixelI16>({{-30000, -29000, -20000}}),
        ImageOf<PixelI16>({{-20000, -21000, -20000}}));
  check(ImageOf<PixelU16>({{60000, 61000, 65000}}), ImageOf<PixelU16>({{65000, 64000, 65000}}));
  check(ImageOf<PixelFloat32>({{-1, 0, 3}}), ImageOf<PixelFloat32>({{3, 2, 3}}));
}

TEST(Equalize, SpreadsTheLevels) {
  const auto check = [](const TestImage& image, PixelValueRange range, const TestImage& expected) {
    ASSERT_EQ(EqualizeImpl(image, nullptr, image, nullptr, range), kSuccess);
    EXPECT_TRUE(SamePixels(image, expected));
  };
  // Each level holds half of the pixels and none lie in the lowest class, so 10 rises by 127.5,
  // rounded to 128, and 20 by 255.
  check(ImageOf<PixelU8>({{10, 20}}), {}, ImageOf<PixelU8>({{128, 255}}));
  check(ImageOf<PixelU8>({{77, 77}}), {}, ImageOf<PixelU8>({{255, 255}}));
  // Within the range, 100 is the first class and goes to 0. Of the two pixels after it, 110 covers
  // half the height and 200 all of it.
  check(ImageOf<PixelU8>({{99, 100, 110, 200, 201}}), {100, 200},
        ImageOf<PixelU8>({{0, 0, 128, 255, 255}}));
  // Cut to the image's range, this one runs from 0 to -9, so each pixel lies above it and becomes
  // the highest level.
  check(ImageOf<PixelU8>({{0, 9}}), {-1e30f, -9}, ImageOf<PixelU8>({{255, 255}}));
  // The range of a U16 image is that of its pixels, here the single value 77, so there is nothing
  // to spread.
  check(ImageOf<PixelU16>({{77, 77}}), {}, ImageOf<PixelU16>({{77, 77}}));
  // The pixels span 50..60050. 1000 goes to 50, 1500 half of 60000 higher, and 2000 to the top.
  check(ImageOf<PixelU16>({{50, 1000, 1500, 2000, 60050}}), {1000, 2000},
        ImageOf<PixelU16>({{50, 50, 30050, 60050, 60050}}));
  // The levels reach from -1 to 5. The pixel below the range becomes 0, not -1, and the one above
  // becomes 2, the end of the range.
  check(ImageOf<PixelFloat32>({{-1, 1, 1.5f, 2, 5, NAN}}), {1, 2},
        ImageOf<PixelFloat32>({{0, -1, 2, 5, 2, NAN}}));
  // Fewer levels than classes.
  check(ImageOf<PixelI16>({{-300, -100}}), {}, ImageOf<PixelI16>({{-299, -100}}));
  // One pixel on each level is already an even spread, so a ramp of up to 256 levels must come
  // back unchanged.
  for (int top = 1; top < 300; ++top) {
    const auto ramp = GeneratedImage<PixelU16>(top + 1, 1, [](int x, int) { return 500 + x; });
    const TestImage result(OVRA_IMAGE_U16);
    ASSERT_TRUE(ovraEqualize(result, ramp, nullptr, nullptr, nullptr));
    EXPECT_TRUE(NearPixels(result, ramp, top < 256 ? 0 : 2))
        << top;  // beyond, levels share classes
  }
}

TEST(Equalize, UsesTheCallersHistogramUnderAMask) {
  const auto image = ImageOf<PixelU8>({{0, 15, 200, 15}});
  // With a width of 10, pixel 0 falls into class 0, 15 into class 1, and 200 is limited to class
  // 2. After the 5 of the first class come 5 more, each worth 255 / 5 = 51, so the results are 0,
  // 51 and 255.
  const HostArray<int32_t> counts{5, 1, 4};
  GW_HistogramReport report{counts, 0, 0, /*start=*/0, /*width=*/10, 0, 0, 0};
  GW_GRImage_struct inPlace{};
  const GW_FloatRange all{};
  HostError error;
  GW_Equalize(image.ref(), Drawn({"###."}).ref(), &inPlace, &report, &all, &error);
  EXPECT_EQ(error.Take(), kSuccess);
  EXPECT_EQ(AllPixels<PixelU8>(image), (Bytes{0, 51, 255, 15}));

  const auto words = ImageOf<PixelI16>({{3, 4}});
  const TestImage result(OVRA_IMAGE_I16);
  // No pixel is under this mask, so all are copied.
  ASSERT_TRUE(ovraEqualize(result, words, nullptr, nullptr, Drawn({".."})));
  EXPECT_TRUE(SamePixels(result, words));
}

TEST(HistogramMatching, GoesToTheLastLevelWithASmallerShare) {
  const std::vector<int32_t> even(256, 3), dark(128, 1), nothing(256);
  const auto same = BuildHistogramMatchingTable(even, even);
  const auto spread = BuildHistogramMatchingTable(dark, even);
  for (int i = 0; i < 128; ++i) {
    EXPECT_EQ(same[i], std::max(i - 1, 0));
    // Level i of the dark histogram has a share of (i + 1) / 128, or (2i + 2) / 256. The last
    // reference level below that is 2i, with (2i + 1) / 256.
    EXPECT_EQ(spread[i], 2 * i);
  }
  // Without pixels the shares of the reference are NaN, which counts as smaller at each level, so
  // the search runs to the end.
  EXPECT_EQ(BuildHistogramMatchingTable(even, nothing)[0], 255);
}

}  // namespace
