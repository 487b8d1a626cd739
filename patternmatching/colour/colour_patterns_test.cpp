/*
 * Tests colour templates from learning to matching, through the C calls, the host calls and some
 * of the classes beneath them. Most tests draw trays of coloured badges with ColourTray, learn one
 * badge with Learnt and compare what Find returns with the poses drawn. Others check the counting
 * of pixels in sliding and turned windows, the flags of ignored colours and the statuses of
 * refused calls. The last two save templates to bytes, change these and load them again, and
 * therefore depend on exact offsets in the layout.
 */
#include "gw.h"
#include "patternmatching/colour/colour_search.h"
#include "patternmatching/store/extra_info.h"
#include "testing/checks.h"
#include "testing/files.h"
#include "testing/found_parts.h"

using namespace PatternMatching;
using namespace PatternMatching::Colour;

namespace {

// Round badges with an F, which is orange on those of `right` and turquoise on those of `wrong`.
TestImage ColourTray(int width, int height, const std::vector<PartPose>& right,
                     const std::vector<PartPose>& wrong = {}) {
  const TestImage orange = TrayOfParts(width, height, right);
  const TestImage turquoise = TrayOfParts(width, height, wrong);
  return GeneratedImage<PixelRGB32>(width, height, [&](int x, int y) {
    // Badges have a radius of 32 pixels, and all outside them is a uniform grey.
    const auto holds = [&](const PartPose& p) { return std::hypot(x - p.x, y - p.y) < 32; };
    if (std::ranges::none_of(right, holds) && std::ranges::none_of(wrong, holds))
      return RGB_struct{60, 60, 60, 0};
    // What the grey drawings have above 50 becomes colour. A surplus of 100 gives the channels 30,
    // 115, 200 on a right badge and 130, 165, 77 on a wrong one.
    const int a = PixelsOf<PixelU8>(orange)(x, y) - 50, b = PixelsOf<PixelU8>(turquoise)(x, y) - 50;
    return RGB_struct{uint8_t(30 + b), uint8_t(40 + a * 3 / 4 + b * 5 / 4),
                      uint8_t(110 + a * 9 / 10 - b / 3), 0};
  });
}

TestImage Learnt(ColorPatternLearnOptions_struct options) {
  // The badge is centred on the middle pixel of 57 by 61. Its radius passes the sides of the
  // image, so only the corners stay grey.
  TestImage pattern = ColourTray(57, 61, {{28, 30, 0}});
  EXPECT_EQ(Outcome(ovraLearnColorPattern(pattern, &options)), kSuccess);
  return pattern;
}

// A failure is thrown.
First::Matches Find(const TestImage& image, const TestImage& pattern, uint32_t mode,
                    uint32_t features, uint32_t strategy = 1) {
  // Asks for up to six matches of at least 900, with sensitivity 1 and equal weight for colour and
  // shape.
  const ColorPatternMatchOptions_struct options{mode, features, 0,        1, nullptr, 0,
                                                500,  1,        strategy, 6, 900};
  int32_t count;
  const CallerResult<PatternMatchRecord> found(
      ovraMatchColorPattern(image, pattern, &options, nullptr, &count));
  // A null result throws here, before the count is read.
  ThrowIfError(Outcome(found != nullptr));
  return {found.get(), found.get() + count};
}

TEST(ColourPatterns, OnlyPartsOfTheRightColourScoreHigh) {
  const TestFolder folder;
  // `loaded` takes the template through a file, and must later give the same matches as `pattern`
  // bit for bit.
  const TestImage pattern = Learnt({0, 0, 80, 0, nullptr, 0}), loaded;
  ASSERT_TRUE(ovraWriteLumenoFile(pattern, folder / "a", nullptr) &&
              ovraReadLumenoFile(loaded, folder / "a", nullptr, nullptr));
  struct Case {
    uint32_t mode, features;
    double degrees, pixels;
    size_t count;
  };
  // Features 2 finds all four badges, since the wrong ones differ in colour alone. Features 1 goes
  // by colour and places the matches only to within 8 pixels. The template learnt with mode 0
  // serves for both modes.
  for (const Case& c : {Case{1, 0, 0, 0.3, 2}, Case{1, 1, 0, 8, 2}, Case{1, 2, 0, 0.3, 4},
                        Case{2, 0, 37, 0.7, 2}, Case{2, 0, 250, 0.7, 2}}) {
    const std::vector<PartPose> right{{55.4, 52.2, c.degrees}, {190.7, 150.5, c.degrees}};
    const TestImage tray =
        ColourTray(250, 210, right, {{185, 55, c.degrees}, {60, 155, c.degrees}});
    const First::Matches found = Find(tray, pattern, c.mode, c.features);
    EXPECT_EQ(found.size(), c.count) << c.features << ", " << c.degrees;
    for (const PartPose& part : right) {
      EXPECT_TRUE(std::ranges::any_of(found,
                                      [&](const PatternMatchRecord& match) {
                                        return std::hypot(match.position.x - part.x,
                                                          match.position.y - part.y) < c.pixels &&
                                               std::abs(match.rotation - c.degrees) < 1.5;
                                      }))
          << c.features << ", " << c.degrees;
    }
    EXPECT_EQ(BitsOf(Find(tray, loaded, c.mode, c.features)), BitsOf(found));
  }
}

TEST(ColourPatterns, TheBottomRightWindowIsScanned) {
  // The window of this badge has its corner at 139 - 28 = 111 and 149 - 30 = 119. These are also
  // the last positions, 168 - 57 and 180 - 61, which the scan visits whatever its step.
  const First::Matches found = Find(ColourTray(168, 180, {{139, 149, 0}}),
                                    Learnt({1, 1, 80, 0, nullptr, 0}), 1, 1, /*strategy=*/4);
  ASSERT_EQ(found.size(), 1);
  EXPECT_EQ(found[0].score, 1000);
}

// The colours lead to windows that lie far off, between two badges.
TEST(ColourPatterns, BadgesSideBySideAreAllFound) {
  struct Case {
    uint32_t mode;
    int pitch, farthest;
    double degrees, tolerance;
  };
  // Radii of 32 leave gaps of 18 pixels at a pitch of 82 and of 6 at a pitch of 70. The turned
  // case runs with a single shift.
  for (const auto& [mode, pitch, farthest, degrees, tolerance] :
       {Case{1, 82, 27, 0, 0.5}, Case{2, 70, 0, 37, 1.5}}) {
    const TestImage pattern = Learnt({mode, 0, 80, 0, nullptr, 0});
    // The scan starts at 0 in every tray, so each shift puts the badges elsewhere on its grid.
    for (int shift = 0; shift <= farthest; shift += 3) {
      std::vector<PartPose> badges;
      // Three columns and two rows make six badges, just as many as Find asks for. At the largest
      // shift the last one ends at 40 + 27 + 164 + 32 = 263, within the width of 274.
      for (int i = 0; i < 6; ++i)
        badges.push_back({40.0 + shift + pitch * (i % 3), 40.0 + shift + pitch * (i / 3), degrees});
      const TestImage tray = ColourTray(110 + 2 * pitch, 110 + pitch, badges);
      EXPECT_TRUE(AreAt(Find(tray, pattern, mode, 0, /*strategy=*/4), badges, tolerance))
          << pitch << ", " << shift;
    }
  }
}

TEST(ColourPatterns, ABadgeInIgnoredColoursBesideAnotherIsNoMatch) {
  const TestImage badges = ColourTray(170, 110, {{55, 45, 0}, {115, 45, 0}});
  const TestImage tray = GeneratedImage<PixelRGB32>(170, 110, [&](int x, int y) {
    const RGB_struct seen = PixelsOf<PixelRGB32>(badges)(x, y);
    // From column 85 on, midway between the centres, all channels take the red value: the F stays
    // visible but has no hue. The badges overlap a little, as their centres lie 60 apart.
    return x < 85 ? seen : RGB_struct{seen.red, seen.red, seen.red, 0};
  });
  const TestImage pattern = Learnt({2, 0, 80, /*ignoreMode=*/3, nullptr, 0});
  EXPECT_TRUE(AreAt(Find(tray, pattern, 2, 0, /*strategy=*/4), {{55, 45, 0}}, 1));
}

TEST(ColourPatterns, ACutOfAPatchworkLeadsBackToItsPlace) {
  const auto clothAt = [](int x, int y) {
    // Seven colours of patches 23 pixels wide; the number changes by 1 to the right and by 3
    // downwards, so neighbours always differ.
    const int patch = (x / 23 + 3 * (y / 23)) % 7;
    return RGB_struct{uint8_t(60 + 40 * (patch % 3)), uint8_t(20 + 30 * patch),
                      uint8_t(220 - 30 * (3 * patch % 7)), 0};
  };
  const TestImage cloth = GeneratedImage<PixelRGB32>(120, 100, clothAt);
  const ColorPatternLearnOptions_struct byColours{1, 1, 80, 0, nullptr, 0};
  for (int i = 0; i < 30; ++i) {
    // The remainders keep the cut of 40 by 35 inside the cloth: at most 79 + 40 = 119 of 120
    // columns and 64 + 35 = 99 of 100 rows.
    const int left = 7 * i % 80, top = 11 * i % 65;
    const TestImage cut = GeneratedImage<PixelRGB32>(
        40, 35, [&](int x, int y) { return clothAt(left + x, top + y); });
    ASSERT_TRUE(ovraLearnColorPattern(cut, &byColours));
    const First::Matches found = Find(cloth, cut, 1, 1, /*strategy=*/2);
    ASSERT_FALSE(found.empty()) << i;
    // ScoreOfDistance gives 1000 only for distance 0, so the climb must end on a window with the
    // very colours of the cut.
    EXPECT_FLOAT_EQ(found[0].score, 1000) << i;
  }
}

TEST(ColourPatterns, SlidingAndTurnedWindowsCountTheirPixels) {
  const TestImage image = RandomImage<PixelHSL32>(200, 90);
  // The region starts at pixel (5, 5) and measures 195 by 85; the positions below are relative to
  // its corner.
  BinnedRegion region(image, {5, 5, 200, 90}, 30, 80);
  for (const int step : {1, 3}) {
    SlidingWindow window(region, 41, 32, step);
    // Each move builds on the counts of the window before. The list has short moves, moves back
    // and a long jump, and from 6 to 7 a move that is no multiple of step 3. The last window ends
    // on the bottom row, 53 + 32 = 85.
    for (const auto [x, y] :
         {Point_struct{0, 0}, {3, 6}, {9, 3}, {6, 3}, {7, 3}, {150, 50}, {147, 53}})
      EXPECT_EQ(window.MoveTo({x, y}), region.CountsOf({x, y, x + 41, y + 32}, step)) << x;
  }
  // What lies outside the region is not counted. The rectangle would span 180 to 201 and 65 to 96,
  // and is cut to 195 and 85.
  EXPECT_EQ(region.CountsOf(ComputeRotatedRectCorners({190, 80}, 21, 31, 0)),
            region.CountsOf({180, 65, 195, 85}, 1));
  const BinCounts turned = region.CountsOf(ComputeRotatedRectCorners({90, 40}, 41, 31, 1));
  // The bins together hold as many pixels as were visited, about 41 * 31 = 1271; the turned edges
  // make the number inexact.
  EXPECT_NEAR(std::reduce(turned.begin(), turned.end()), 41 * 31, 40);
}

TEST(ColourPatterns, AnIgnoredColourKeepsItsSaturationAtEverySensitivity) {
  std::array<double, 58> spectrum{};
  // Bin 11 is the second of pair 5. Coarser spectra halve the number of the pair, 5 to 2 to 1, but
  // keep the place in it: 2 * 2 + 1 = 5 and 2 * 1 + 1 = 3.
  spectrum[2 * 5 + 1] = 1;
  const ColorToIgnore_struct colour{58, spectrum.data()};
  const auto learnt =
      GetPatternTemplateDescriptors(Learnt({1, 1, 80, 2, &colour, 1})).colourTemplate;
  for (const auto& [sensitivity, bin] : {std::pair(0, 3), {1, 5}, {2, 11}}) {
    BinFlags expected{};
    // The last bin is expected too, although the given spectrum has no share there.
    expected[bin] = expected[BinCountOf(sensitivity) - 1] = 1;
    EXPECT_EQ(learnt->whole.entries[sensitivity][0].flags, expected);
  }
}

TEST(ColourPatterns, RefusesWhatItCannotDo) {
  const TestImage tray = ColourTray(80, 80, {}), colours = Learnt({1, 1, 80, 0, nullptr, 0});
  const auto learn = [&](const TestImage& image, ColorPatternLearnOptions_struct options) {
    return Outcome(ovraLearnColorPattern(image, &options));
  };
  // The first share is 0.99 and the others are 0, so the sum falls short of 1.
  const std::array<double, 58> tooLittle{0.99};
  const ColorToIgnore_struct bad{58, tooLittle.data()};
  EXPECT_EQ(learn(colours, {2, 1, 80, 0, nullptr, 0}), kColorMatchRotationWithoutShape);
  EXPECT_EQ(learn(colours, {1, 1, 80, 0, &bad, 1}), kColorLearnBadIgnoredColors);
  EXPECT_EQ(learn(tray, {1, 0, 80, 0, nullptr, 0}), kColorTemplateContrastTooLow);
  EXPECT_EQ(learn(TestImage(OVRA_IMAGE_RGB32, 9, 9), {1, 1, 80, 1, nullptr, 0}),
            kColorLearnNoColors);
  EXPECT_EQ(learn(TestImage(OVRA_IMAGE_RGB32, 7, 9), {}), kColorTemplateTooSmall);
  EXPECT_EQ(learn(TestImage(OVRA_IMAGE_U8, 9, 9), {}), kNotAColorImage);

  // `colours` was learnt with mode 1 and features 1, so it knows neither shape nor rotation. The
  // next two statuses also need its template to outlast the failed attempts to learn it anew.
  EXPECT_EQ(StatusOf([&] { Find(tray, colours, 1, 0); }), kColorTemplateNoShapeFeatures);
  EXPECT_EQ(StatusOf([&] { Find(tray, colours, 2, 0); }), kColorRotationNotLearned);
  EXPECT_EQ(StatusOf([&] { Find(tray, colours, 1, 1, 0); }), kBadSearchStrategy);
  // The image is 40 pixels wide and the template 57, so there is no position to search.
  EXPECT_EQ(StatusOf([&] { Find(ColourTray(40, 80, {}), colours, 1, 1); }), kNoPixels);
  EXPECT_EQ(StatusOf([&] { Find(tray, tray, 1, 1); }), kNoColorTemplate);
}

TEST(ColourPatterns, TheHostLearnsAndMatchesWithSetups) {
  const TestImage pattern = ColourTray(57, 61, {{28, 30, 0}});
  HostArray<uint8_t> learnSetup, matchSetup;
  HostError error;
  int32_t count = 0;
  std::vector<double> white(58);
  // The last of the 58 bins holds the entire share of the colour to ignore.
  white.back() = 1;
  GW_SetupLearnColorPattern(learnSetup, 2, 0, 0, HostArray2D<double>(1, 58, white), 300, &error);
  GW_LearnColorPattern(pattern.ref(), learnSetup, &error);
  // Counted from 0, mode 1 is the search for turned parts and strategy 0 is the first one.
  GW_SetupMatchColorPattern(matchSetup, 1, 0, 2, 0, 1, 10, 500, nullptr, &error);
  GW_MatchColorPattern(ColourTray(120, 100, {{70, 50, 120}}).ref(), nullptr, pattern.ref(),
                       matchSetup, 2, 900, nullptr, &count, &error);
  EXPECT_EQ(error.Take(), kSuccess);
  // Two matches were requested, but the tray holds one badge.
  EXPECT_EQ(count, 1);
  // One ignored colour adds 58 doubles, 58 * 8 = 464 bytes, to the 52 of the rest.
  EXPECT_EQ(learnSetup.elements().size(), 52 + 464);
  EXPECT_EQ(matchSetup.elements().size(), 660);
}

TEST(ColourPatterns, TheEarlierLayoutHasNoHueFlag) {
  constexpr size_t kFlag = 84'680;
  const TestImage oneHue = GeneratedImage<PixelHSL32>(24, 24, [](int x, int y) {
    return HSL_struct{uint8_t(x < 9 && y < 14 ? 60 : 200), 200, 30, 0};
  });
  ASSERT_TRUE(ovraLearnColorPattern(oneHue, nullptr));
  const TestImage badge = Learnt({1, 0, 80, 0, nullptr, 0});
  for (const TestImage* pattern : {&badge, &oneHue}) {
    // Takes its parts by value, because the exchange function serves loading as well and wants
    // them changeable.
    const auto saved = [](Descriptors parts) {
      std::vector<uint8_t> bytes(6'000'000);
      Lumeno::StrPropertyExchangeSave save(bytes);
      ThrowIfError(ExchangeColourPatternTemplate(save, parts, nullptr, 0x71000));
      bytes.resize(save.Position());
      return bytes;
    };
    const std::vector<uint8_t> current = saved(GetPatternTemplateDescriptors(*pattern));
    // The flag is 1 for the badge and 0 for the other pattern, so both values are put to the test.
    EXPECT_EQ(current[kFlag], pattern == &badge);
    std::vector<uint8_t> earlier = current;
    // Without these 16 bytes the template has the earlier layout. Loading must then find the flag
    // by other means, and saving again must give the current bytes.
    earlier.erase(earlier.begin() + kFlag, earlier.begin() + kFlag + 16);
    Lumeno::StrPropertyExchangeLoad load(earlier);
    Descriptors loaded;
    ASSERT_EQ(ExchangeColourPatternTemplate(load, loaded, *pattern, 0x61000), kSuccess);
    EXPECT_TRUE(saved(loaded) == current);
  }
}

TEST(ColourPatterns, DamagedTemplatesAreRefused) {
  const TestImage pattern = Learnt({1, 1, 80, 0, nullptr, 0});
  Descriptors parts = GetPatternTemplateDescriptors(pattern);
  // A template without shape ends with the 16 bytes of the hue flag: 84,680 + 16 = 84,696.
  std::vector<uint8_t> sound(84'696);
  Lumeno::StrPropertyExchangeSave save(sound);
  ASSERT_EQ(ExchangeColourPatternTemplate(save, parts, nullptr, 0x71000), kSuccess);
  ASSERT_EQ(save.Position(), sound.size());
  constexpr size_t kEntry = 56 + 104;
  // Each case overwrites four bytes at an offset and names the status that loading must give. The
  // first shows that not every change is refused.
  for (const auto& [offset, value, expected] : {std::tuple<size_t, int32_t, Status>{8, 9, kSuccess},
                                                {0, 0, kColorTemplateBadHueData},
                                                {24, 62, kColorTemplateBadGeometry},
                                                {48, 1, kDataEndEarly},
                                                {kEntry + 8, 0, kColorTemplateBadSteps},
                                                {kEntry + 256, 58, kColorTemplateBadSpectrum},
                                                {kEntry + 1'268, 16, kColorTemplateBadSpectrum}}) {
    // A fresh copy for each case, so that the damage does not add up.
    std::vector<uint8_t> bytes = sound;
    std::memcpy(&bytes[offset], &value, sizeof value);
    Lumeno::StrPropertyExchangeLoad load(bytes);
    EXPECT_EQ(ExchangeColourPatternTemplate(load, parts, pattern, 0x71000), expected) << offset;
  }
}

}  // namespace
