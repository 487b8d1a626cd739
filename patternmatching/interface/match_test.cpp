/*
 * Draws parts at known poses, learns a template of the part, searches, and compares the matches
 * with the truth. FindPattern runs a PatternQuery, whose default options refine the result, and
 * AreAt checks the matches against the expected poses within a tolerance. Many tests share the
 * twelve poses of kParts, the tray that Tray draws from them and the templates that Learnt makes.
 * Others draw rings, chips, caps or textures that are hard for one matcher, and the last ones
 * cover threads, refused or random input and the host's entry point.
 */
#include <gmock/gmock.h>

#include <thread>

#include "frame/objects/match_records.h"
#include "geometry/turns.h"
#include "gw.h"
#include "platform/services/regions/angles.h"
#include "platform/services/regions/roi_shapes.h"
#include "testing/checks.h"
#include "testing/files.h"
#include "testing/found_parts.h"
#include "testing/host.h"
#include "testing/patterns.h"
#include "testing/regions.h"

namespace {

using Matches = std::vector<PatternMatchRecord4>;
using Options = std::vector<AdvancedSetupDataOption_struct>;

// The learn modes are also passed as algorithm numbers of the search, so both have to use the same
// values.
constexpr uint32_t kMatchers[] = {OVRA_LEARN_GREY_VALUES, OVRA_LEARN_GRADIENTS};
constexpr RotationAngleRange kCircle = {0, 360};
constexpr int kTrayWidth = 450, kTrayHeight = 280;

// Rows of five, five and two parts, which PartsAt picks by index. The first two lie on either side
// of 0 degrees, at 359.6 and 0.4, to try the wrap of the angle.
const std::vector<PartPose> kParts = {
    {50.3, 50.6, 359.6},   {136.5, 48.2, 0.4},    {222.9, 51.5, 17.3},  {310.1, 49, 45},
    {398.7, 50.9, 90},     {49.4, 138.3, 123.7},  {137, 140.5, 179.8},  {224.2, 139.1, 201.5},
    {311.6, 141.8, 243.2}, {397.5, 138.5, 270.5}, {51.8, 228.4, 301.9}, {138.1, 229.7, 342.4}};

TestImage Tray(uint32_t type = OVRA_IMAGE_U8) {
  std::vector<PartPose> all = kParts;
  // The last two parts are mirror images in the free places of the third row. They are not in
  // kParts, so finding one makes a comparison fail.
  all.insert(all.end(), {{225, 228, 0, true}, {312, 229, 130, true}});
  return TrayOfParts(kTrayWidth, kTrayHeight, all, 3, type);
}

TestImage Learnt(RotationAngleRange angles, uint32_t type = OVRA_IMAGE_U8,
                 const Options& options = {}) {
  // One side is even and the other odd, so the template's middle lies between pixels in one
  // direction and on a pixel in the other.
  TestImage pattern = PartTemplate(56, 59, type);
  LearnPattern(pattern, angles, nullptr, options);
  return pattern;
}

std::vector<PartPose> PartsAt(std::initializer_list<int> indices) {
  std::vector<PartPose> parts;
  for (const int index : indices) parts.push_back(kParts[index]);
  return parts;
}

TEST(MatchPattern, FindsEveryPartOnATrayAndNoMirrorImage) {
  for (const uint32_t type : {OVRA_IMAGE_U8, OVRA_IMAGE_U16, OVRA_IMAGE_I16}) {
    const TestImage tray = Tray(type), pattern = Learnt(kCircle, type);
    for (const uint32_t algorithm : kMatchers) {
      // The limit of 20 exceeds the 14 parts on the tray, so a mirror image that scored 800 would
      // be reported too.
      const Matches matches = FindPattern(tray, pattern, {algorithm, 20, 800, {kCircle}});
      ASSERT_TRUE(AreAt(matches, kParts)) << type << " " << algorithm;
      // Matches come with the best first, so the last one bounds all the others.
      EXPECT_GT(matches.back().score, 985);
    }
  }
}

TEST(MatchPattern, FindsShiftedPartsOfOddAndEvenSize) {
  const std::vector<PartPose> parts = {{40.3, 41.6, 0}, {120.5, 37.9, 0}, {170, 100, 0}};
  const TestImage tray = TrayOfParts(210, 140, parts, 3);
  for (const int side : {56, 57}) {
    // The height is 113 less the width, so the sizes are 56 by 57 and 57 by 56, and each direction
    // is tried both even and odd.
    const TestImage pattern = PartTemplate(side, 113 - side);
    LearnPattern(pattern, {0, 0});
    for (const uint32_t algorithm : kMatchers) {
      const Matches matches = FindPattern(tray, pattern, {algorithm, 5});
      ASSERT_TRUE(AreAt(matches, parts, 0.06)) << side << " " << algorithm;
      // Corners are centres of pixels: with a side of 56 the right one lies 27.5, and not 28, from
      // the middle.
      EXPECT_FLOAT_EQ(matches[0].corner[2].x, matches[0].position.x + (side - 1) / 2.f);
      // The empty list at the end drops the default refinement, so a tolerance of 0.45 replaces
      // 0.06.
      EXPECT_TRUE(
          AreAt(FindPattern(tray, pattern, {algorithm, 5, 800, {}, nullptr, {}}), parts, 0.45));
      EXPECT_EQ(FindPattern(tray, pattern, {algorithm, 2}).size(), 2u);
    }
  }
}

// Between pixels a search blends the grains once more than the camera has, and they agree less.
TEST(MatchPattern, FineGrainIsPlacedToAFractionOfAPixel) {
  constexpr int kSide = 50, kMargin = 10, kWhole = kSide + 2 * kMargin;
  constexpr double kShift = 0.25, kCentre = kMargin + (kSide - 1) / 2.0 - kShift;
  for (const uint32_t seed : {1, 2, 3, 4, 5}) {
    // One pixel more than the image needs, because the blend below reads the neighbour to the
    // right and the one beneath.
    const TestImage grains = RandomImage<PixelU8>(kWhole + 1, kWhole + 1, seed);
    const auto grain = PixelsOf<PixelU8>(grains);
    const TestImage pattern = WithBorder(GeneratedImage<PixelU8>(
        kSide, kSide, [&](int x, int y) { return grain(x + kMargin, y + kMargin); }));
    // Blends a quarter of the next grain into each pixel, in both directions, so the picture moves
    // a quarter of a pixel to the left and up. The pattern's centre is then expected at 10 + 24.5
    // - 0.25 = 34.25.
    const auto greyAt = [&](int x, int y) {
      const auto across = [&](int row) {
        return std::lerp(grain(x, row), grain(x + 1, row), kShift);
      };
      return uint8_t(std::lerp(across(y), across(y + 1), kShift));
    };
    const TestImage image = WithBorder(GeneratedImage<PixelU8>(kWhole, kWhole, greyAt));
    LearnPattern(pattern, {0, 0});
    for (const uint32_t algorithm : kMatchers)
      EXPECT_TRUE(AreAt(FindPattern(image, pattern, {algorithm, 1, 500}), {{kCentre, kCentre, 0}}));
  }
}

// Searches follow a pixel near the template's middle. Where that lies depends on the size.
TEST(MatchPattern, CopiesLieOnTheirPixelsWithoutFurtherRefinement) {
  for (const int side : {54, 55, 56, 57}) {
    const TestImage pattern = PartTemplate(side, side);
    for (const float degrees : {0, 90, 180}) {
      const RotationAngleRange angle{degrees, degrees};
      LearnPattern(pattern, angle);
      // Four sizes and four corners in a row take each remainder modulo 4, which tries every
      // position against the pixels of levels 1 and 2.
      for (const int corner : {20, 21, 22, 23}) {
        const double centre = corner + (side - 1) / 2.0;
        const std::vector<PartPose> copy = {{centre, centre, degrees}};
        const TestImage tray = TrayOfParts(110, 110, copy);
        for (const uint32_t algorithm : kMatchers) {
          const Matches matches =
              FindPattern(tray, pattern, {algorithm, 1, 800, {angle}, nullptr, {}});
          ASSERT_TRUE(AreAt(matches, copy, 0.05)) << side << " " << degrees << " " << corner;
          EXPECT_GT(matches[0].score, 995);
        }
      }
    }
  }
}

// On level 0 an exact copy scores a little above 1, by the truncated norms.
TEST(MatchPattern, SearchesThatStartAtFullResolution) {
  // A turned search cannot start below the learnt initial level, so that has to be 0 here. Since
  // the range begins at 0, the template also serves the shifted search.
  const TestImage pattern = Learnt({0, 20}, OVRA_IMAGE_U8, {{OVRA_LEARN_INITIAL_LEVEL, 0}});
  const std::vector<PartPose> copy = {{37.5, 36, 0}}, turned = {{37.2, 36.4, 11.5}};
  for (const uint32_t algorithm : kMatchers) {
    // Option 100 sets the start level. Without ranges the query asks for a shifted search, and the
    // range added below turns the same query into a rotated one.
    PatternQuery query{.algorithm = algorithm, .options = {{100, 0}, {103, 1}, {106, 1}}};
    EXPECT_TRUE(AreAt(FindPattern(TrayOfParts(76, 72, copy), pattern, query), copy, 0.05));
    query.ranges = {{0, 20}};
    EXPECT_TRUE(AreAt(FindPattern(TrayOfParts(76, 72, turned), pattern, query), turned));
  }
}

TEST(MatchPattern, RangesAndRegionsSelectTheirParts) {
  const TestImage tray = Tray(), pattern = Learnt({-90, 270});
  const AutoROI upperLeft = RegionOf({{OVRA_CONTOUR_RECT, {5, 5, 181, 185}}});
  const AutoROI level = RegionOf({{OVRA_CONTOUR_ROTATED_RECT, {5, 95, 270, 185, 0}}});
  // The band is turned by 45 degrees about its centre, (137.5, 140). Its long axis then runs from
  // the lower left to the upper right, close to the centres of parts 10, 6 and 2.
  const AutoROI slanted =
      RegionOf({{OVRA_CONTOUR_ROTATED_RECT, {-40, 105, 315, 175, AngleWord(45)}}});
  struct Case {
    std::vector<RotationAngleRange> ranges;
    const ROI_struct* roi;
    std::vector<PartPose> parts;
  };
  // Angles are compared around the circle. From -20 to 20 takes in 359.6, 0.4, 17.3 and 342.4,
  // which is -17.6. The two ranges of the second case take 45 and 90 degrees, and 243.2 as -116.8.
  for (const Case& c : {Case{{{-20, 20}}, nullptr, PartsAt({0, 1, 2, 11})},
                        {{{35, 100}, {-130, -100}}, nullptr, PartsAt({3, 4, 8})},
                        {{{-180, 180}}, upperLeft, PartsAt({0, 1, 5, 6})},
                        {{{-179.9f, 180}}, upperLeft, PartsAt({0, 1, 5, 6})},
                        {{kCircle}, level, PartsAt({5, 6, 7})},
                        {{kCircle}, slanted, PartsAt({2, 6, 10})}}) {
    for (const uint32_t algorithm : kMatchers)
      EXPECT_TRUE(AreAt(FindPattern(tray, pattern, {algorithm, 20, 900, c.ranges, c.roi}), c.parts))
          << algorithm;
  }
}

TEST(MatchPattern, OtherSettingsFindTheSameParts) {
  const TestImage tray = Tray(), pattern = Learnt(kCircle);
  for (Options options : {Options{{106, -1}},
                          {{105, 0.2}},
                          {{108, 3}},
                          {{100, 2}},
                          {{109, 0}},
                          {{117, 0}},
                          {{114, 0}, {115, 1}},
                          {{106, 1e12}}}) {
    // These options replace the default ones, so the refinement has to be added again. It goes to
    // the end because the message below names the first option.
    options.push_back({103, 1});
    for (const uint32_t algorithm : kMatchers) {
      EXPECT_TRUE(AreAt(
          FindPattern(tray, pattern, {algorithm, 20, 800, {kCircle}, nullptr, options}), kParts))
          << options[0].id << " " << algorithm;
    }
  }
  for (const double filter : {1, 2, 3}) {
    // The range does not begin at 0, so only the rotated search can use this template. It finds
    // the four parts that lie within 20 degrees of upright.
    const TestImage filtered = Learnt({-20, 20}, OVRA_IMAGE_U8, {{OVRA_LEARN_FILTER_MODE, filter}});
    ASSERT_TRUE(ovraSetBorderSize(filtered, 0));  // as when a file is read into such an image
    EXPECT_TRUE(
        AreAt(FindPattern(tray, filtered, {2, 4, 600, {{-20, 20}}}), PartsAt({0, 1, 2, 11}), 0.6))
        << filter;
  }
}

// On the coarse levels the notch is too small to see.
TEST(MatchPattern, ANotchTellsHowRingsAreTurned) {
  const auto rings = [](int width, int height, const std::vector<PartPose>& poses) {
    return GeneratedImage<PixelU8>(width, height, [&](int x, int y) {
      double outside = 99;
      for (const PartPose& pose : poses) {
        const PointDouble p = TurnedClockwise({x - pose.x, y - pose.y}, ToRadians(pose.degrees));
        const double radius = PointLength(p);
        // Negative in a slot 12 pixels wide that cuts the ring from radius 34 outwards at its
        // upper side. Without it a ring would look the same at every angle.
        const double notch = std::max(std::abs(p.x) - 6, p.y + 34);
        // The greatest of the three distances keeps what is in the ring and not in the notch, and
        // the least over all poses joins the rings. At (0, -40) the ring gives -10 and the notch
        // -6, so the result is 6, which is outside.
        outside = std::min(outside, std::max({radius - 50, 30 - radius, -notch}));
      }
      // Turns the distance into grey over a ramp of 1.6 pixels, from 190 inside to 50 outside,
      // with 120 on the outline itself.
      return 50 + 140 * std::clamp(0.5 - outside / 1.6, 0.0, 1.0);
    });
  };
  const TestImage pattern = rings(143, 121, {{71, 60, 0}});
  LearnPattern(pattern, kCircle);
  for (double angle = 5; angle < 360; angle += 60) {
    const std::vector<PartPose> poses = {
        {90.3, 80.6, angle}, {250.7, 82.1, angle + 17.3}, {411.5, 79.8, angle + 39.1}};
    EXPECT_TRUE(AreAt(
        FindPattern(rings(500, 160, poses), pattern, {OVRA_LEARN_GREY_VALUES, 3, 800, {kCircle}}),
        poses, /*tolerance=*/1.5))
        << angle;
  }
}

// On coarse levels its print is faint, and its rim mixes with the brighter ground.
TEST(MatchPattern, FindsAChipWhoseTemplateEndsAtItsOutline) {
  constexpr int kWidth = 150, kHeight = 110;
  const auto chip = [](int width, int height, PartPose pose) {
    return GeneratedImage<PixelU8>(width, height, [=](int x, int y) {
      const PointDouble p = TurnedClockwise({x - pose.x, y - pose.y}, ToRadians(pose.degrees));
      // Coordinates from the chip's upper left corner. In the pattern, u is x + 0.5 and runs from
      // 0.5 to 149.5, so the chip fills the template and no pixel of the brighter ground is
      // learnt.
      const double u = p.x + kWidth / 2.0, v = p.y + kHeight / 2.0;
      if (u < 0 || v < 0 || u >= kWidth || v >= kHeight) return 180;
      const int column = int(u) / 8, row = int(v) / 22;
      // Cells of 8 by 22 pixels are printed in an irregular pattern that tells one angle from
      // another. For column 4 in row 1 the last term is 23 % 7 = 2, so the cell has print, and the
      // pixel at (33, 25) becomes 125 instead of 42.
      const bool isPrinted = row % 4 > 0 && column % 16 > 2 && (5 * column + 3 * row) % 7 < 4;
      return isPrinted && int(u) % 8 < 4 && int(v) % 22 < 11 ? 125 : 42;
    });
  };
  const TestImage pattern = chip(kWidth, kHeight, {(kWidth - 1) / 2.0, (kHeight - 1) / 2.0, 0});
  LearnPattern(pattern, kCircle);
  for (const double degrees : {17, 139, 222, 305}) {
    const std::vector<PartPose> pose = {{151.3, 138.6, degrees}};
    EXPECT_TRUE(AreAt(FindPattern(chip(300, 280, pose[0]), pattern, {2, 1, 700, {kCircle}}), pose,
                      /*tolerance=*/0.5))
        << degrees;
  }
}

TEST(MatchPattern, FindsEveryPartOnAFullTray) {
  constexpr int kSide = 10;
  std::vector<PartPose> parts;
  for (int i = 0; i < kSide * kSide; ++i)
    parts.push_back({40.2 + 60 * (i % kSide), 39.7 + 60 * (i / kSide), double(37 * i % 360)});
  const TestImage tray = TrayOfParts(620, 620, parts, 3);
  EXPECT_TRUE(AreAt(FindPattern(tray, Learnt(kCircle), {2, 120, 700, {kCircle}}), parts));
}

// The part's size, and the mean and contrast of the greys. A ground contrast of 0 gives an even
// ground.
struct TexturedPart {
  Point_struct size;
  double contrast, ground, groundContrast;
};

// A rectangular cut of a soft texture, at a pose on another one.
TestImage ImageOf(const TexturedPart& part, int width, int height, PartPose pose) {
  const double radians = ToRadians(pose.degrees);
  const auto greyAt = [&](int x, int y) {
    const double dx = x - pose.x, dy = y - pose.y;
    // Turns the pixel into the part's own coordinates. The part's texture is computed from u and v
    // and turns with it, while the ground uses x and y and stays. Both textures lie between -2 and
    // 2, so with a contrast of 40 the greys stay within 30 and 190 and fit into 8 bits.
    const double u = dx * std::cos(radians) - dy * std::sin(radians);
    const double v = dx * std::sin(radians) + dy * std::cos(radians);
    if (std::abs(u) > part.size.x / 2.0 || std::abs(v) > part.size.y / 2.0) {
      const double texture = std::sin(x / 6.0 + y / 15.0) + std::cos(y / 8.0 - x / 17.0);
      return uint8_t(part.ground + part.groundContrast * texture);
    }
    const double texture = std::sin(u / 7 + 1) * std::cos(v / 9) + std::sin(u / 11 - v / 8);
    return uint8_t(110 + part.contrast * texture);
  };
  return WithBorder(GeneratedImage<PixelU8>(width, height, greyAt), 3);
}

// On white, the points at the rim of a faint part pull its refinement away. A narrow part has
// hardly any gradients on coarse levels.
TEST(MatchPattern, GradientsFindFaintAndNarrowPartsAtAnyAngle) {
  // The first part is faint and lies on plain white. The second is 26 pixels wide, on a ground
  // with its own mean grey and contrast.
  for (const TexturedPart& part : {TexturedPart{{50, 50}, 30, 255, 0}, {{26, 110}, 40, 110, 40}}) {
    const auto [width, height] = part.size;
    const TestImage pattern =
        ImageOf(part, width, height, {(width - 1) / 2.0, (height - 1) / 2.0, 0});
    LearnPattern(pattern, kCircle);
    for (int degrees = 3; degrees < 360; degrees += 24) {
      const std::vector<PartPose> pose = {{140.3, 129.6, degrees + 0.4}};
      const TestImage image = ImageOf(part, 280, 260, pose[0]);
      EXPECT_TRUE(AreAt(FindPattern(image, pattern, {3, 1, 600, {kCircle}}), pose, 1)) << degrees;
    }
  }
}

// Coarse levels blur the letters, and at a wrong angle the cap scores far less than at its own.
TEST(MatchPattern, GradientsFindAPrintedCapAtAnyAngle) {
  const auto cap = [](int side, PartPose pose) {
    return GeneratedImage<PixelU8>(side, side, [&](int x, int y) {
      const PointDouble p = TurnedClockwise({x - pose.x, y - pose.y}, ToRadians(pose.degrees));
      // Distance from a bar, negative inside it. The least over several bars joins them into one
      // print.
      const auto bar = [p](double left, double top, double width, double height) {
        return std::max(std::abs(p.x - left - width / 2) - width / 2,
                        std::abs(p.y - top - height / 2) - height / 2);
      };
      // The underline and four letters, 14 pixels apart. They alone tell how the round cap is
      // turned.
      double outsidePrint = bar(-24, 11, 48, 4);
      for (const int left : {-27, -13, 1, 15})
        outsidePrint = std::min({outsidePrint, bar(left, -11, 4, 16), bar(left + 1, -5, 10, 4)});
      const double print = 125 * std::clamp(0.5 - outsidePrint / 1.5, 0.0, 1.0);
      const double radius = PointLength(p), rim = 45 * std::clamp(radius - 39, 0.0, 1.0);
      // The face is 20 + 155 = 175, the rim beyond radius 40 is 130, and full print on the face is
      // 50. From radius 45.5 to 46.5 everything fades to the ground of 20.
      return 20 + (155 - rim - print) * std::clamp(46.5 - radius, 0.0, 1.0);
    });
  };
  const TestImage pattern = cap(107, {53, 53, 0});
  LearnPattern(pattern, kCircle);
  for (int degrees = 0; degrees < 360; degrees += 9) {
    const std::vector<PartPose> pose = {{86.3, 82.6, degrees + 0.4}};
    EXPECT_TRUE(AreAt(FindPattern(cap(170, pose[0]), pattern, {3, 1, 800, {kCircle}}), pose))
        << degrees;
  }
}

// It hides some parts from the gradients, whatever the number.
TEST(MatchPattern, ADerivedNumberOfCandidatesFindsInABusyImageWhatTheDefaultFinds) {
  int byDefault = 0, derived = 0;
  for (int seed = 0; seed < 6; ++seed) {
    // The seeds are fixed, so both settings see the same six images in every run.
    std::mt19937 random(seed);
    const TestImage image(OVRA_IMAGE_U8, 420, 420);
    const Plane<uint8_t> pixels = WritablePixelsOf<PixelU8>(image);
    for (int disc = 0; disc < 900; ++disc) {
      const int x = random() % 420, y = random() % 420, radius = 3 + random() % 13;
      const auto level = uint8_t(20 + random() % 215);
      for (int v = std::max(y - radius, 0); v < std::min(y + radius, 420); ++v) {
        for (int u = std::max(x - radius, 0); u < std::min(x + radius, 420); ++u)
          if (std::hypot(u - x, v - y) < radius) pixels(u, v) = level;
      }
    }
    // Cuts the part out turned: its x runs down the image from row 130 and its y runs left from
    // column 270. The centre is thus at 270 - 27.5 = 242.5 and 130 + 27.5 = 157.5, and the part's
    // upper side faces right, which is 270 degrees.
    const TestImage part =
        GeneratedImage<PixelU8>(56, 56, [&](int x, int y) { return pixels(270 - y, 130 + x); });
    LearnPattern(part, kCircle);
    const auto isFound = [&](const Options& options) {
      return bool(AreAt(
          FindPattern(image, part, {OVRA_LEARN_GRADIENTS, 1, 400, {kCircle}, nullptr, options}),
          {{242.5, 157.5, 270}}, 1.5));
    };
    byDefault += isFound({});
    derived += isFound({{106, -1}});
  }
  // At least half of the six images have to succeed under each setting, and not necessarily the
  // same ones.
  EXPECT_GE(byDefault, 3);
  EXPECT_GE(derived, 3);
}

TEST(MatchPattern, APartAtAnySideOfTheImageIsPlacedAsWellAsInside) {
  constexpr double kWidth = 224, kHeight = 192;
  // The products of u and v bend the waves, so the texture does not repeat and only one place
  // fits. It covers the whole image, so the part has no outline there. The sines keep the greys
  // between 38.5 and 218.5, which leaves room for the noise.
  const auto texture = [](int width, int height, PointDouble corner, int noise) {
    std::mt19937 random(1);
    return GeneratedImage<PixelU8>(width, height, [&, noise](int x, int y) {
      const double u = x - corner.x, v = y - corner.y;
      return 128.5 +
             30 * (std::sin(0.21 * u + 0.004 * u * v) + std::sin(0.19 * v - 0.07 * u) +
                   std::sin(0.3 * v + 0.001 * u * u)) +
             int(random() % (2 * noise + 1)) - noise;
    });
  };
  for (const auto& [width, height] : {std::pair{61, 50}, {70, 56}, {85, 64}}) {
    const TestImage pattern = texture(width, height, {}, 0);
    // Algorithm 1 needs its own samples, which this older function learns; LearnPattern then adds
    // what 2 and 3 use. One pattern carries all of them.
    ASSERT_TRUE(ovraLearnPattern3(pattern, OVRA_MATCH_SHIFTED, nullptr, nullptr));
    LearnPattern(pattern, {0, 0});
    // The part lies inside the image first, and then touches its left, right, upper and lower
    // side. A width of 61 puts the right one at 224 - 61 = 163.
    for (const PointDouble corner : {PointDouble{70.4, 60.6},
                                     {0, 60.6},
                                     {kWidth - width, 60.6},
                                     {70.4, 0},
                                     {70.4, kHeight - height}}) {
      const TestImage image = texture(int(kWidth), int(kHeight), corner, 3);
      const PartPose truth{corner.x + (width - 1) / 2.0, corner.y + (height - 1) / 2.0, 0};
      for (const uint32_t algorithm : {1, 2, 3}) {
        // Algorithm 1 numbers its options differently, so each family gets its own list for a
        // precise result.
        const Options precise = algorithm == 1 ? Options{{1, 1}} : Options{{100, 2}, {103, 1}};
        EXPECT_TRUE(
            AreAt(FindPattern(image, pattern, {algorithm, 1, 800, {{0, 0}}, nullptr, precise}),
                  {truth}, 0.1))
            << algorithm << " at " << corner.x << ", " << corner.y;
      }
    }
  }
}

TEST(MatchPattern, PartialMatchesCanBeRefused) {
  // The template is 56 wide, so its left side lies at 24.5 - 27.5 = -3 and three columns are
  // outside the image. Such a match is found by default, and setting option 109 to 0 refuses it.
  const std::vector<PartPose> atTheEdge = {{24.5, 50, 0}};
  const TestImage tray = TrayOfParts(120, 100, atTheEdge), pattern = Learnt({0, 0});
  for (const uint32_t algorithm : kMatchers) {
    EXPECT_TRUE(AreAt(FindPattern(tray, pattern, {algorithm}), atTheEdge, 0.3));
    EXPECT_TRUE(
        AreAt(FindPattern(tray, pattern, {algorithm, 1, 950, {}, nullptr, {{109, 0}}}), {}));
  }
}

TEST(MatchPattern, ALabelCostsNoScoreIfItIsMaskedAndLessIfOutliersAreTolerated) {
  const std::vector<PartPose> part = {{60.5, 50, 90}};
  const TestImage clean = TrayOfParts(120, 100, part, 3), labelled = clean;
  for (int y = 31; y < 45; ++y) {
    for (int x = 40; x < 54; ++x) labelled.at<PixelU8>(x, y) = x % 4 < 2 ? 0 : 120;
  }
  // At 90 degrees the label covers about 33.5 to 46.5 across and 8.5 to 21.5 down in the template.
  // The mask goes more than 3 pixels beyond that on each side, so the label's edges do not leak
  // in.
  const TestImage mask =
      GeneratedImage<PixelU8>(56, 59, [](int x, int y) { return x >= 29 && x < 51 && y < 26; });
  const TestImage masked = PartTemplate(56, 59), whole = masked;
  LearnPattern(masked, {80, 100}, mask);
  LearnPattern(whole, {80, 100});
  for (const uint32_t algorithm : kMatchers) {
    PatternQuery query{algorithm, 1, 500, {{80, 100}}};
    const Matches matches = FindPattern(labelled, masked, query);
    ASSERT_TRUE(AreAt(matches, part));
    EXPECT_NEAR(matches[0].score, FindPattern(clean, masked, query).at(0).score, 1);
    const float spoilt = FindPattern(labelled, whole, query).at(0).score;
    // Without a mask the label costs more than 30 points, and option 118 has to win back more than
    // 20 of them.
    EXPECT_LT(spoilt, matches[0].score - 30);
    query.options.push_back({118, 1});
    EXPECT_GT(FindPattern(labelled, whole, query).at(0).score, spoilt + 20);
  }
  // But a bar, which has little of the part, does not pass for it.
  const TestImage bar = GeneratedImage<PixelU8>(120, 100, [](int x, int y) {
    return std::abs(x - 60) < 20 && std::abs(y - 50) < 10 ? 150 : 50;
  });
  // The minimum score of 0 makes sure that there is a match whose score can be compared.
  const PatternQuery tolerant{2, 1, 0, {{80, 100}}, nullptr, {{118, 1}}};
  EXPECT_LT(FindPattern(bar, whole, tolerant).at(0).score, 940);
}

TEST(MatchPattern, AFaintPartIsFoundBesideAMaskedLabel) {
  const std::vector<PartPose> part = {{60, 50, 0}};
  // Divides every grey by 5, and with it the contrast. The label is drawn into the pattern only
  // afterwards, so it keeps its full contrast.
  const auto faint = [](const TestImage& image) {
    return GeneratedImage<PixelU8>(image->width, image->height,
                                   [&](int x, int y) { return image.at<PixelU8>(x, y) / 5; });
  };
  const auto isLabel = [](int x, int y) { return x >= 35 && x < 50 && y >= 30 && y < 50; };
  const TestImage pattern = faint(PartTemplate(57, 59));
  const TestImage mask = GeneratedImage<PixelU8>(57, 59, isLabel);
  for (int y = 32; y < 48; ++y) {
    // The mask reaches 2 pixels beyond this label on every side. If the label still counted in the
    // template's mean or contrast, it would outweigh the faint part, which appears in the tray
    // without it.
    for (int x = 37; x < 48; ++x) pattern.at<PixelU8>(x, y) = x % 4 < 2 ? 0 : 255;
  }
  LearnPattern(pattern, {0, 9}, mask);
  for (const uint32_t algorithm : kMatchers)
    EXPECT_TRUE(AreAt(FindPattern(faint(TrayOfParts(120, 100, part)), pattern, {algorithm}), part));
}

// The mask leaves no gradient points on the learnt start level.
TEST(MatchPattern, APartIsFoundThoughAMaskCoversItsCoarseLevels) {
  const std::vector<PartPose> part = {{60.3, 50.6, 0}};
  const TestImage tray = TrayOfParts(120, 100, part, 3), pattern = PartTemplate(56, 59);
  const TestImage mask =
      GeneratedImage<PixelU8>(56, 59, [](int x, int y) { return x >= 8 && x < 48 && y >= 14; });
  // The range from 0 to 0 leads to the shifted search and the other to the rotated one, and each
  // chooses its start level from its own learnt levels.
  for (const RotationAngleRange angles : {RotationAngleRange{0, 0}, {-8, 8}}) {
    LearnPattern(pattern, angles, mask);
    for (const uint32_t algorithm : kMatchers) {
      EXPECT_TRUE(AreAt(FindPattern(tray, pattern, {algorithm, 1, 800, {angles}}), part))
          << algorithm << " " << angles.lower;
    }
  }
}

TEST(MatchPattern, AShiftedPartIsFoundThoughTheMaskFollowsItsOutline) {
  const TestImage pattern = PartTemplate(56, 59);
  // Masks all of the ground, so only pixels that the part covers at least slightly are learnt.
  const TestImage mask = GeneratedImage<PixelU8>(
      56, 59, [](int x, int y) { return PartCoverage(x - 27.5, y - 29) < 0.001; });
  LearnPattern(pattern, {0, 0}, mask);
  // Eight steps of one pixel bring the part to every position against the pixels of level 3, which
  // are 8 wide.
  for (int shift = 0; shift < 8; ++shift) {
    const std::vector<PartPose> part = {{58.3 + shift, 55.6 - shift, 0}};
    EXPECT_TRUE(AreAt(FindPattern(TrayOfParts(120, 100, part, 3), pattern, {}), part)) << shift;
  }
}

// All edges of a plate lie beside the mask.
TEST(MatchPattern, APlateIsFoundByItsGradientsThoughTheMaskFollowsItsOutline) {
  const auto outside = [](double u, double v) {  // by so many pixels
    // Distance from a small square at the upper left corner, which is cut out of the plate so that
    // its angle is unique. The point (-18, -18) lies 3 inside that square and so counts as 3
    // outside the plate.
    const double corner = std::max(std::abs(u + 19), std::abs(v + 19)) - 4;
    return std::max({std::abs(u) - 21, std::abs(v) - 21, -corner});
  };
  const auto plateAt = [&](int width, int height, double x0, double y0) {
    std::mt19937 random(5);
    std::normal_distribution<double> noise(0, 2);
    const auto greyAt = [&](int x, int y) {
      // About 190 on the plate and 50 beside it, with a soft edge and a little noise.
      return uint8_t(120 - 70 * std::tanh(outside(x - x0, y - y0)) + noise(random));
    };
    return WithBorder(GeneratedImage<PixelU8>(width, height, greyAt), 3);
  };
  const TestImage pattern = plateAt(66, 60, 32.5, 29.5);
  // Leaves 3 pixels of ground around the plate, just enough for its edges to be learnt.
  const TestImage mask = GeneratedImage<PixelU8>(
      66, 60, [&](int x, int y) { return outside(x - 32.5, y - 29.5) > 3; });
  for (const RotationAngleRange angles : {RotationAngleRange{0, 0}, {-180, 180}}) {
    LearnPattern(pattern, angles, mask);
    for (int shift = 0; shift < 8; ++shift) {
      const std::vector<PartPose> plate = {{58.3 + shift, 55.6 - shift, 0}};
      const TestImage image = plateAt(120, 100, plate[0].x, plate[0].y);
      EXPECT_TRUE(AreAt(FindPattern(image, pattern, {3, 1, 800, {angles}}), plate))
          << angles.upper << " " << shift;
    }
  }
}

TEST(MatchPattern, TheOffsetTurnsWithThePartAndACalibrationConvertsIt) {
  const TestImage tray = TrayOfParts(120, 100, {{60, 50, 90}});
  const TestImage pattern = Learnt(
      {80, 100}, OVRA_IMAGE_U8,
      {{OVRA_LEARN_OFFSET_X, 10}, {OVRA_LEARN_OFFSET_Y, 4}, {OVRA_LEARN_ANGLE_OFFSET, -120}});
  const CalibrationGrid grid{0.5, 0.5, 0};
  ASSERT_TRUE(ovraSetSimpleCalibration2(tray, &grid));
  for (const uint32_t algorithm : kMatchers) {
    const Matches matches = FindPattern(tray, pattern, {algorithm, 1, 800, {kCircle}});
    // A quarter turn anticlockwise maps the offset (10, 4) to (4, -10), which moves (60, 50) to
    // (64, 40). The angle is 90 - 120 = -30, reported as 330.
    ASSERT_TRUE(AreAt(matches, {{64, 40, 330}}));
    const PatternMatchRecord4& match = matches[0];
    // The corners stay with the part and ignore the offset. The template's upper left corner,
    // (-27.5, -29) from the middle, turns to (-29, 27.5).
    EXPECT_NEAR(match.corner[0].x, 60 - 29, 0.2);
    EXPECT_NEAR(match.corner[0].y, 50 + 27.5, 0.2);
    EXPECT_FLOAT_EQ(match.calibratedPosition.x, match.position.x / 2);
    EXPECT_FLOAT_EQ(match.calibratedCorner[3].x, match.corner[3].x / 2);
    EXPECT_FLOAT_EQ(match.calibratedRotation, match.rotation);
  }
  // An unturned match has a calibrated rotation of 360, not 0.
  EXPECT_EQ(FindPattern(tray, Learnt({0, 0}), {2, 1, 0}).at(0).calibratedRotation, 360);

  // Oblong pixels turn the part's upper side, of 30 degrees.
  const TestImage slanted = TrayOfParts(120, 100, {{60, 50, 30}});
  const CalibrationGrid oblong{0.5, 1, 0};
  ASSERT_TRUE(ovraSetSimpleCalibration2(slanted, &oblong));
  const Matches matches = FindPattern(slanted, Learnt({20, 40}), {2, 1, 800, {kCircle}});
  // Pixels twice as high as wide double the slope of the upper side: tan 30 is 1 / sqrt(3), so the
  // angle becomes atan(2 / sqrt(3)), about 49.1 degrees.
  EXPECT_NEAR(matches.at(0).calibratedRotation, ToDegrees(std::atan(2 / std::sqrt(3))), 0.3);
}

TEST(MatchPattern, LeavesWhatADefectMapNeeds) {
  const TestImage tray = TrayOfParts(120, 100, {{60.5, 50, 90}}), pattern = Learnt({80, 100});
  // One spoilt pixel, 0.5 to the right of the part's centre and 11 below it. Turned back by 90
  // degrees it lies 11 to the left of the template's middle and 0.5 below, at (16.5, 29.5).
  tray.at<PixelU8>(61, 61) = 100;
  for (const uint32_t algorithm : kMatchers) {
    // The matches are not used here. What counts is what the search leaves with the tray, from
    // which the defect map is then computed.
    FindPattern(tray, pattern, {algorithm, 1, 800, {kCircle}, nullptr, {{103, 1}, {200, 1}}});
    const TestImage map(OVRA_IMAGE_FLOAT);
    GRImage_struct* maps[] = {map};
    ASSERT_EQ(Outcome(ovraCalculateDefectMap(tray, 1, maps, 1)), kSuccess);
    const std::vector<float> defects = AllPixels<PixelFloat32>(map);
    // The map has the template's width of 56, so the remainder of the index is the column and the
    // quotient the row.
    const int worst = int(std::ranges::max_element(defects) - defects.begin());
    EXPECT_NEAR(worst % 56, 27.5 - 11, 0.5);
    EXPECT_NEAR(worst / 56, 29.5, 0.5);
  }
}

TEST(MatchPatternThreads, FilesCopiesAndCoresGiveTheSameBits) {
  const TestImage tray = Tray(), pattern = Learnt(kCircle), copy, read;
  const TestFolder folder;
  ASSERT_TRUE(ovraDuplicate(copy, pattern));
  ASSERT_TRUE(ovraWriteLumenoFile(pattern, folder / "part.png", nullptr));
  ASSERT_TRUE(ovraReadLumenoFile(read, folder / "part.png", nullptr, nullptr));
  for (const uint32_t algorithm : kMatchers) {
    for (const RotationAngleRange range : {kCircle, {0, 0}}) {
      const auto bits = [&](const TestImage& learnt) {
        return BitsOf(FindPattern(tray, learnt,
                                  {algorithm, 20, 500, {range}, nullptr, {{103, 1}, {115, 1}}}));
      };
      // The temporary lives until the end of the whole expression, so the limit on the cores holds
      // while the search runs.
      const std::string expected = (ScopedCores(1), bits(pattern));
      EXPECT_EQ((ScopedCores(3), bits(read)), expected);
      // Searches the copy while the next line searches the original in the same tray. The thread
      // is joined at the end of the block, before the expected string is destroyed.
      const std::jthread other([&] { EXPECT_EQ(bits(copy), expected); });
      EXPECT_EQ(bits(pattern), expected);
    }
  }
}

TEST(MatchPattern, RefusesWhatItCannotServe) {
  const TestImage tray = TrayOfParts(80, 80, {}), plain = PartTemplate(56, 59);
  const TestImage shifted = Learnt({0, 0}), turned = Learnt({-2, 2}),
                  deep = Learnt({0, 0}, OVRA_IMAGE_U16);
  const TestImage twelveBits(OVRA_IMAGE_U16, 80, 80), floats(OVRA_IMAGE_FLOAT, 9, 9);
  ASSERT_EQ(SetBitDepth(twelveBits, 12), kSuccess);
  const AutoROI oval = RegionOf({{OVRA_CONTOUR_OVAL, {0, 0, 70, 70}}});
  const AutoROI line = RegionOf({{OVRA_CONTOUR_LINE, {0, 0, 70, 70}}});
  struct Case {
    const GRImage_struct *image, *pattern;
    PatternQuery query;
    Status status;
  };
  // Not every odd query is an error. Algorithm 4, and a range of angles that was not learnt,
  // succeed without a match. A template for -2 to 2 degrees refuses a shifted search, since its
  // range does not begin at 0.
  for (const Case& c : std::vector<Case>{
           {nullptr, shifted, {}, kNotAnImage},
           {floats, floats, {}, kTypeNotSupported},
           {tray, deep, {}, kTypesDiffer},
           {twelveBits, deep, {}, kPatternBitDepthsDiffer},
           {tray, plain, {}, kNoPatternTemplate},
           {tray, shifted, {.algorithm = 0}, kBadMatchSetup},
           {tray, shifted, {.algorithm = 4}, kSuccess},
           {tray, shifted, {.ranges = {{-5, 5}}}, kRotationNotLearned},
           {tray, turned, {}, kShiftNotLearned},
           {tray, turned, {.ranges = {{90, 100}}}, kSuccess},
           {tray, turned, {.ranges = {{20, 10}}}, kAngleRangeReversed},
           {tray, turned, {.ranges = {{0, 400}}}, kBadAngleRange},
           {tray, turned, {.ranges = {{NAN, 5}}}, kBadAngleRange},
           {tray, turned, {.ranges = {kCircle}, .options = {{100, 1}}}, kBadPyramidLevel},
           {tray, shifted, {.options = {{1001, -9}}}, kBadPyramidLevel},
           {tray, shifted, {.options = {{113, 100.5}}}, kBadMatchSetup},
           {tray, shifted, {.options = {{106, -2}}}, kBadMatchSetup},
           {tray, shifted, {.roi = oval}, kBadSearchRegionContour},
           {tray, shifted, {.roi = line}, kRegionNotClosed}}) {
    EXPECT_EQ(StatusOf([&] { EXPECT_TRUE(FindPattern(c.image, c.pattern, c.query).empty()); }),
              c.status);
  }
  // Starts at 7 to show that the failed call sets the count to 0.
  int32_t count = 7;
  EXPECT_EQ(
      Outcome(ovraMatchPattern4(tray, shifted, 2, 1, 0, nullptr, 0, nullptr, nullptr, 0, &count)),
      kNullPointer);
  EXPECT_EQ(count, 0);
}

TEST(MatchPattern, AwkwardInputGivesACodeOrSoundMatches) {
  // A fixed seed makes the rounds repeatable, and the messages give the number of the one that
  // failed.
  std::mt19937 random(3);
  const auto any = [&]<class T>(std::initializer_list<T> choices) {
    return choices.begin()[random() % choices.size()];
  };
  for (int round = 0; round < 150; ++round) {
    const uint32_t type = any({OVRA_IMAGE_U8, OVRA_IMAGE_I16, OVRA_IMAGE_U16});
    const auto picture = [&](int width, int height) {
      return random() % 5 ? RandomImage(type, width, height, round)
                          : TestImage(type, width, height);
    };
    const TestImage pattern = picture(any({1, 3, 8, 21, 40}), any({1, 5, 12, 33}));
    const TestImage image = picture(any({0, 1, 2, 17, 70}), any({1, 3, 20, 50}));
    const TestImage mask = GeneratedImage<PixelU8>(
        pattern->width, pattern->height,
        [&, free = any({0u, 5u, 10u, 10u})](int, int) { return random() % 10 >= free; });
    (void)StatusOf([&] { LearnPattern(pattern, {0, 9}, mask); });
    // The largest value is half the range of an int32_t, so a region from -far to far has a width
    // that just fits: 2147483646.
    const int32_t far = any({9, 60, 100000, INT32_MAX / 2});
    const AutoROI roi =
        random() % 2 ? RegionOf({{OVRA_CONTOUR_RECT, {any({-far, 4, far - 1}), 2, far, far}}})
                     : RegionOf({{OVRA_CONTOUR_ROTATED_RECT,
                                  {any({-far, 4}), 2, far, 30, AngleWord(round * 15)}}});
    PatternQuery query{any({2u, 3u}),
                       any({-1, 3, INT32_MAX}),
                       any({0.f, 300.f, NAN}),
                       {{0, any({0.f, 360.f})}},
                       round % 3 ? nullptr : roi.get(),
                       {{103, 1}, {106, any({0.0, -1.0, 1e300})}}};
    // About one in four of these options is added, with values that include NaN and numbers far
    // beyond any integer type.
    for (const int id :
         {105, 107, 111, 112, 113, 114, 118, 200, 1002, 1003, 1004, 1005, 1007, 1008}) {
      if (random() % 4 == 0)
        query.options.push_back({uint16_t(id), any({-1.0, 0.0, 100.0, 1e300, double(NAN)})});
    }
    const Status status = StatusOf([&] {
      for (const PatternMatchRecord4& match : FindPattern(image, pattern, query)) {
        // Whatever the input, scores stay within 0 and 1000, angles within a circle that excludes
        // 360, and positions within the image's size on either side of 0. A NaN would fail these
        // comparisons.
        EXPECT_TRUE(match.score >= 0 && match.score <= 1000 && match.rotation >= 0 &&
                    match.rotation < 360 && std::abs(match.position.x) <= image->width &&
                    std::abs(match.position.y) <= image->height)
            << round;
      }
    });
    EXPECT_THAT(status, testing::AnyOf(kSuccess, kNoPatternTemplate, kBadMatchSetup, kBadRegion))
        << round;
  }
}

TEST(MatchPattern, TheHostGetsBothReportsAndStoredOptionsApply) {
  const TestImage tray = Tray(), pattern = Learnt({-20, 20});
  const CalibrationGrid grid{2, 2, 0};
  ASSERT_TRUE(ovraSetSimpleCalibration2(tray, &grid));
  const Matches expected = FindPattern(tray, pattern, {3, 2, 800, {kCircle}});
  const AdvancedSetupDataOption_struct secondPass{103, 1};
  // Stored only after the expected matches were found. The host call below passes no options, so
  // it can agree with them only if the stored refinement applies.
  ASSERT_TRUE(ovraSetAdvancedMatchPatternOptions(pattern, 3, &secondPass, 1));

  const HostArray<RotationAngleRange> ranges{kCircle};
  const HostArray<double> pixels, world;
  HostError error;
  int32_t count = 0;
  GW_MatchPattern4(tray.ref(), pattern.ref(), 3, 2, 800, ranges, nullptr, nullptr, pixels, world,
                   &count, &error);
  ASSERT_EQ(error.Take(), kSuccess);
  const CZRGWArray<GWCandidate> inPixels(pixels), inWorld(world);
  ASSERT_EQ(count, 2);
  ASSERT_EQ(inWorld->size(), 2u);
  EXPECT_EQ((*inPixels)[1].position.x, expected[1].position.x);
  // The host's candidates number the corners differently: index 4 there is compared with corner 0
  // of the C record.
  EXPECT_EQ((*inWorld)[1].corners[4].y, expected[1].calibratedCorner[0].y);
  inPixels->Reset(), inWorld->Reset();
}

}  // namespace
