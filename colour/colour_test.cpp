/*
 * Tests the colour functions on small images, against values worked out by hand or against one
 * another: extracted planes, for instance, are the reference for thresholds, histograms and
 * look-ups. Most images are generated so that the expected pixels follow from a short sum. Pixels
 * are often compared as whole 32-bit words, which covers alpha along with the three planes. Calls
 * made in the host's manner report through a HostError, the others through their result and the
 * last error.
 */
#include <gtest/gtest.h>

#include <bit>
#include <cmath>

#include "frame/calls/results.h"
#include "gw/colour.h"
#include "ovra/errors.h"
#include "platform/services/images/colour_rows.h"
#include "testing/host.h"
#include "testing/regions.h"

namespace {

// One word a pixel, with alpha in the top byte, then the first, second and third plane: red 200,
// green 128 and blue 50 give 0xC88032.
std::vector<uint32_t> Words(const GRImage_struct* image) {
  return AllPixels<PixelBits<uint32_t>>(image);
}

// Columns 0 to 9 are `left` and 10 to 19 `right`, 100 pixels each.
TestImage Halves(uint32_t left, uint32_t right) {
  return GeneratedImage<PixelRGB32>(
      20, 10, [=](int x, int) { return std::bit_cast<RGB_struct>(x < 10 ? left : right); });
}

TEST(ColourPlanes, ThresholdHistogramsAndLookupAgreeWithThePlanes) {
  for (const uint32_t type : {OVRA_IMAGE_RGB32, OVRA_IMAGE_HSL32}) {
    for (int mode = 0; mode < 4; ++mode) {
      SCOPED_TRACE(testing::Message() << "type " << type << ", mode " << mode);
      const TestImage image = RandomImage(type, 1061, 3);
      TestImage first, second, third, selected, replaced(type), mapped = image;
      ASSERT_TRUE(ovraExtractColorPlanes(image, mode, first, second, third));
      const ColorPlaneRange wrapped{200, 20}, plain{20, 200}, upper{30, 255};
      // The new value 511 is expected to arrive in the 8-bit picture as 255.
      ASSERT_TRUE(
          ovraColorThreshold(selected, image, 511, mode, mode ? &wrapped : &plain, &plain, &upper));
      int count = 0;
      for (int y = 0; y < image->height; ++y) {
        for (int x = 0; x < image->width; ++x) {
          const int a = first.at<PixelU8>(x, y), b = second.at<PixelU8>(x, y);
          // The comparison with the mode turns the first test round: outside mode 0 the range
          // {200, 20} wraps and selects 0 to 19 and 201 to 255, without its limits.
          const bool inside = (a >= 20 && a <= 200) == (mode == 0) && b >= 20 && b <= 200 &&
                              third.at<PixelU8>(x, y) >= 30;
          ASSERT_EQ(selected.at<PixelU8>(x, y), inside ? 255 : 0);
          count += inside;
          // Inverted after `b` was read, to serve below as the replacement plane.
          second.at<PixelU8>(x, y) = uint8_t(255 - b);
        }
      }
      // In the third plane {30, 0} must select the same pixels as the threshold's {30, 255}, or
      // the counts differ.
      const ValueRange hues{200, 20}, middle{20, 200}, noLimit{30, 0};
      // Limiting by ranges and masking with the threshold's result must describe the same pixels.
      const CallerResult<ColorHistogramResult_struct> ranged(ovraColorHistogram3(
          image, 5, mode, nullptr, mode ? &hues : &middle, &middle, &noLimit, nullptr)),
          masked(ovraColorHistogram(image, 5, mode, selected));
      EXPECT_EQ(ranged->plane1.numPixels, count);
      EXPECT_TRUE(std::equal(ranged->plane3.histogram, ranged->plane3.histogram + 5,
                             masked->plane3.histogram));

      int16_t inverse[256];
      for (int v = 0; v < 256; ++v) inverse[v] = int16_t(255 - v);
      ASSERT_TRUE(ovraReplaceColorPlanes(replaced, image, mode, nullptr, second, nullptr));
      // Works in place. Inverting the second plane by table must equal replacing it by the
      // inverted plane.
      ASSERT_TRUE(ovraColorLookup(mapped, mapped, mode, nullptr, nullptr, inverse, nullptr));
      EXPECT_EQ(Words(mapped), Words(replaced));
      // The two results would also agree if both lost alpha, so one pixel is compared with the
      // source.
      EXPECT_EQ(Words(mapped)[7] >> 24, Words(image)[7] >> 24);
    }
  }
}

TEST(ColourEqualize, SpreadsLightnessAloneOrEveryPlane) {
  // All three planes hold the column number, 0 to 63, a quarter of the full range.
  const TestImage dim = GeneratedImage<PixelHSL32>(
      64, 2, [](int x, int) { return std::bit_cast<HSL_struct>(uint32_t(x) * 0x010101); });
  const TestImage spread(OVRA_IMAGE_HSL32);
  ASSERT_TRUE(ovraColorEqualize(spread, dim, 0));
  const std::vector<uint32_t> before = Words(dim), after = Words(spread);
  for (size_t i = 0; i < before.size(); ++i) {
    // Hue, saturation and alpha must stay as they were while lightness spreads about fourfold.
    EXPECT_EQ(after[i] >> 8, before[i] >> 8);
    EXPECT_NEAR(after[i] & 255, 4 * (before[i] & 255), 4);
  }
  ASSERT_TRUE(ovraColorEqualize(spread, dim, 1));
  // The planes were equal before, so each must end where lightness alone did.
  EXPECT_EQ(Words(spread)[40], (after[40] & 255) * 0x010101);
}

TEST(ColourBCG, CorrectsEachPlaneByItsOwnParameters) {
  const TestImage image = Halves(0x808080, 0x808080);
  // At the middle grey of 128 the expected result is the first parameter itself. Three different
  // ones would reveal swapped planes.
  const BCGParameters_struct red{200, 45, 1}, green{128, 45, 1}, blue{50, 45, 1};
  ASSERT_TRUE(ovraColorBCGTransform(image, image, &red, &green, &blue, nullptr));
  EXPECT_EQ(Words(image)[0], 200u << 16 | 128 << 8 | 50);
}

TEST(ColourValues, KeepAlphaOnlyInTheSecondVersionAndTakeWhiteZFirst) {
  // The bytes run blue, green, red, alpha, so this is pure red with an alpha of 200.
  const TPixColor32_union red{0, 0, 255, 200}, white{255, 255, 255, 0};
  // Hue 0, saturation 255 and lightness 76, which is 0.299 x 255 rounded. Alpha becomes 0 here,
  // while the second version keeps 200, or 0xC8.
  EXPECT_EQ(std::bit_cast<uint32_t>(ovraChangeColorSpace(&red, 0, 1)), 0x0000FF4Cu);
  EXPECT_EQ(std::bit_cast<uint32_t>(ovraChangeColorSpace2(&red, 0, 1, 0, nullptr).bytes),
            0xC800FF4Cu);
  // Z, Y and X of the white point in this order. White then has no colour, so its second plane is
  // 0; with X and Z exchanged it would not be.
  const WhiteReference daylight{1.088754, 1, 0.950456}, none{};
  EXPECT_NEAR(ovraChangeColorSpace2(&white, 0, 4, 0, &daylight).cie.plane2, 0, 1e-6);
  // A reference of zeros must not lead to an infinite value or a NaN.
  EXPECT_TRUE(std::isfinite(ovraChangeColorSpace2(&white, 0, 4, 0, &none).cie.plane1));
}

TEST(ColourHistogram, AveragesHuesAroundTheCircle) {
  const TestImage image = ImageOf<PixelHSL32>({{{9, 0, 250, 0}, {9, 255, 10, 0}}});
  const CallerResult<ColorHistogramResult_struct> result(
      ovraColorHistogram2(image, 0, 1, nullptr, nullptr));
  // On a circle of 256 the hue 250 is -6, so the mean with 10 is 2 and both lie 8 from it. A plain
  // mean would be 130. Saturation does not wrap: 0 and 255 lie 127.5 from their mean.
  EXPECT_EQ(result->plane1.mean, 2);
  EXPECT_EQ(result->plane1.stdDev, 8);
  EXPECT_EQ(result->plane2.stdDev, 127.5);
  // No classes were asked for, yet one is expected.
  EXPECT_EQ(result->plane3.classCount, 1);
}

TEST(ColourHistogram, DescribesOnlyMaskedPixelsInCIEModes) {
  const TestImage image = Halves(0xFFFFFF, 0x0000FF),
                  left = GeneratedImage<PixelU8>(20, 10, [](int x, int) { return x < 10; });
  const CallerResult<ColorHistogramResult_struct> result(
      ovraColorHistogram2(image, 4, 4, nullptr, left));
  EXPECT_EQ(result->plane1.numPixels, 100);
  // White has a lightness of 100. A blue pixel let through by the mask would pull the minimum
  // down.
  EXPECT_NEAR(result->plane1.min, 100, 0.01);
  EXPECT_NEAR(result->plane1.max, 100, 0.01);
  EXPECT_NEAR(result->plane3.mean, 0, 0.01);
}

TEST(Bayer, AFlatFrameIsFlatToItsCorners) {
  for (int cell = 0; cell < 4; ++cell) {
    // Each 2 x 2 cell holds one 100, two 70 and one 40, for red, green and blue. Bit 0 of `cell`
    // shifts the pattern by a column and bit 1 by a row, so all four layouts must give the same
    // flat colour, borders included.
    const TestImage raw = GeneratedImage<PixelU8>(37, 4, [&](int x, int y) {
      return 100 - 30 * ((x ^ cell) & 1) - 30 * ((y ^ cell >> 1) & 1);
    });
    TestImage colour(OVRA_IMAGE_RGB32);
    ASSERT_TRUE(ovraBayerToRGB(raw, colour, cell, 0, 1, 1, 1));
    EXPECT_EQ(Words(colour), std::vector<uint32_t>(37 * 4, 100 << 16 | 70 << 8 | 40));
    ASSERT_TRUE(ovraBayerToRGB(raw, colour, cell, 0, 3, 0.5, NAN));
    // The gains take red to 300, held at 255, and green to 35; a NaN gain must give 0.
    EXPECT_EQ(Words(colour), std::vector<uint32_t>(37 * 4, 255 << 16 | 35 << 8));
    // A single column has no whole 2 x 2 cell but must still be accepted.
    EXPECT_TRUE(ovraBayerToRGB(RandomImage<PixelU16>(1, 3), colour, cell, 0, 1, 1, 1));
  }
}

TEST(ColourPreview, CopiesWhatItDoesNotPaintAndRefusesABadMode) {
  const TestImage image = Halves(0xFF0000, 0x0000FF), preview(OVRA_IMAGE_RGB32);
  HostRegion region(RegionOf({{OVRA_CONTOUR_RECT, {0, 0, 4, 4}}}));
  const ColorPlaneRange all{0, 255}, bright{100, 255};
  HostError error;
  GW_ColorThresholdPreview(image.ref(), preview.ref(), &bright, &all, &all, 7, 0, &error);
  // The left half has a first plane of 255 and is painted 7; the right half has 0 there, below
  // 100, and is copied.
  EXPECT_EQ(Words(preview), Words(Halves(7, 0x0000FF)));
  GW_ColorThresholdPreview_v2(image.ref(), preview.ref(), region, &all, &all, &all, 9, 77, &error);
  // The ranges accept all values, so here the region decides: pixel 0 lies within it, pixel 8
  // beyond its right side.
  EXPECT_EQ(Words(preview)[0], 9u);
  EXPECT_EQ(Words(preview)[8], 0xFF0000u);
  GW_ColorThresholdPreview(image.ref(), preview.ref(), &bright, &all, &all, 7, 77, &error);
  EXPECT_EQ(error.Take(), kBadColorMode);
}

TEST(ColourMatch, ScoresEachContourAndDistrustsEmptySpectra) {
  const TestImage image = Halves(0xFF0000, 0x0000FF);
  const TestContour red{OVRA_CONTOUR_OVAL, {1, 1, 8, 8}}, blue{OVRA_CONTOUR_RECT, {12, 2, 30, 8}},
      outside{OVRA_CONTOUR_RECT, {50, 50, 60, 60}};
  const CallerResult<ColorSpectrumInfo> learnt(ovraLearnColor(image, RegionOf({red}), 1, 80));
  ASSERT_EQ(learnt->count, 30);
  // Pure red puts the whole weight into a single entry.
  EXPECT_EQ(learnt->values[1], 1);
  // Reads the spectrum anew at each call, so that the changes made to it below take effect.
  const auto scores = [&] {
    int32_t count;
    const CallerResult<int32_t> found(
        ovraMatchColor(image, learnt.get(), RegionOf({red, blue, outside}), &count));
    return std::vector(found.get(), found.get() + count);
  };
  // The same colour scores 1000 and one with nothing in common 0; a contour outside the image has
  // no pixels to judge and gets -1000.
  EXPECT_EQ(scores(), (std::vector{1000, 0, -1000}));
  // Takes away the one weight, which leaves nothing to compare with.
  learnt->values[1] = 0;
  EXPECT_EQ(scores(), (std::vector{-1000, -1000, -1000}));
  // Each value is finite, but their sum overflows a double.
  learnt->values[5] = learnt->values[9] = 1e308;
  EXPECT_EQ(scores(), (std::vector{-1000, -1000, -1000}));
  // An infinite entry makes the call fail as a whole, instead of giving each contour -1000.
  learnt->values[5] = INFINITY;
  EXPECT_TRUE(scores().empty());
  EXPECT_EQ(Status(ovraGetLastError()), kBadColorSpectrum);
}

}  // namespace
