/*
 * Tests the search that finds a learnt part by its edge points, both as a whole and in its pieces:
 * vote counting, correlation, removal of repeats and the position index. A typical test draws a
 * template, learns it, draws the same outline at a known pose and compares the reported match with
 * that pose. Learning stores the template with the image, so an image has to be learnt before a
 * search can use it as a pattern. Several of the lower tests write out a plain, slow rule and
 * require the fast routine to agree with it on generated data.
 */
#include <map>
#include <set>

#include "geometricmatching/edgepoints/search/voting.h"
#include "geometricmatching/scoring/match_lists.h"
#include "testing/attached_calibration.h"
#include "testing/brackets.h"
#include "testing/calibration.h"
#include "testing/checks.h"
#include "testing/contours.h"
#include "testing/files.h"
#include "threshold/defectmap/score_map.h"

using namespace GeometricMatching;
using namespace GeometricMatching::GHT;

namespace {

// Returns the bracket image with its template attached. The defaults learn full size only and a
// whole turn; tests of ranges and refusals pass narrower angles or other scales.
TestImage Learnt(GHTAdvancedLearnOptions_struct options = {100, 100, 0, 360, 0},
                 PointFloat origin = {}, double angleOffset = 0) {
  TestImage image = BracketTemplate();
  EXPECT_TRUE(
      ovraLearnGeometricPattern3(image, origin, angleOffset, nullptr, &options, nullptr, nullptr));
  return image;
}

const EdgePointSearch kThorough{.entries = {{22, 0}}};
const EdgePointSearch kFindEveryPart{.entries = {{22, 0}, {15, 0}, {18, -1}, {23, 10}, {24, 10}}};
// Rounding this position to whole pixels would give (150, 141), which is 0.5 pixels off and so
// beyond the 0.4 that IsAt allows by default.
const BracketPose kPose{{150.3, 140.6}, 37.4};

TestImage SceneOf(const BracketPose& pose) { return BracketScene(300, 290, {pose}); }

// Requires exactly one match, so a second report of the same part fails just as a miss does.
// Besides the position, the turn must be within 0.3 degrees and the scale within 0.5 percent; the
// errors are printed on failure.
testing::AssertionResult IsAt(std::span<const CalibratedGeometricMatchResult_struct> matches,
                              const BracketPose& truth, double pixels = 0.4) {
  if (matches.size() != 1)
    return testing::AssertionFailure() << matches.size() << " matches, code " << ovraGetLastError();
  const PoseError error(matches[0].pixel, truth);
  return testing::AssertionResult(error.pixels < pixels && error.degrees < 0.3 &&
                                  error.percent < 0.5)
         << error.pixels << " px, " << error.degrees << " degrees, " << error.percent << " %";
}

// The method misses some poses; edge_points_peer.cpp measures how many.
TEST(EdgePoints, FindsThePartTurnedScaledHiddenOrReversed) {
  const TestImage learnt = Learnt({80, 120, 0, 360, 0});
  struct Case {
    double angle, scale;
    bool hidden, reversed;
    double searchMode, contrastMode;
  };
  // The last case accepts either contrast in a scene that is not reversed, so it shows that the
  // flag stays false when nothing was inverted.
  for (const Case& c : {Case{37.4, 1, 0, 0, 1, 0},
                        {123.4, 1, 0, 0, 0, 0},
                        {270, 1, 0, 0, 2, 0},
                        {201, 0.89, 0, 0, 0, 0},
                        {254.9, 1, 1, 0, 0, 0},
                        {310, 1, 0, 1, 0, 1},
                        {100, 1, 0, 1, 0, 2},
                        {100, 1, 0, 0, 0, 2}}) {
    SCOPED_TRACE(c.angle);
    // A `hiddenFrom` of 999 lies beyond the part and hides nothing.
    const BracketPose pose{kPose.at, c.angle, c.scale, c.hidden ? 50.0 : 999};
    const TestImage scene = SceneOf(pose);
    if (c.reversed) ovraInverse(scene, scene, nullptr);
    EdgePointSearch search{.entries = {{22, c.searchMode}, {21, c.contrastMode}, {14, 1}}};
    // The bools act as 0 or 1 and add a flag just where the case needs it. Adding equals setting
    // the bit only while the default mode holds neither flag.
    search.options.mode +=
        (c.scale != 1) * OVRA_GEOMETRIC_SCALE + c.hidden * OVRA_GEOMETRIC_OCCLUSION;
    const auto matches = search(scene, learnt);
    ASSERT_TRUE(IsAt(matches, pose, c.hidden || c.scale != 1 ? 1 : 0.4));
    EXPECT_EQ(matches[0].pixel.contrastReversed, c.reversed);
    // Checks both directions: a partly hidden bracket must report more than 5 percent occlusion,
    // and a whole one must not.
    EXPECT_EQ(matches[0].pixel.occlusion > 5, c.hidden);
    EXPECT_GT(matches[0].pixel.correlationScore, c.hidden ? 700 : 950);
    EXPECT_GT(matches[0].pixel.edgeProximityScore, 800);
  }
}

// Its votes are 10 percent apart, so that only some of its edge lies within reach at first.
TEST(EdgePoints, ALargePartIsFoundAtItsOwnScale) {
  // Draws a plate of 300 x 180 with corner radius 36 and a hole of radius 20 at (100, 0). The
  // function gives a signed distance, negative inside: at (150, 0) x is 36 and y is -54, so the
  // result is 36 + 0 - 36 = 0, on the edge. Each pixel is first mapped back to the plate at full
  // size, and the result is multiplied by the scale so that it is again measured in image pixels.
  const auto plate = [](int side, const BracketPose& pose) {
    return PartImage(side, side, [&](PointDouble pixel) {
      constexpr double kCorner = 36;
      const PointDouble p = Placement({}, -pose.angle, 1 / pose.scale)(pixel - pose.at);
      const double x = std::abs(p.x) - 150 + kCorner, y = std::abs(p.y) - 90 + kCorner;
      const double rounded = PointLength({std::max(x, 0.0), std::max(y, 0.0)});
      return pose.scale * std::max(rounded + std::min(std::max(x, y), 0.0) - kCorner,
                                   20 - PointLength(p - PointDouble{100, 0}));
    });
  };
  const TestImage learnt = plate(360, {{180, 180}});
  constexpr GHTAdvancedLearnOptions_struct kScales{70, 130, 0, 360, 0};
  ASSERT_TRUE(ovraLearnGeometricPattern3(learnt, {}, 0, nullptr, &kScales, nullptr, nullptr));
  EdgePointSearch search = kFindEveryPart;
  search.options.mode += OVRA_GEOMETRIC_SCALE;
  for (const double scale : {0.82, 0.96, 1.04}) {
    // The angles come to 410, 480 and 520 degrees, that is turns of 50, 120 and 160, so the
    // comparison has to work round the circle.
    const BracketPose pose{{261.4, 248.7}, 500 * scale, scale};
    EXPECT_TRUE(IsAt(search(plate(520, pose), learnt), pose)) << scale;
  }
}

TEST(EdgePoints, TellHowFarALongPartIsTurned) {
  for (const int learntAt : {0, 90}) {
    const auto lever = [](int size, double degrees) {
      const PointDouble middle{size / 2.0, size / 2.0};
      // Starting 60 pixels back along its own direction keeps the lever over the image middle
      // however it is turned. The middle is the reference point, which is why (190, 190) is
      // expected in an image of 380.
      return PartImage(size, size, LeverOutline{middle - 60 * ScreenDirection(degrees), degrees});
    };
    const TestImage learnt = lever(240, learntAt);
    ASSERT_TRUE(ovraLearnGeometricPattern3(learnt, {}, 0, nullptr, nullptr, nullptr, nullptr));
    // The expected angle is the turn relative to the template, not the angle drawn. As -1.7 and
    // 178.3 are half a turn apart, taking the lever end for end would fail.
    for (const double angle : {-1.7, 0.8, 178.3})
      EXPECT_TRUE(IsAt(kThorough(lever(380, learntAt + angle), learnt), {{190, 190}, angle}))
          << angle << " from " << learntAt;
  }
}

// Its short sides, which lie along the template's x axis, tell little of its turn.
TEST(EdgePoints, AnglesAreExactHoweverThePartLayInItsTemplate) {
  // The minimum of two boxes is their union: a crossbar from x = -53 to -17 and a stem from x =
  // -20 to 60. They overlap by 3 pixels, so no edge shows where they join.
  const auto tee = [](int size, double degrees) {
    return PartImage(size, size, [=](PointDouble pixel) {
      const double middle = size / 2.0;
      const PointDouble p = Placement({}, -degrees, 1)(pixel - PointDouble{middle, middle});
      const auto box = [&](double x, double a, double b) {
        return std::max(std::abs(p.x - x) - a, std::abs(p.y) - b);
      };
      return std::min(box(-35, 18, 55), box(20, 40, 18));
    });
  };
  for (const int learntAt : {0, 90}) {
    const TestImage learnt = tee(160, learntAt);
    ASSERT_TRUE(ovraLearnGeometricPattern3(learnt, {}, 0, nullptr, nullptr, nullptr, nullptr));
    for (double angle = 3.3; angle < 360; angle += 40) {
      const auto matches = kThorough(tee(240, learntAt + angle), learnt);
      ASSERT_EQ(matches.size(), 1u) << angle;
      EXPECT_LT(PoseError(matches[0].pixel, {{120, 120}, angle}).degrees, 0.15)
          << angle << " from " << learntAt;
    }
  }
}

TEST(EdgePoints, SubpixelCurvesPlaceAPartAsWellAsOthers) {
  constexpr CurveOptions kSubpixel{0, 75, 1, 25, 15, 15, 10, 0, /*subpixel=*/1};
  const TestImage learnt = BracketTemplate();
  ASSERT_TRUE(ovraLearnGeometricPattern3(learnt, {}, 0, &kSubpixel, nullptr, nullptr, nullptr));
  for (double angle = 7.3; angle < 360; angle += 50) {
    const BracketPose pose{{150.3, 140.6}, angle};
    // Held to 0.12 pixels instead of the 0.4 that IsAt allows by default, at turns from 7.3
    // degrees on in steps of 50.
    EXPECT_TRUE(IsAt(EdgePointSearch{.entries = {{22, 0}, {8, 1}}}(SceneOf(pose), learnt), pose,
                     /*pixels=*/0.12))
        << angle;
  }
}

// At a wrong turn only the hole is missed, and the score is as high.
TEST(EdgePoints, AHoleTellsWhichWayRoundAPlateLies) {
  struct Plate {
    PointDouble half, hole;
  };
  // Without its hole the first plate looks the same after half a turn, and the second, a square,
  // after each quarter turn. The off-centre hole is all that sets the right turn apart.
  for (const Plate& plate : {Plate{{65, 40}, {45, 0}}, {{55, 55}, {33, 33}}}) {
    const auto scene = [&](int width, int height, double degrees) {
      return PartImage(width, height, [&, degrees](PointDouble pixel) {
        const PointDouble middle{width / 2.0, height / 2.0};
        const PointDouble p = Placement({}, -degrees, 1)(pixel - middle);
        return std::max({std::abs(p.x) - plate.half.x, std::abs(p.y) - plate.half.y,
                         -DiscOutline{plate.hole, 9}(p)});
      });
    };
    const TestImage learnt = scene(180, 124, 0);
    ASSERT_TRUE(ovraLearnGeometricPattern3(learnt, {}, 0, nullptr, nullptr, nullptr, nullptr));
    for (EdgePointSearch search : {EdgePointSearch(), kFindEveryPart}) {
      // Three matches may be reported but IsAt accepts one, so a further report at a wrong turn
      // fails the test.
      search.options.matchCount = 3;
      for (double angle = 7; angle < 360; angle += 45)
        EXPECT_TRUE(IsAt(search(scene(260, 240, angle), learnt), {{130, 120}, angle})) << angle;
    }
  }
}

// Amid a square image. The outline is that of the part at 0 degrees, from its middle.
static TestImage TurnedPart(int side, double degrees, const auto& outline) {
  // Turning the pixel back by `degrees` about the middle has the effect of turning the part
  // forward. The outline works in the part's own axes and returns a distance that is negative
  // inside.
  return PartImage(side, side, [&](PointDouble pixel) {
    return outline(Placement({}, -degrees, 1)(pixel - PointDouble{side / 2.0, side / 2.0}));
  });
}

// The notch is as deep as it is wide; 0 is none.
static TestImage NotchedDisc(int side, double degrees, double notch) {
  // Taking the maximum with the negated notch cuts it out of the disc. A notch of 12 removes x
  // from 43 to the rim and y from -6 to 6. With 0, `inNotch` cannot be negative, so nothing is
  // removed and the disc stays whole.
  return TurnedPart(side, degrees, [=](PointDouble p) {
    const double inNotch = std::max(std::abs(p.x - 55) - notch, std::abs(p.y) - notch / 2);
    return std::max(DiscOutline{{}, 55}(p), -inNotch);
  });
}

TEST(EdgePoints, ANotchTellsTheTurnOfADisc) {
  const TestImage learnt = NotchedDisc(150, 0, 12);
  ASSERT_TRUE(ovraLearnGeometricPattern3(learnt, {}, 0, nullptr, nullptr, nullptr, nullptr));
  for (double angle = 3; angle < 360; angle += 17)
    EXPECT_TRUE(IsAt(EdgePointSearch()(NotchedDisc(190, angle, 12), learnt), {{95, 95}, angle}))
        << angle;
}

// With a bore, and in it a keyway of that width; 0 is none.
static TestImage Gear(int side, double degrees, int teeth, double keyway) {
  // The rim swings by 2.4 pixels about a radius of 30, once per tooth. A keyway of 4 reaches from
  // the bore of radius 15 out to x = 19 and is 4 pixels wide. Where there is no keyway, 99 stands
  // for a distance so large that the minimum always picks the bore.
  return TurnedPart(side, degrees, [=](PointDouble p) {
    const double rim = PointLength(p) - 30 - 2.4 * std::sin(teeth * std::atan2(p.y, p.x));
    const double inKeyway = std::max(std::abs(p.x - 15) - keyway, std::abs(p.y) - keyway / 2);
    return std::max(rim, -std::min(DiscOutline{{}, 15}(p), keyway ? inKeyway : 99));
  });
}

TEST(EdgePoints, AKeywayTellsTheTurnOfAGearByItsGreyValues) {
  const TestImage learnt = Gear(80, 0, 16, 4);
  ASSERT_TRUE(ovraLearnGeometricPattern3(learnt, {}, 0, nullptr, nullptr, nullptr, nullptr));
  EdgePointSearch search = kFindEveryPart;
  search.entries.push_back({26, 8});
  // With 16 teeth the rim repeats after 22.5 degrees, so a limit of 1 degree rejects a match that
  // is off by one tooth or more. Just the keyway can decide between those turns.
  for (double angle = 7; angle < 360; angle += 29) {
    const auto matches = search(Gear(110, angle, 16, 4), learnt);
    ASSERT_EQ(matches.size(), 1u) << angle;
    EXPECT_LT(PoseError(matches[0].pixel, {{55, 55}, angle}).degrees, 1) << angle;
  }
}

// One of the turns in which it looks the same lies inside, often near the range's end.
TEST(EdgePoints, AnAngleRangeOfOneToothIsEnoughForAGear) {
  constexpr int kTeeth = 12;
  const TestImage learnt = Gear(80, 0, kTeeth, 0);
  ASSERT_TRUE(ovraLearnGeometricPattern3(learnt, {}, 0, nullptr, nullptr, nullptr, nullptr));
  // One tooth of 12 spans 30 degrees, so the range runs from -15 to 15.
  const AngleRange_struct range{-180.0 / kTeeth, 180.0 / kTeeth};
  EdgePointSearch search;
  search.options.angleRanges = &range, search.options.angleRangeCount = 1;
  for (double angle = -15; angle < 15; angle += 1.25) {
    const auto matches = search(Gear(110, angle, kTeeth, 0), learnt);
    ASSERT_EQ(matches.size(), 1u) << angle;
    // The remainder folds the difference by the 30 degrees of a tooth: a gear drawn at -15 and
    // reported at 15 counts as exact, since both look the same.
    EXPECT_LT(std::abs(std::remainder(matches[0].pixel.angle - angle, 360.0 / kTeeth)), 1) << angle;
  }
}

// The bore is cut last. The tab spans x from 20 to 60 and would otherwise reach into the hole of
// radius 24.
static TestImage RingWithATab(int side, double degrees) {
  return TurnedPart(side, degrees, [](PointDouble p) {
    const double tab = std::max(std::abs(p.x - 40) - 20, std::abs(p.y) - 6);
    return std::max(std::min(DiscOutline{{}, 40}(p), tab), -DiscOutline{{}, 24}(p));
  });
}

// Its ends pass for rings, but it looks alike about its own middle.
static TestImage SlotWithANotch(int side, double degrees) {
  // A slot 72 long and 36 wide with round ends; the square notch takes away x from 28 to the right
  // end and y from -8 to 8.
  return TurnedPart(side, degrees, [](PointDouble p) {
    const double end = PointLength({std::max(std::abs(p.x) - 18, 0.0), p.y}) - 18;
    return std::max(end, -std::max(std::abs(p.x - 36), std::abs(p.y)) + 8);
  });
}

// A triangle with corners near (-12, -13), (-12, 19) and (30.7, -13). The factors 0.6 and 0.8 form
// a vector of length 1, so the slanted side gives a true distance like the two straight ones.
static TestImage Wedge(int side, double degrees) {
  return TurnedPart(side, degrees, [](PointDouble p) {
    return std::max({-p.x - 12, -p.y - 13, 0.6 * p.x + 0.8 * p.y - 8});
  });
}

TEST(EdgePoints, APartOutsideTheRangesIsNotReportedInsideThem) {
  struct Case {
    const char* name;
    std::function<TestImage(int side, double degrees)> draw;
    bool isTurned = true;  // or any turn lies inside
  };
  for (const Case& c :
       {Case{"disc", [](int side, double angle) { return NotchedDisc(side, angle, 0); }, false},
        {"notched disc", [](int side, double angle) { return NotchedDisc(side, angle, 18); }},
        {"ring with a tab", RingWithATab},
        {"slot with a notch", SlotWithANotch},
        {"wedge", Wedge}}) {
    const TestImage learnt = c.draw(150, 0);
    ASSERT_TRUE(ovraLearnGeometricPattern3(learnt, {}, 0, nullptr, nullptr, nullptr, nullptr));
    const AngleRange_struct range{-30, 30};
    EdgePointSearch ranged, unturned;
    ranged.options.angleRanges = &range, ranged.options.angleRangeCount = 1;
    unturned.options.mode = 0;
    // The comparisons yield 0 or 1, which is the expected number of matches. The ranged search
    // must find a turned part at 0 and 25 but not at 38, just 8 degrees beyond its range; the
    // search without rotation must find it at 0 alone. The plain disc looks alike at every turn,
    // so both searches have to find it throughout.
    for (const double angle : {0, 25, 38, 90, 180, 250}) {
      const TestImage image = c.draw(190, angle);
      EXPECT_EQ(ranged(image, learnt).size(), !c.isTurned || angle <= 30) << c.name << angle;
      EXPECT_EQ(unturned(image, learnt).size(), !c.isTurned || angle == 0) << c.name << angle;
    }
  }
}

TEST(EdgePoints, AsManyPartsAreReportedAsThereAreWithoutSeparationLimits) {
  const auto cutDisc = [](int side, double degrees) {
    // A disc of radius 30 cut off straight at x = 21. It looks nearly the same at many turns, and
    // up to four matches are allowed, so several reports of the one part would show.
    return TurnedPart(side, degrees, [](PointDouble p) {
      return std::max(DiscOutline{{}, 30}(p), p.x - 21);
    });
  };
  const TestImage learnt = cutDisc(90, 0);
  ASSERT_TRUE(ovraLearnGeometricPattern3(learnt, {}, 0, nullptr, nullptr, nullptr, nullptr));
  EdgePointSearch search = kFindEveryPart;
  search.options.matchCount = 4;
  for (const double angle : {20, 110, 200, 290})
    EXPECT_EQ(search(cutDisc(140, angle), learnt).size(), 1u) << angle;
}

TEST(EdgePoints, BrightAndDarkCoresTellTheTurnOfACable) {
  const auto cable = [](int side, double degrees) {
    return GeneratedImage<PixelU8>(side, side, [=](int x, int y) {
      const PointDouble middle{side / 2.0, side / 2.0};
      const PointDouble p = Placement({}, -degrees, 1)(PixelCentre({x, y}) - middle);
      // A soft step from 1 inside the disc to 0 outside, with exactly 0.5 on its edge.
      const auto step = [&](const DiscOutline& disc) { return std::erfc(disc(p)) / 2; };
      double grey = 40 + 80 * step({{}, 60});
      // Cores 1 and 4 are dark, the other six bright. Seen from one dark core the other lies 135
      // degrees away one way round and 225 the other, so no turn maps the pattern onto itself. The
      // greys are about 50 and 220 on a sheath of 120, which fits in 8 bits.
      for (int i = 0; i < 8; ++i)
        grey += (i == 1 || i == 4 ? -70 : 100) * step({40 * ScreenDirection(45 * i), 11});
      return uint8_t(grey);
    });
  };
  const TestImage learnt = cable(140, 0);
  ASSERT_TRUE(ovraLearnGeometricPattern3(learnt, {}, 0, nullptr, nullptr, nullptr, nullptr));
  for (const EdgePointSearch& search : {EdgePointSearch(), kFindEveryPart}) {
    for (double angle = 7; angle < 360; angle += 29)
      EXPECT_TRUE(IsAt(search(cable(180, angle), learnt), {{90, 90}, angle})) << angle;
  }
}

// Other edges lie within 10 pixels of the part's, or the part itself does, moved along its length.
TEST(EdgePoints, WhatShowsLittleOfAPartOrNothingNewIsNone) {
  const auto box = [](PointDouble p, double a, double b) {
    return std::max(std::abs(p.x) - a, std::abs(p.y) - b);
  };
  const auto lever = [&](PointDouble p) {
    return std::min(DiscOutline{{-20, 0}, 14}(p), box(p - PointDouble{8, 0}, 28, 6));
  };
  const auto bar = [&](PointDouble p) { return box(p, 60, 6); };
  // A ring between the radii 14 and 28. Its inner radius equals that of the lever's round end, so
  // part of it resembles the lever.
  const auto washer = [](PointDouble p) { return std::abs(PointLength(p) - 21) - 7; };
  // A failed ASSERT returns from the function it stands in, so here it leaves the lambda and not
  // the test.
  const auto learn = [](const TestImage& image) {
    ASSERT_TRUE(ovraLearnGeometricPattern3(image, {}, 0, nullptr, nullptr, nullptr, nullptr));
  };
  const TestImage learntLever = TurnedPart(90, 0, lever),
                  learntBar = PartImage(140, 34, [&](PointDouble p) {
                    return bar(p - PointDouble{70, 17});
                  });
  learn(learntLever), learn(learntBar);
  for (EdgePointSearch search : {EdgePointSearch(), kFindEveryPart}) {
    // Allowing occlusion and four matches invites partial fits, such as the bar moved along its
    // own length. The counts below demand that these are dropped.
    search.options.matchCount = 4, search.options.mode += OVRA_GEOMETRIC_OCCLUSION;
    for (const double angle : {10, 55, 100, 145}) {
      EXPECT_EQ(search(TurnedPart(190, angle, bar), learntBar).size(), 1u) << angle;
      EXPECT_EQ(search(TurnedPart(190, angle, lever), learntLever).size(), 1u) << angle;
      EXPECT_EQ(search(TurnedPart(130, angle, washer), learntLever).size(), 0u) << angle;
    }
  }
}

// Long ones also fit some way along their place, and templates may hold strips of the neighbours.
TEST(EdgePoints, PartsSideBySideAreFoundInTheirPlaces) {
  struct Case {
    PointDouble half;
    double gap;
    int width, height, learntCount;  // of the template, and the parts that it shows
  };
  // The second template is 73 wide and its parts are 46 apart. The neighbours start 46 - 20 = 26
  // from the middle while the image reaches 36.5, so a strip of about 10 pixels of each is learnt
  // as well.
  for (const Case& c : {Case{{6, 60}, 1.5, 36, 140, 1}, {{20, 20}, 6, 73, 50, 3}}) {
    const auto row = [&](int width, int height, double degrees, int count) {
      std::vector<BracketPose> places;
      for (int i = 0; i < count; ++i) {
        // Centres the row on the image: five parts get the offsets -2, -1, 0, 1 and 2 times the
        // pitch, which is 2 * 6 + 1.5 = 13.5 pixels for the narrow bars.
        const PointDouble way{(i - (count - 1) / 2.0) * (2 * c.half.x + c.gap), 0};
        places.push_back({Placement({width / 2.0, height / 2.0}, degrees, 1)(way), degrees});
      }
      return places;
    };
    const auto draw = [&](int width, int height, const std::vector<BracketPose>& places) {
      return PartImage(width, height, [&](PointDouble pixel) {
        double nearest = 99;
        for (const BracketPose& place : places) {
          const PointDouble p = Placement({}, -place.angle, 1)(pixel - place.at);
          nearest = std::min(nearest, std::max(std::abs(p.x) - c.half.x, std::abs(p.y) - c.half.y));
        }
        return nearest;
      });
    };
    const TestImage learnt = draw(c.width, c.height, row(c.width, c.height, 0, c.learntCount));
    ASSERT_TRUE(ovraLearnGeometricPattern3(learnt, {}, 0, nullptr, nullptr, nullptr, nullptr));
    EdgePointSearch search;
    search.options.matchCount = 5, search.options.maximumOcclusion = 25;
    // The learnt strips have no counterpart beside the outermost parts of the row, so those parts
    // can be found only if some of the template may be missing.
    if (c.learntCount > 1) search.options.mode += OVRA_GEOMETRIC_OCCLUSION;
    for (const double angle : {10, 50, 90, 130}) {
      const auto places = row(270, 270, angle, 5);
      const auto matches = search(draw(270, 270, places), learnt);
      // The places lie at least 13.5 pixels apart and the tolerance is 1.5, so one match cannot
      // serve two of them. With five matches asked for, all five must be right.
      for (const BracketPose& place : places) {
        EXPECT_TRUE(std::ranges::any_of(matches,
                                        [&](const auto& match) {
                                          return PointLength(ToDouble(match.pixel.position) -
                                                             place.at) < 1.5;
                                        }))
            << c.gap << " at " << angle << ": " << place.at.x << ", " << place.at.y;
      }
    }
  }
}

// On a coarse level little but the ring is left, and all turns look alike.
TEST(EdgePoints, ALetterTellsTheTurnOfARing) {
  const auto scene = [](int side, double degrees) {
    return TurnedPart(side, degrees, [](PointDouble p) {
      const auto bar = [&](PointDouble middle, double width, double height) {
        return std::max(std::abs(p.x - middle.x) - width / 2,
                        std::abs(p.y - middle.y) - height / 2);
      };
      const double ring = std::abs(PointLength(p) - 58) - 4;
      // Three bars form an F inside a ring with radii 54 to 62. The ring looks the same at any
      // turn, so the bars alone carry the angle.
      return std::min({ring, bar({-14, 0}, 9, 60), bar({2, -26}, 36, 9), bar({0, 0}, 28, 9)});
    });
  };
  const TestImage learnt = scene(180, 0);
  ASSERT_TRUE(ovraLearnGeometricPattern3(learnt, {}, 0, nullptr, nullptr, nullptr, nullptr));
  // The two runs differ in entry 19: with 0 the turn must be right within 2 degrees, with 1 within
  // 5.
  for (const auto& [staysRough, degrees] : {std::pair{0., 2.}, {1., 5.}}) {
    for (double angle = 7; angle < 360; angle += 29) {
      const auto matches =
          EdgePointSearch{.entries = {{19, staysRough}}}(scene(240, angle), learnt);
      ASSERT_EQ(matches.size(), 1u) << angle;
      EXPECT_LT(PoseError(matches[0].pixel, {{120, 120}, angle}).degrees, degrees) << angle;
    }
  }
}

// Each looks the same in four turns, and those of the sharpest have the most votes.
TEST(EdgePoints, TheTurnsOfSomePartsCrowdOutNoOther) {
  constexpr int kPitch = 170;
  const auto crosses = [](int columns, int rows) {
    return PartImage(columns * kPitch, rows * kPitch, [=](PointDouble pixel) {
      const int column = int(pixel.x) / kPitch, row = int(pixel.y) / kPitch;
      const PointDouble middle = kPitch * PointDouble{column + 0.5, row + 0.5};
      // Crosses 0 to 8 are turned by 0, 17, 34 and so on up to 136 degrees. The farthest corner of
      // an arm lies about 62 pixels from the middle, within the 85 of half a cell, so no cross is
      // clipped.
      const PointDouble p = Placement({}, -17.0 * (column + 3 * row), 1)(pixel - middle);
      const double x = std::abs(p.x), y = std::abs(p.y);
      return std::max(std::max(x, y) - 60, std::min(x, y) - 17);
    });
  };
  const TestImage learnt = crosses(1, 1);
  ASSERT_TRUE(ovraLearnGeometricPattern3(learnt, {}, 0, nullptr, nullptr, nullptr, nullptr));
  EdgePointSearch search;
  // As many matches as crosses: if several turns of one cross were reported, there would be no
  // room left for another.
  search.options.matchCount = 9;
  EXPECT_EQ(search(crosses(3, 3), learnt).size(), 9u);
}

// The reference point of this size lies 1.5 pixels beside a pixel of the levels, both ways.
TEST(EdgePoints, VotesFindTheReferencePointOfAnySizeAtAnyAngle) {
  const TestImage learnt = BracketScene(203, 171, {{{101.5, 85.5}}}, 99);
  ASSERT_TRUE(ovraLearnGeometricPattern3(learnt, {}, 0, nullptr, nullptr, nullptr, nullptr));
  const EdgePointSearch unrefined{.entries = {{22, 0}, {19, 1}}};
  constexpr int kTrials = 12;
  PointDouble bias{};
  for (int i = 0; i < kTrials; ++i) {
    const BracketPose pose{{150 + 0.37 * i, 140 + 0.61 * i}, 15.0 + 30 * i};
    const auto matches = unrefined(SceneOf(pose), learnt);
    ASSERT_EQ(matches.size(), 1u) << pose.angle;
    // Averages the errors as vectors. Scatter in different directions cancels over the twelve
    // turns, whereas a shift common to all of them remains; it must stay below 1 pixel.
    bias = bias + (ToDouble(matches[0].pixel.position) - pose.at) / kTrials;
  }
  EXPECT_LT(PointLength(bias), 1);
}

TEST(EdgePoints, VotesReachTheLastColumnOfAnOddImage) {
  // The box lies 20 pixels left of `column`. In the template, 80 wide, column 40 is the middle and
  // thus the reference point. In the scene it is column 84, the last of 85, while the box itself
  // is in full view.
  const auto boxLeftOf = [](int width, int column) {
    return GeneratedImage<PixelU8>(width, 60, [&](int x, int y) {
      return std::abs(x - column + 20) < 12 && std::abs(y - 30) < 16 ? 200 : 20;
    });
  };
  const TestImage learnt = boxLeftOf(80, 40);
  const GHTAdvancedLearnOptions_struct halved{100, 100, 0, 0, 2};
  ASSERT_TRUE(ovraLearnGeometricPattern2(learnt, {}, 0, nullptr, &halved, nullptr));
  EdgePointSearch unrefined{.entries = {{22, 1}, {19, 1}}};
  unrefined.options.mode = 0;
  const auto matches = unrefined(boxLeftOf(85, 84), learnt);
  ASSERT_EQ(matches.size(), 1u);
  EXPECT_EQ(matches[0].pixel.position.x, 84);
}

TEST(EdgePoints, EverySearchModeScoresByTheEdgeFit) {
  const TestImage learnt = Learnt(), scene = SceneOf(kPose);
  for (const double mode : {0, 1, 2}) {
    const auto matches = EdgePointSearch{.entries = {{22, mode}, {26, 3}}}(scene, learnt);
    ASSERT_TRUE(IsAt(matches, kPose)) << mode;
    EXPECT_EQ(matches[0].pixel.score, matches[0].pixel.edgeFitScore);
  }
}

TEST(GeometricMatches, RepeatWithinTheLimits) {
  const GeometricMatch kept{.angle = 10, .scale = 1}, opposite{.angle = 190, .scale = 1};
  const auto repeats = [&](double angle) {
    // The two matches lie 180 degrees apart. A limit of 170 keeps them as separate parts, 190 and
    // 360 make the second a repeat, and a negative limit must not separate them either.
    return IsOverlappingMatch(kept, opposite, {20, angle, 10, /*overlap=*/-1}, /*keptArea=*/1);
  };
  EXPECT_FALSE(repeats(170));
  EXPECT_TRUE(repeats(190));
  EXPECT_TRUE(repeats(360));
  EXPECT_TRUE(repeats(-1));
}

TEST(EdgePoints, ReportsTheOffsets) {
  const auto matches =
      kThorough(SceneOf({kPose.at, 90}), Learnt({100, 100, 0, 360, 0}, {10, 0}, 300));
  // The origin's offset (10, 0) turned by 90 degrees becomes (0, -10) on the screen, so y is 10
  // smaller. The angle is 90 + 300 = 390, reported as 30.
  ASSERT_TRUE(IsAt(matches, {kPose.at - PointDouble{0, 10}, 30}));
  // The corners follow the template image and not the shifted origin: the upper left one, at
  // (-99.5, -84.5) from the image middle, becomes (-84.5, 99.5) after the quarter turn.
  EXPECT_LT(
      PointLength(ToDouble(matches[0].pixel.corners[0]) - kPose.at - PointDouble{-84.5, 99.5}), 1);
}

TEST(EdgePoints, AngleRangesLieOnTheCircle) {
  struct Case {
    AngleRange_struct learnt, wanted;
    double angle, reported;
  };
  // The first case lies 0.5 degrees outside the wanted range and is expected at its end, 0. Later
  // ones ask for 360 to 370 and mean 0 to 10, use ranges of a single angle, or learn more than a
  // full turn, from -180 to 270.
  for (const Case& c : {Case{{0, 360}, {-20, 0}, 0.5, 0},
                        {{0, 360}, {358, 359}, 358.5, 358.5},
                        {{0, 30}, {10, 30}, 30, 30},
                        {{0, 29}, {29, 29}, 29, 29},
                        {{0, 360}, {360, 370}, 5, 5},
                        {{360, 360}, {0, 0}, 0, 0},
                        {{-90, 0}, {0, 0}, 0, 0},
                        {{-180, 270}, {-160, 250}, 30, 30}}) {
    EdgePointSearch search;
    search.options.angleRanges = &c.wanted, search.options.angleRangeCount = 1;
    // The second scale row shows whether the first has the right length.
    const TestImage learnt = Learnt({90, 100, c.learnt.lower, c.learnt.upper, 0});
    const auto matches = search(SceneOf({kPose.at, c.angle}), learnt);
    ASSERT_EQ(matches.size(), 1u) << c.angle;
    EXPECT_TRUE(PoseError(matches[0].pixel, {kPose.at, c.reported}).IsRight()) << c.angle;
  }
  EXPECT_EQ(AngleMaskOf<float>({{0, 0.5f}}).count(), 1u);
  EdgePointSearch upright;
  upright.options.mode = 0;
  EXPECT_TRUE(IsAt(upright(SceneOf({kPose.at}), Learnt({100, 100, -20, 0, 0})), {kPose.at}));
}

TEST(EdgePointsThreads, FindsEachOfTwelvePartsOnceAndAlikeAfterAFile) {
  // Four columns and three rows, 220 pixels apart, with each part turned 31 degrees further than
  // the one before.
  std::vector<BracketPose> poses;
  for (int i = 0; i < 12; ++i)
    poses.push_back({{120.2 + i % 4 * 220, 120.7 + i / 4 * 220}, 31.0 * i});
  const TestImage scene = BracketScene(900, 680, poses), learnt = Learnt(), loaded;
  const TestFolder folder;
  ASSERT_TRUE(ovraWriteLumenoFile(learnt, folder / "t.png", nullptr));
  ASSERT_TRUE(ovraReadLumenoFile(loaded, folder / "t.png", nullptr, nullptr));
  EXPECT_EQ(GetGHTTemplate(loaded)->startFactors, GetGHTTemplate(learnt)->startFactors);
  EdgePointSearch search;
  search.options.matchCount = 20;
  const auto onCores = [&](int count, const TestImage& pattern) {
    const ScopedCores cores(count);
    return search(scene, pattern);
  };
  // Changes two things at once: the number of cores, and whether the template is the one in memory
  // or the one read back from the file.
  const auto one = onCores(1, learnt), four = onCores(4, loaded);
  ASSERT_EQ(one.size(), 12u);
  ASSERT_EQ(four.size(), 12u);
  // Compares raw bytes, so the matches must agree to the last bit of each number and come in the
  // same order.
  EXPECT_EQ(std::memcmp(one.data(), four.data(), 12 * sizeof one[0]), 0);
  EXPECT_TRUE(search(BracketScene(300, 300, {}), learnt).empty());
  // Finding nothing counts as success, not as an error.
  EXPECT_EQ(Status(ovraGetLastError()), kSuccess);
}

TEST(EdgePoints, CandidatesOfWholePartsLeaveRoomForHiddenOnes) {
  constexpr double kScale = 0.4;
  const TestImage learnt = BracketScene(80, 68, {{{40, 34}, 0, kScale}}, 99);
  ASSERT_TRUE(ovraLearnGeometricPattern3(learnt, {}, 0, nullptr, nullptr, nullptr, nullptr));
  std::vector<BracketPose> poses;
  for (int i = 0; i < 16; ++i) {
    // Hides some of each part in the third column, 4 of the 16. All 16 must be reported, so the
    // fully visible ones may not use up the places for candidates.
    const double hiddenFrom = i % 4 == 2 ? 30 : 999;
    poses.push_back({{50.2 + i % 4 * 88, 50.7 + i / 4 * 88}, 31.0 * i, kScale, hiddenFrom});
  }
  EdgePointSearch search = kFindEveryPart;
  search.entries.push_back({13, 5});
  search.options.mode += OVRA_GEOMETRIC_OCCLUSION;
  search.options.maximumOcclusion = 60;
  search.options.matchCount = 16;
  EXPECT_EQ(search(BracketScene(370, 370, poses), learnt).size(), 16u);
}

TEST(EdgePoints, SearchesOnlyTheRegion) {
  const BracketPose other{{420, 140}, 10};
  const TestImage scene = BracketScene(560, 290, {kPose, other});
  const AutoROI right = BoxRegion(290, 0, 560, 290);
  EdgePointSearch search{.entries = {{22, 0}}, .roi = right};
  // Two matches are allowed and two parts are drawn, but kPose at x = 150 lies left of the region,
  // which starts at 290.
  search.options.matchCount = 2;
  EXPECT_TRUE(IsAt(search(scene, Learnt()), other));
}

TEST(EdgePoints, SixteenBitsKeepTheirCalibrationAndGetTheScoreMap) {
  const ScopedClasses<TestCalibration> classes;
  const auto deep = [](const TestImage& image) {
    // Sixteen times an 8-bit value is at most 16 * 255 = 4080, which fits in the 12 bits set
    // below.
    TestImage wide = GeneratedImage<PixelU16>(
        image->width, image->height, [&](int x, int y) { return 16 * image.at<PixelU8>(x, y); });
    ThrowIfError(SetBitDepth(wide, 12));
    return wide;
  };
  const TestImage learnt = deep(BracketTemplate()), scene = deep(SceneOf(kPose));
  CurveOptions curves = kDefaultCurveOptions;
  curves.edgeThreshold = 900;
  ASSERT_TRUE(ovraLearnGeometricPattern2(learnt, {}, 0, &curves, nullptr, nullptr));
  ShiftedCalibration calibration({12, 20});
  calibration.facts_.correctedWidth = calibration.facts_.correctedHeight = 330;
  Calibrate(scene, calibration);
  const auto matches = EdgePointSearch{.entries = {{22, 0}, {28, 1}, {1, 900}}}(scene, learnt);
  ASSERT_TRUE(IsAt(matches, kPose, 1));
  EXPECT_NEAR(matches[0].position.y, matches[0].pixel.position.y + 20, 0.01);
  EXPECT_GT(matches[0].pixel.correlationScore, 950);
  EXPECT_TRUE(ImageCalibrationView(scene).IsCalibrated());
  const auto& inputs = GetScoreMapCalculator(scene)->inputs();
  EXPECT_GT(std::inner_product(inputs.templateSamples.begin(), inputs.templateSamples.end(),
                               inputs.matchSamples.begin(), 0.0),
            0.95);
}

TEST(EdgePoints, FollowsTurnedAndMirroredAxesOfBothGenerations) {
  const TestImage learnt = Learnt();
  PointDouble pixels[] = {{20, 20}, {280, 20}, {280, 270}, {20, 270}}, places[4];
  PointFloat floatPixels[4], floatPlaces[4];
  const CalibrationPoints_struct view{pixels, 4, places, 4, 0, 300, 290};
  const PointPairs firstGeneration{floatPixels, floatPlaces, 4};
  constexpr double kDrawingAngle = 40;
  for (const bool drawing : {false, true}) {
    for (int i = 0; i < 4; ++i) {
      places[i] = drawing ? OnTurnedDrawing(pixels[i], kDrawingAngle) : pixels[i];
      floatPixels[i] = ToFloat(pixels[i]), floatPlaces[i] = ToFloat(places[i]);
    }
    for (const bool model : {false, true}) {
      for (const uint32_t orientation : {0, 1}) {
        SCOPED_TRACE(testing::Message() << drawing << ", " << model << ", " << orientation);
        const TestImage scene = SceneOf(kPose);
        const CoordinateSystem system{{50, 60}, 30, orientation};
        ASSERT_TRUE(model ? ovraLearnPerspectiveCalibration(scene, scene, &view) &&
                                ovraCalibrationSetAxisInfo(scene, &system)
                          : ovraLearnCalibrationPoints(scene, &firstGeneration, nullptr, nullptr,
                                                       nullptr, &system, nullptr));
        // The model calibration takes the direction from `orientation`, while for the first
        // generation it follows from the points: clockwise just for the turned drawing, whatever
        // `orientation` says.
        const bool clockwise = model ? orientation == 0 : drawing;
        const double axisAngle = (clockwise ? -30 : 30) + (drawing ? kDrawingAngle : 0);
        const auto matches = EdgePointSearch{.entries = kRefineEveryCandidate}(scene, learnt);
        ASSERT_EQ(matches.size(), 1u);
        EXPECT_TRUE(PoseError(matches[0].pixel, kPose).IsRight());
        // The reported angle must equal the pixel angle minus that of the axis. For the model
        // without a drawing and orientation 0 the axis lies at -30, so 37.4 + 30 = 67.4 is
        // expected; with the drawing it is at 10, which gives 27.4. The remainder makes
        // differences of whole turns count as 0.
        EXPECT_NEAR(std::remainder(matches[0].angle - kPose.angle + axisAngle, 360), 0, 1);
        EXPECT_GT(matches[0].pixel.correlationScore, 950);
      }
    }
  }
}

TEST(EdgePoints, RealWorldAnglesFollowTheUpperSideAlsoWherePixelsAreOblong) {
  const TestImage scene = SceneOf(kPose);
  const CalibrationGrid oblong{0.5, 1, 0};
  const CoordinateSystem yUp{{50, 60}, 30, 0};
  ASSERT_TRUE(ovraSetSimpleCalibration2(scene, &oblong) && ovraCalibrationSetAxisInfo(scene, &yUp));
  const auto matches = kThorough(scene, Learnt());
  ASSERT_TRUE(IsAt(matches, kPose));
  // Pixels of 0.5 x 1 distort angles, so no constant offset links the pixel angle to the real one.
  // The expected angle is therefore taken from the side between the first two real-world corners.
  const PointDouble side = ToDouble(matches[0].corners[1]) - ToDouble(matches[0].corners[0]);
  const double angle = ToDegrees(std::atan2(side.y, side.x));
  EXPECT_NEAR(std::remainder(matches[0].angle - angle, 360), 0, 0.01);
}

TEST(EdgePoints, AMaskKeepsANeighbourOutOfTheTemplate) {
  const TestImage learnt = BracketScene(200, 170, {{{100, 85}}, {{190, -45}}}, 99);
  // Covers the upper right of the template, where the neighbour centred at (190, -45) reaches in.
  // The scene has no such neighbour, so edges learnt from it would have nothing to match.
  const TestImage mask =
      GeneratedImage<PixelU8>(200, 170, [](int x, int y) { return x > 95 && y < 50; });
  ASSERT_TRUE(ovraLearnGeometricPattern3(learnt, {}, 0, nullptr, nullptr, mask, nullptr));
  const auto matches = kThorough(SceneOf(kPose), learnt);
  ASSERT_TRUE(IsAt(matches, kPose));
  EXPECT_EQ(matches[0].pixel.occlusion, 0);
}

TEST(EdgePoints, RefusesWhatWasNotLearntAndKeepsTheTemplate) {
  const TestImage learnt = Learnt({100, 100, 0, 30, 0}), scene = SceneOf(kPose),
                  small(OVRA_IMAGE_U8, 8, 20);
  const GHTAdvancedLearnOptions_struct reversed{120, 80, 0, 360, 0};
  // These two calls fail on an image that already holds a template. The first successful match
  // further down shows that the template outlived them.
  EXPECT_EQ(Outcome(ovraLearnGeometricPattern2(learnt, {}, 0, nullptr, &reversed, nullptr)),
            kGeometricBadScaleRange);
  EXPECT_EQ(Outcome(ovraLearnGeometricPattern2(learnt, {}, 0, nullptr, nullptr, scene)),
            kSizesDiffer);
  EXPECT_EQ(Outcome(ovraLearnGeometricPattern2(BracketScene(50, 50, {}), {}, 0, nullptr, nullptr,
                                               nullptr)),
            kGeometricNoFeatures);
  const auto outcome = [](const TestImage& image, const TestImage& pattern, uint32_t mode,
                          uint32_t count = 1) {
    const GeometricMatchOptions_struct options{mode, 0, nullptr, 0, 90, 110, 0, 0, count, 800};
    return Outcome(bool(Owned(
        ovraMatchGeometricPattern3(image, pattern, nullptr, &options, nullptr, nullptr, nullptr))));
  };
  EXPECT_EQ(outcome(scene, learnt, 0), kSuccess);
  EXPECT_EQ(outcome(scene, learnt, 0, INT32_MAX), kSuccess);
  EXPECT_EQ(outcome(scene, learnt, 0, 0), kBadMatchCount);
  EXPECT_EQ(outcome(scene, learnt, 8), kBadMatchMode);
  EXPECT_EQ(outcome(scene, learnt, OVRA_GEOMETRIC_ROTATION), kRotationNotLearned);
  EXPECT_EQ(outcome(scene, learnt, OVRA_GEOMETRIC_SCALE), kScaleNotLearned);
  EXPECT_EQ(outcome(scene, scene, 0), kNoEdgePointTemplate);
  EXPECT_EQ(outcome(small, learnt, 0), kNoPixels);
  EXPECT_EQ(outcome(scene, Learnt({100, 100, 0, 0, 32}), 0), kSuccess);  // a level without points
  EXPECT_EQ(outcome(scene, Learnt({100, 100, 0, 0, 1 << 30}), 0), kNoPixels);

  // Two things are wrong here, the scale range from 110 to 90 and the curve mode 2. The expected
  // code settles that the curve mode is reported first.
  const GeometricMatchOptions_struct badRange{1, 0, nullptr, 0, 110, 90, 0, 0, 1, 800};
  const AdvancedSetupDataOption_struct badCurveMode{0, 2};
  EXPECT_EQ(Outcome(bool(Owned(ovraMatchGeometricPattern5(scene, learnt, &badRange, &badCurveMode,
                                                          1, nullptr, nullptr)))),
            kCurveBadExtractionMode);
}

TEST(EdgePoints, ADamagedTemplateIsRefusedOrHarmless) {
  const TestImage pattern = BracketScene(48, 40, {{{24, 20}, 0, 0.2}}),
                  scene = BracketScene(64, 64, {{{30, 30}, 0, 0.2}});
  const GHTAdvancedLearnOptions_struct options{100, 100, 0, 0, 2};
  ASSERT_TRUE(ovraLearnGeometricPattern3(pattern, {}, 0, nullptr, &options, nullptr, nullptr));
  auto model = GHTExtraInfo::PayloadOf(pattern);
  const std::vector<uint8_t> bytes = Lumeno::SaveToBytes(model);
  EdgePointSearch search{.entries = {{26, 14}, {28, 1}}};
  search.options.mode = 0;
  std::mt19937 random(1);
  for (int i = 0; i < 300; ++i) {
    std::vector<uint8_t> damaged = bytes;
    // Overwrites three bytes at random positions; the fixed seed makes each run try the same 300
    // variants.
    for (int k = 0; k < 3; ++k) damaged[random() % bytes.size()] = uint8_t(random());
    // A refused variant is a good outcome and ends the round. One that loads is attached and
    // searched with, and nothing is asked of its matches: the search just has to return.
    if (StatusOf([&] { Lumeno::LoadFromBytes(damaged, model); })) continue;
    GHTExtraInfo::Attach(pattern, model);
    search(scene, pattern);
  }
  // Restores the intact template first, because `model` may still hold a damaged one. The width
  // alone is then enlarged, without data to match it, and loading must notice.
  Lumeno::LoadFromBytes(bytes, model);
  model->size.width = 1 << 20;  // each score would walk it
  EXPECT_EQ(StatusOf([&] { Lumeno::LoadFromBytes(Lumeno::SaveToBytes(model), model); }),
            kDataEndEarly);
}

TEST(EdgePoints, TheHostLearnsMatchesAndReadsStoredOptions) {
  const TestImage learnt = BracketTemplate(), scene = SceneOf(kPose);
  GW_GRImage_struct none{};
  const PointFloat origin{};
  HostError error;
  GW_LearnGeometricPattern_v2(learnt.ref(), nullptr, &none, &origin, 5, &error);
  const AdvancedSetupDataOption_struct noCorrelation{9, 0};
  // Stored with the template and not passed to the match call below, so the correlation score of 0
  // shows that the stored option was read.
  ASSERT_TRUE(ovraSetAdvancedGeometricPatternOptions(learnt, &noCorrelation, 1));
  const auto info = Owned(ovraGetGeometricPatternTemplateInformation(learnt, nullptr, nullptr));
  ASSERT_EQ(info->matchOptionCount, 1);
  EXPECT_EQ(info->angleOffset, 5);
  const HostArray<GW_GeometricMatch> matches;
  uint32_t count = 0;
  GW_MatchGeometricPattern_v3(scene.ref(), learnt.ref(), nullptr, 1, 800, nullptr, &count, matches,
                              nullptr, &error);
  ASSERT_EQ(error.Take(), kSuccess);
  ASSERT_EQ(count, 1u);
  const GW_GeometricMatch match = matches.elements()[0];
  EXPECT_NEAR(match.angle, kPose.angle + 5, 0.3);
  EXPECT_EQ(match.correlationScore, 0);
  EXPECT_EQ(HostElements<PointFloat>(match.corners).size(), 5u);
  // The corners are held through a handle of their own inside the match and are released here by
  // hand.
  DisposeHandle(match.corners);

  GeometricTemplateOffsets offsets;
  const HostArray<AdvancedSetupDataOption_struct> stored;
  GW_GetGPMTemplateInformation(learnt.ref(), nullptr, nullptr, &offsets, nullptr, stored, nullptr,
                               &error);
  int32_t angles[2];
  GW_PrivGetGPMTemplateLearnAngles(Learnt({100, 100, -10.7, 10.7, 0}).ref(), angles, &error);
  ASSERT_EQ(error.Take(), kSuccess);
  EXPECT_EQ(offsets.angle, 5);
  EXPECT_EQ(stored.elements().size(), 1u);
  // The angles lose their fraction towards zero: -10.7 becomes -10, where rounding down would give
  // -11.
  EXPECT_EQ(std::pair(angles[0], angles[1]), std::pair(-10, 10));
}

TEST(EdgePoints, VotesAgreeWithThePlainRule) {
  constexpr int kSide = 40;
  std::mt19937 random(2);
  const auto below = [&](int end) { return int(random() % end); };
  std::vector<GHTTemplateLevel::Entry> entries(150);
  for (auto& entry : entries) entry = {below(kListsPerPose), {below(21) - 10, below(21) - 10}};
  GHTTemplateLevel level;
  level.AddPose({}, entries);
  for (int half = 1; half <= 7; ++half) {
    for (const int count : {5, 200}) {
      std::vector<Voter> voters(count);
      for (Voter& voter : voters) voter = {below(kSide), below(kSide), below(kBinCount)};
      // A map, so that the block of votes around a cell may spill over the border without special
      // care.
      std::map<std::pair<int, int>, int> cells;
      std::set<std::pair<int, int>> reached;
      for (const Voter& voter : voters) {
        for (const auto [dx, dy] : level.Pose(0).Tables(voter.bin, 0, 3)) {
          const int x = voter.x + dx, y = voter.y + dy;
          // Votes whose cell lies on the outermost row or column, or beyond, are dropped, so a
          // reached cell has all eight neighbours inside.
          if (std::min(x, y) < 1 || std::max(x, y) > kSide - 2) continue;
          // The cell is tested after its own vote but before the block is added, so the order of
          // these steps matters. The limit is 150 / 20 = 7 for the smallest block and 150 / 30 = 5
          // for the others.
          if (++cells[{x, y}] >= 150 / (half == 1 ? 20 : 30)) reached.insert({x, y});
          for (int j = -half; j <= half; ++j) {
            // The middle column of the block counts double. With `half` 1 a vote adds 3 * (1 + 2 +
            // 1) = 12 here, besides the 1 added above, and its own cell gains 3 in all.
            for (int i = -half; i <= half; ++i) cells[{x + i, y + j}] += i ? 1 : 2;
          }
        }
      }
      std::set<Peak> expected;
      for (const auto& [x, y] : reached) {
        int sum = 0, higher = 0;
        for (int k = 0; k < 9; ++k) {
          const int value = cells[{x + k % 3 - 1, y + k / 3 - 1}];
          // The four neighbours that come first in reading order also win when equal, the later
          // four only when greater. Of two equal cells side by side, just the first is thus a
          // peak.
          sum += value, higher += value + (k < 4) > cells[{x, y}];
        }
        if (!higher) expected.insert({sum, 0, y, x});
      }
      Accumulator accumulator(kSide, kSide, 2 * half + 1, voters, kTableCount);
      // The second run uses the same accumulator, so it fails if the first leaves counts behind.
      for (const char* run : {"first", "again"}) {
        std::vector<Peak> peaks;
        accumulator.FindPeaks(level.Pose(0), /*angle=*/0, /*floor=*/0, peaks);
        std::sort(peaks.begin(), peaks.end());
        EXPECT_TRUE(std::ranges::equal(peaks, expected)) << half << ", " << count << ", " << run;
      }
    }
  }
}

TEST(EdgePoints, VotesInAWindowAgreeWithThePlainRule) {
  std::mt19937 random(3);
  const auto below = [&](int end) { return int(random() % end); };
  std::vector<GHTTemplateLevel::Entry> entries(150);
  for (auto& entry : entries) entry = {below(5 * kTableCount), {below(21) - 10, below(21) - 10}};
  GHTTemplateLevel level;
  level.AddPose({}, entries);
  for (const int count : {0, 5, 300}) {
    std::vector<Voter> voters(count);
    for (Voter& voter : voters) voter = {below(40), below(40), below(6)};
    const Point_struct corner{12, 9};
    uint32_t cells[2][9 * 7] = {};
    // Adds votes to a window of 9 x 7 cells whose upper left corner is (12, 9). Here each vote
    // counts once, without a block around it, and votes outside the window are dropped.
    WindowVotes(voters).AddTo({cells[0], 9, 9, 7}, corner, level.Pose(0));
    for (const auto [x, y, bin] : voters) {
      for (const auto [dx, dy] : level.Pose(0).Tables(bin, 0, kTableCount)) {
        const int column = x + dx - corner.x, row = y + dy - corner.y;
        if (column >= 0 && column < 9 && row >= 0 && row < 7) ++cells[1][row * 9 + column];
      }
    }
    EXPECT_TRUE(std::ranges::equal(cells[0], cells[1])) << count;
  }
}

// 0 unless the point lies in the image, before the last row and column.
double BilinearOrZero(GreyPlane pixels, PointDouble at) {
  // Interpolation reads the next pixel to the right and below, so the last row and column are
  // excluded. Written as a negated condition, it also turns away NaN, for which every comparison
  // is false.
  if (!(at.x >= 0 && at.y >= 0 && at.x < pixels.width - 1 && at.y < pixels.height - 1)) return 0;
  const int x = int(at.x), y = int(at.y);
  // A quarter of the way from 100 to 140 gives 100 + 0.25 * 40 = 110.
  const auto along = [&](const uint8_t* p) { return p[0] + (at.x - x) * (p[1] - p[0]); };
  const double upper = along(&pixels(x, y));
  return upper + (at.y - y) * (along(&pixels(x, y + 1)) - upper);
}

TEST(GeometricMatches, CorrelateWithWhatTheImageShowsAndZerosBeyond) {
  const TestImage scene = BracketScene(90, 70, {{{45, 35}, 20, 0.4}}, 9);
  const GreyPlane pixels = PixelsOf<PixelU8>(scene);
  const TemplateSize size{60, 52};
  const TemplateSamples samples = SampleTemplatePoints(pixels.part(10, 10, 60, 52), {});
  // The first placement is well inside, the next two reach beyond the image and the last lies
  // wholly outside, where all samples are 0.
  for (const PointFloat at : {PointFloat{45, 35}, {3, 60}, {88.5f, -2}, {500, 35}}) {
    GeometricMatch match{at, 33, 1.1f};
    std::vector<float> found;
    for (const Point_struct point : samples.points)
      found.push_back(int(
          BilinearOrZero(pixels, Placement(match)(PixelCentre(point) - size.ReferencePoint()))));
    NormalizeSamples(found);
    const double expected =
        std::inner_product(found.begin(), found.end(), samples.values.begin(), 0.0);
    Correlator{pixels, samples, size, {}}.Score(match);
    // The score is the size of the correlation times 1000; its sign survives only in
    // `contrastReversed`.
    EXPECT_NEAR(match.correlationScore, 1000 * std::abs(expected), 1e-3) << at.x;
    EXPECT_EQ(match.contrastReversed, expected < 0) << at.x;
  }
}

TEST(GeometricMatches, RepeatsWithinReachAreThoseOfThePlainRule) {
  std::mt19937 random(4);
  Matches all(2000);
  for (GeometricMatch& match : all) {
    match.position = {random() % 1000 - 200.f, random() % 1400 / 2.f};
    match.angle = float(random() % 360);
  }
  // The reach is part of the rule too, so pairs farther apart are no repeats and may be skipped.
  // With an infinite reach the angle alone decides, and nothing may be skipped for its distance.
  for (const double reach : {0.5, 12.0, 90.0, HUGE_VAL}) {
    const auto repeats = [&](const GeometricMatch& a, const GeometricMatch& b) {
      return PointLength(ToDouble(a.position) - ToDouble(b.position)) < reach &&
             std::abs(a.angle - b.angle) < 9;
    };
    Matches kept = all, expected = all;
    DropRepeatsWithin(reach, kept, repeats);
    DropRepeats(expected, repeats);
    EXPECT_TRUE(std::ranges::equal(kept, expected, {}, &GeometricMatch::position,
                                   &GeometricMatch::position))
        << reach;
  }
}

TEST(PositionIndex, RunsByRowAndColumnDownToTheLastRow) {
  const EdgePointIndex index(
      {{{10.4, 2}, 0}, {{9.6, 2}, 1}, {{3, 9}, 2}, {{4, 2}, 3}, {{11, 2}, 4}}, 10);
  std::vector<int> order;
  index.ForEachIn({0, 0}, {11, 12},
                  [&](const DirectedPoint& point) { order.push_back(point.direction); });
  // Row 2 comes first, by x: 4, 9.6 and 10.4; then row 9. The point at x = 11 is missing because
  // the right end is exclusive, and a lower end of 12 is accepted though there are just 10 rows.
  EXPECT_EQ(order, (std::vector{3, 1, 0, 2}));
}

TEST(PositionIndex, FindsTheSameInSparseAndFullRows) {
  for (const int count : {20, 900}) {
    std::vector<DirectedPoint> entries;
    // Spreads the points over 297 columns and 9 rows: 20 of them leave two or three per row, 900
    // fill each row with 100.
    for (int i = 0; i < count; ++i) entries.push_back({PixelCentre({i * i % 297, i % 9}), i});
    const EdgePointIndex index(entries, 9);
    // Starts left of the first column and ends beyond the last, so windows that are partly or
    // wholly empty are tried too.
    for (int left = -5; left < 300; ++left) {
      std::set<int> found, expected;
      index.ForEachIn(PixelCentre({left, 2}), PixelCentre({left + 3, 6}),
                      [&](const DirectedPoint& entry) { found.insert(entry.direction); });
      for (const auto [at, i] : entries)
        if (at.x >= left && at.x < left + 3 && at.y >= 2 && at.y < 6) expected.insert(i);
      EXPECT_EQ(found, expected) << count << " from " << left;
    }
  }
}

}  // namespace
