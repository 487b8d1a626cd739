// The forms for the graphical environment and the private ones, mostly against the C functions.
#include <gtest/gtest.h>

#include "frame/calls/results.h"
#include "operators/statistics/histogram.h"
#include "private/colour.h"
#include "testing/checks.h"
#include "testing/host.h"
#include "testing/regions.h"

// Stands at global scope, where lookup by argument type can find it from inside gtest and
// std::vector. EXPECT_EQ needs it for single triples and for whole lists of them.
static bool operator==(GW_ColorTriple a, GW_ColorTriple b) {
  return a.plane1 == b.plane1 && a.plane2 == b.plane2 && a.plane3 == b.plane3;
}

namespace {

// The base is cleared first, then `counts` is built, and only then does the constructor body store
// it as the report's `histogram`. A host call that fills the report therefore leaves its classes
// in `counts`.
struct HostReport : GW_HistogramReport {
  HostReport() : GW_HistogramReport{} { histogram = counts; }
  HostArray<int32_t> counts;
};

// Each test starts with fresh images and no error. Take() hands over the code and clears it, so a
// test that expects a failure must take it before the end, or TearDown fails.
class HostColour : public testing::Test {
 protected:
  const TestImage image = RandomImage<PixelRGB32>(21, 6);
  // Smaller than the image, and zero wherever x + y is divisible by 3. Each row of 9 has 3 zeros,
  // so 6 * 4 = 24 pixels count.
  const TestImage mask = GeneratedImage<PixelU8>(9, 4, [](int x, int y) { return (x + y) % 3; });
  const TestImage expected{OVRA_IMAGE_RGB32}, found{OVRA_IMAGE_RGB32};
  GW_GRImage_struct inPlace{};
  HostError error;

  void TearDown() override { EXPECT_EQ(error.Take(), kSuccess); }
};

TEST_F(HostColour, IntegersAndTriplesConvertAloneAndInListsAndTables) {
  // 0xC86432 holds 200, 100 and 50. Its triple is rounded to whole numbers and leads back to a
  // green of 99, hence 0xC86332 in `back`. The grey 0x070707 returns unchanged.
  const std::vector<uint32_t> integers{0xC86432, 0x070707}, back{0xC86332, 0x070707};
  const std::vector<GW_ColorTriple> triples{{14, 153, 200}, {0, 0, 7}};
  GW_ColorTriple triple;
  const HostArray<GW_ColorTriple> list;
  const HostArray2D<GW_ColorTriple> table;
  GW_IntegerToColor(integers[0], HostArray(integers), HostArray2D(2, 1, integers), 2, &triple, list,
                    table, &error);
  EXPECT_EQ(triple, triples[0]);
  EXPECT_EQ(list.elements(), triples);
  EXPECT_EQ(table.cells(), triples);

  uint32_t integer;
  const HostArray<uint32_t> integerList;
  const HostArray2D<uint32_t> integerTable;
  // Takes the results of the first conversion as its input, so a mistake there shows up here as
  // well.
  GW_ColorToInteger(triple, list, table, 2, &integer, integerList, integerTable, &error);
  EXPECT_EQ(integer, back[0]);
  EXPECT_EQ(integerList.elements(), back);
  EXPECT_EQ(integerTable.cells(), back);
  // The cells alone could not tell two rows of one from one row of two.
  EXPECT_EQ(integerTable.rows(), 2u);

  // The private forms return a pointer to their results instead of filling an array of the host.
  const CallerResult<GW_ColorTriple> there(Priv_IntegerToColor(integers.data(), 2, 2));
  const CallerResult<uint32_t> again(Priv_ColorToInteger(there.get(), 2, 2));
  EXPECT_EQ(std::vector(there.get(), there.get() + 2), triples);
  EXPECT_EQ(std::vector(again.get(), again.get() + 2), back);
}

TEST_F(HostColour, SingleColoursTakeWhiteXFirst) {
  uint8_t red, green, blue;
  GW_ColorToRGB(2, 14, 153, 200, &red, &green, &blue, &error);
  // As ints, the bytes are printed as numbers and not as characters if the check fails.
  EXPECT_EQ((std::vector<int>{red, green, blue}), (std::vector{200, 99, 50}));
  const TPixColor32_union colour{blue, green, red, 0};
  // The structure declares z before x, while the host call takes x, y, z. With 0.8 and 1.2 as
  // different values, a call that mixed up the two orders would give another colour.
  const WhiteReference white{.z = 1.2, .y = 1, .x = 0.8};
  double l, a, b;
  // Captures l, a and b by reference, so it checks whatever the latest host call wrote. The
  // comparison is exact, without a tolerance.
  const auto expectLab = [&](const WhiteReference* against) {
    const CIEColorRecord lab = ovraChangeColorSpace2(&colour, 0, 4, 0, against).cie;
    EXPECT_EQ((std::vector{l, a, b}), (std::vector{lab.plane1, lab.plane2, lab.plane3}));
  };
  GW_RGBToColor(4, red, green, blue, 0, &l, &a, &b, &error);
  expectLab(nullptr);
  GW_RGBToColor_v2(4, red, green, blue, 0, white.x, white.y, white.z, &l, &a, &b, &error);
  expectLab(&white);
}

TEST_F(HostColour, PlanesComeOutAndGoBackIn) {
  const TestImage planes[3];
  for (const int selector : {0, 1, 2, 3, 4, 5, 6, 7}) {
    // The string gives the mode for each selector: 0 to 2 use mode 0, 3 to 5 mode 1, 6 mode 2 and
    // 7 mode 3. The string below gives the plane, so selector 4 is compared with plane 1 of mode
    // 1.
    GW_ExtractColorPlanes(image.ref(), planes[0].ref(), planes[1].ref(), planes[2].ref(),
                          "00011123"[selector] - '0', &error);
    // With an empty destination the plane replaces the source, so each selector needs a copy of
    // its own.
    const TestImage single = image;
    GW_GRImage_struct none{};
    GW_ExtractSingleColorPlane(single.ref(), &none, selector, &error);
    EXPECT_TRUE(SamePixels(single, planes["01201222"[selector] - '0'])) << selector;
  }
  // After the loop the planes are those of mode 3. Written back as mode 0, they do not simply
  // restore the image. The C function has to run first, because the host call then changes `image`
  // in place.
  ASSERT_TRUE(ovraReplaceColorPlanes(expected, image, 0, planes[0], planes[1], planes[2]));
  GW_ReplaceColorPlane(image.ref(), &inPlace, planes[0].ref(), planes[1].ref(), planes[2].ref(), 0,
                       &error);
  EXPECT_TRUE(SamePixels(image, expected));
}

TEST_F(HostColour, AShortTableMapsItsLowBytesUnderTheMask) {
  const TestImage greys = ImageOf<PixelRGB32>({{{1, 1, 1, 9}, {1, 1, 1, 9}, {2, 2, 2, 9}}});
  // Pixel 0 has mask 0 and stays. Pixel 1 takes entry 1: 306 is stored as its low byte 50, and the
  // third table gives 60. Pixel 2 finds no entry 2 in the first table and keeps its 2, but takes
  // 70 from the third. The empty second table leaves its plane alone.
  GW_ColorLookup(greys.ref(), found.ref(), mask.ref(), HostArray<int16_t>{0, 256 + 50},
                 HostArray<int16_t>(), HostArray<int16_t>{0, 60, 70}, 0, &error);
  EXPECT_TRUE(
      SamePixels(found, ImageOf<PixelRGB32>({{{1, 1, 1, 9}, {60, 1, 50, 9}, {70, 2, 2, 9}}})));
}

TEST_F(HostColour, CorrectionsAndThresholdEqualTheCFunctions) {
  ASSERT_TRUE(ovraColorEqualize(expected, image, 1));
  GW_ColorEqualize(image.ref(), found.ref(), 1, &error);
  EXPECT_TRUE(SamePixels(found, expected));

  // Each set differs from 128, 45, 1 in another field, so planes given the wrong set would show.
  const BCGParameters_struct bright{200, 45, 1}, steep{128, 60, 1}, bent{128, 45, 2};
  ASSERT_TRUE(ovraColorBCGTransform(expected, image, &bright, &steep, &bent, mask));
  GW_ColorBCGLookup(image.ref(), mask.ref(), found.ref(), &bright, &steep, &bent, &error);
  EXPECT_TRUE(SamePixels(found, expected));

  // Of the two pixels only the second lies under a mask value other than zero, so only it goes
  // from 128 to 200.
  const TestImage grey = ImageOf<PixelU8>({{128, 128}}), result;
  ASSERT_TRUE(ovraBCGTransform(result, grey, &bright, mask));
  EXPECT_TRUE(SamePixels(result, ImageOf<PixelU8>({{128, 200}})));
  // Source and destination are the same image here, which must not change the result.
  GW_BCGLookup(grey.ref(), mask.ref(), grey.ref(), &bright, &error);
  EXPECT_TRUE(SamePixels(grey, result));

  const ColorPlaneRange hues{200, 90}, saturations{60, 255}, levels{0, 180};
  // Must come before the host call, which overwrites `image` with the selection.
  ASSERT_TRUE(ovraColorThreshold(result, image, 7, 3, &hues, &saturations, &levels));
  GW_ColorThreshold(image.ref(), &inPlace, &hues, &saturations, &levels, 7, 3, &error);
  EXPECT_TRUE(SamePixels(image, result));
}

TEST_F(HostColour, HistogramsEqualTheCFunctions) {
  HostReport a, b, c;
  // Takes over the C function's result and compares it with what the last host call left in a, b
  // and c. The host call must therefore come first each time.
  const auto expectReports = [&](ColorHistogramResult_struct* given) {
    const CallerResult<ColorHistogramResult_struct> result(given);
    for (const auto& [host, plane] : {std::pair(&a, result->plane1), std::pair(&b, result->plane2),
                                      std::pair(&c, result->plane3)}) {
      EXPECT_EQ(host->counts.elements(), std::vector(plane.histogram, plane.histogram + 5));
      EXPECT_EQ(host->mean, plane.mean);
    }
  };
  GW_ColorHistogram(image.ref(), mask.ref(), 5, 1, &a, &b, &c, &error);
  expectReports(ovraColorHistogram(image, 5, 1, mask));
  // SelectionOf reads a maximum of 0 as 255, so `high` is 50 to 255 and `all` leaves its plane
  // unlimited.
  const ValueRange low{0, 150}, high{50, 0}, all{};
  GW_ColorHistogram_v3(image.ref(), mask.ref(), 5, 2, 1, 1, 1, &low, &high, &all, &a, &b, &c,
                       &error);
  expectReports(ovraColorHistogram3(image, 5, 2, nullptr, &low, &high, &all, mask));
  const WhiteReference white{.z = 1.2, .y = 1, .x = 0.8};
  GW_ColorHistogram_v2(image.ref(), mask.ref(), 5, 4, white.x, white.y, white.z, &a, &b, &c,
                       &error);
  expectReports(ovraColorHistogram2(image, 5, 4, &white, mask));

  HistogramReport own[3];
  ASSERT_TRUE(Ord_297(image, 5, &own[0], &own[1], &own[2], 4, mask, &white));
  // a, b and c still hold the means of the mode 4 call above, made with the same mask and white.
  EXPECT_EQ((std::vector{own[0].mean, own[1].mean, own[2].mean}),
            (std::vector{a.mean, b.mean, c.mean}));
  EXPECT_EQ(own[0].numPixels, 24);
}

TEST_F(HostColour, MatchesAreFlaggedFromTheMinimumUp) {
  const TestContour left{OVRA_CONTOUR_RECT, {0, 0, 5, 5}}, right{OVRA_CONTOUR_RECT, {9, 0, 15, 5}};
  const HostArray<double> spectrum;
  // Learns from the left rectangle only, so that below it should match itself perfectly while the
  // right one should not.
  GW_ColorLearn(image.ref(), 2, HostRegion(RegionOf({left})), 80, spectrum, &error);
  EXPECT_EQ(spectrum.elements().size(), 58u);
  const HostArray<int32_t> flags, scores;
  const double minimum = 1000;
  // The flags and scores come in the order of the contours: right first, then left.
  HostRegion both(RegionOf({right, left}));
  GW_ColorMatch(image.ref(), spectrum, both, &minimum, 80, flags, scores, &error);
  // The left contour scores exactly the minimum of 1000 and is flagged, so the limit is inclusive.
  EXPECT_EQ(flags.elements(), (std::vector{0, 1}));
  EXPECT_EQ(scores.elements().at(1), 1000);
  // A saturation threshold of 256 is refused, and the lists filled by the previous call must come
  // back empty.
  GW_ColorMatch(image.ref(), spectrum, both, &minimum, 256, flags, scores, &error);
  EXPECT_EQ(error.Take(), kBadSaturationThreshold);
  EXPECT_TRUE(flags.elements().empty() && scores.elements().empty());
}

TEST_F(HostColour, ABadModeIsRefusedBeforeAnythingIsWritten) {
  // One entry is enough to make the lookup depend on the mode. With three empty tables mode 4 is
  // accepted, as the end of this test shows.
  const HostArray<int16_t> table{1}, none;
  GW_ColorLookup(image.ref(), found.ref(), mask.ref(), table, none, none, 4, &error);
  EXPECT_EQ(error.Take(), kBadColorMode);
  const TestImage selected;
  const ColorPlaneRange dark{0, 9};
  GW_ColorThreshold(image.ref(), selected.ref(), &dark, &dark, &dark, 1, 4, &error);
  EXPECT_EQ(error.Take(), kBadColorMode);
  // Both destinations started empty, so a sum of 0 shows that neither was given a size.
  EXPECT_EQ(found->width + selected->width, 0);
  HostReport a, b, c;
  GW_ColorHistogram(image.ref(), mask.ref(), 5, 4, &a, &b, &c, &error);
  EXPECT_EQ(error.Take(), kBadColorMode);
  GW_ColorTriple triple;
  GW_IntegerToColor(1, nullptr, nullptr, 4, &triple, nullptr, nullptr, &error);
  EXPECT_EQ(error.Take(), kBadColorMode);

  // Black, and a lookup without tables, need no mode.
  GW_IntegerToColor(0, nullptr, nullptr, 4, &triple, nullptr, nullptr, &error);
  GW_ColorLookup(image.ref(), found.ref(), mask.ref(), none, none, none, 4, &error);
  EXPECT_TRUE(SamePixels(found, image));
}

}  // namespace
