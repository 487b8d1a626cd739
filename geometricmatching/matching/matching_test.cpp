/*
 * Draws parts at known poses, learns one as the template, searches the scene and compares the
 * reported pose with the true one. Most shapes are outline functions that give a distance, below
 * zero inside the part: max intersects two shapes, min joins them, and a minus sign cuts one away.
 * SceneOfEach and TurnedPart carry each pixel back into the part's own frame and ask the outline
 * there. Images from LearntPart and LearntTurnedPart can be searched for at once, while others
 * must first go through ovraLearnGeometricPattern. Several tests use parts that nearly repeat
 * themselves when turned, since those invite a wrong angle.
 */
#include <functional>

#include "testing/attached_calibration.h"
#include "testing/checks.h"
#include "testing/files.h"
#include "testing/part_scenes.h"
#include "testing/shape_scenes.h"

namespace {

using enum PartKind;

// Neither the position nor the angle is a whole number, so the pose does not fall on the pixel
// grid or an axis.
const BracketPose kPose{{150.3, 140.6}, 37.4};

TestImage SceneOf(PartKind kind, const BracketPose& pose = kPose) {
  return PartScene(300, 290, {{kind, pose}});
}

using Outline = std::function<double(PointDouble)>;

// Draws the same outline at several poses in one image; where they compete, the nearest part
// decides the pixel.
TestImage SceneOfEach(const Outline& part, int width, int height,
                      const std::vector<BracketPose>& poses, int seed) {
  const auto nearest = [&](PointDouble pixel) {
    // The distance of plain background, which also caps what far parts contribute.
    double distance = 99;
    for (const BracketPose& pose : poses) {
      // Undoes a pose: the position is subtracted first, then the turn and the scale are reversed.
      // The distance comes out in the part's units and has to be multiplied by the scale again. At
      // scale 1.24 a pixel 62 from the centre is looked up at 50, and a distance of 1 there is
      // 1.24 pixels.
      const GeometricMatching::Placement back({}, -pose.angle, 1 / pose.scale);
      distance = std::min(distance, pose.scale * part(back(pixel - pose.at)));
    }
    return distance;
  };
  return PartImage(width, height, nearest, /*noise=*/3, seed);
}

// Demands exactly one match, so a duplicate fails as surely as a miss. The last error code is
// printed because an empty result may also come from a call that failed.
testing::AssertionResult IsAt(const ExtendedMatches& matches, const BracketPose& truth) {
  if (matches.size() != 1)
    return testing::AssertionFailure() << matches.size() << " matches, code " << ovraGetLastError();
  const PoseError error(matches[0].pixel, truth);
  return testing::AssertionResult(LiesAt(matches[0].pixel, truth))
         << error.pixels << " px, " << error.degrees << " degrees, " << error.percent << " %";
}

TEST(FeatureMatching, FindsPartsTurnedScaledOrHiddenWithCornersThatFollow) {
  struct Case {
    PartKind kind;
    // 999 stands for nothing hidden, and is what the comparisons with hiddenFrom below rely on.
    double angle, scale = 1, hiddenFrom = 999;
  };
  for (const Case& c : {Case{kPlate, 0},
                        {kPlate, 217.4},
                        {kPlate, 100, 0.84},
                        {kPlate, 300, 1, 62},
                        {kAngle, 90},
                        {kAngle, 163, 1.17},
                        {kBracket, 254.9}}) {
    SCOPED_TRACE(c.angle);
    const BracketPose pose{kPose.at, c.angle, c.scale, c.hiddenFrom};
    FeatureSearch search;
    // Each flag is multiplied by 0 or 1. Adding it amounts to setting its bit only as long as the
    // default mode does not contain it already.
    search.options.mode +=
        (c.scale != 1) * OVRA_GEOMETRIC_SCALE + (c.hiddenFrom < 999) * OVRA_GEOMETRIC_OCCLUSION;
    search.advanced.computeEdgeProximityScore = 1;
    const auto matches = search(SceneOf(c.kind, pose), LearntPart(c.kind));
    ASSERT_TRUE(IsAt(matches, pose));
    const GeometricMatchResult_struct& match = matches[0].pixel;
    // Built from the reported pose, not the true one. The corner check below thus asks whether
    // corners follow the match itself, and can be as strict as 0.01 pixels whatever the error of
    // the pose. The reported scale is in percent.
    const GeometricMatching::Placement place(ToDouble(match.position), match.angle,
                                             match.scale / 100);
    EXPECT_LT(PointLength(ToDouble(match.corners[1]) - place({100, -85})), 0.01);
    // Works both ways: a hidden part must report occlusion, and one in full view must stay at 5 or
    // below.
    EXPECT_EQ(match.occlusion > 5, c.hiddenFrom < 999);
    EXPECT_GT(match.correlationScore, 800);
    EXPECT_GT(match.edgeProximityScore, 800);
  }
}

TEST(FeatureMatching, KeepsToTheRangesAndPassesOverOtherParts) {
  const TestImage learnt = LearntPart(kPlate);
  const AngleRange_struct range{-10, 40};
  FeatureSearch search;
  search.options.angleRanges = &range, search.options.angleRangeCount = 1;
  // Both angles lie close to an end of the range, 3 and 4 degrees inside it.
  for (const double angle : {-7, 36})
    EXPECT_TRUE(IsAt(search(SceneOf(kPlate, {kPose.at, angle}), learnt), {kPose.at, angle}));
  EXPECT_TRUE(search(SceneOf(kPlate, {kPose.at, -30}), learnt).empty());
  // The angle is allowed here, but the mode does not ask for scaled parts, so a plate at 85 % must
  // be passed over.
  EXPECT_TRUE(search(SceneOf(kPlate, {kPose.at, 20, 0.85}), learnt).empty());
  const TestImage others = PartScene(600, 600, PartGrid({kAngle, kRing, kWedge, kCross}, 2, 2));
  EXPECT_TRUE(FeatureSearch()(others, learnt).empty());
}

// Only the position and angle of the pose count; its scale and hiddenFrom are ignored.
TestImage TurnedPart(int side, const BracketPose& pose, const Outline& outline) {
  const GeometricMatching::Placement back({}, -pose.angle, 1);
  return PartImage(side, side, [&](PointDouble pixel) { return outline(back(pixel - pose.at)); });
}

// The part's origin lies in the middle of a 160 pixel square, so an outline has to keep within 80
// pixels of it. A failure to learn throws, so that no test goes on to search for an image without
// a template.
TestImage LearntTurnedPart(const Outline& outline) {
  TestImage image = TurnedPart(160, {{80, 80}}, outline);
  ThrowUnless(ovraLearnGeometricPattern(image, {}, nullptr, nullptr, nullptr), kInternalError);
  return image;
}

// The notch, a circle of radius 6 centred on the rim, is all that tells one turn of the disc from
// another.
double NotchedDisc(PointDouble p) {
  return std::max(PointLength(p) - 60, -DiscOutline{{60, 0}, 6}(p));
}

// Limiting three times the sine to -1 and 1 gives flat teeth with steep flanks: the radius is 56
// on a tooth and 48 between two. The shape repeats every 30 degrees.
double GearOf12(PointDouble p) {
  return PointLength(p) - 52 - 4 * Limited(3 * std::sin(12 * std::atan2(p.y, p.x)), -1.0, 1.0);
}
// A bore of radius 18 joined with a slot from x = 14 to 26 is cut out of the gear. The slot is the
// one thing that does not repeat with the teeth.
double GearWithAKeyway(PointDouble p) {
  const double keyway = std::max(std::abs(p.x - 20) - 6, std::abs(p.y) - 4);
  return std::max(GearOf12(p), -std::min(PointLength(p) - 18, keyway));
}

// A disc of radius 14 whose right side is cut off straight at x = 9.8.
double SmallCutDisc(PointDouble p) { return std::max(PointLength(p) - 14, p.x - 9.8); }

TEST(FeatureMatching, PassesOverPartsLikeTheirOwnTurnsThatLieOutsideTheRanges) {
  const AngleRange_struct range{-40, 40};
  FeatureSearch search;
  search.options.angleRanges = &range, search.options.angleRangeCount = 1;
  for (const auto outline : {NotchedDisc, GearWithAKeyway, SmallCutDisc}) {
    const TestImage learnt = LearntTurnedPart(outline);
    // Runs with and without occlusion, because a search that allows for hidden edges could excuse
    // a notch or keyway missing from its place and report a wrong turn that lies inside the range.
    for (const int occlusion : {0, int(OVRA_GEOMETRIC_OCCLUSION)}) {
      // Assigned rather than added, so that the flag of the previous round does not stay on for
      // the next outline.
      search.options.mode = OVRA_GEOMETRIC_ROTATION | occlusion;
      for (const double angle : {-33, 20})
        EXPECT_EQ(search(TurnedPart(200, {{100, 98}, angle}, outline), learnt).size(), 1u) << angle;
      // These true angles lie outside -40 to 40, where the honest answer is no match, however well
      // another turn of the outline fits.
      for (const double angle : {-60, 75, 90, 170})
        EXPECT_TRUE(search(TurnedPart(200, {{100, 98}, angle}, outline), learnt).empty()) << angle;
    }
  }
}

TEST(FeatureMatching, APartThatHasNoOneAngleIsReportedWithinTheRanges) {
  const TestImage gear = LearntTurnedPart(GearOf12);
  const AngleRange_struct upright{-24, 24}, aside{80, 100};
  FeatureSearch search;
  search.options.angleRangeCount = 1;
  search.options.angleRanges = &upright;
  // The true angles are outside the range, but the gear looks the same 30 degrees on: 25 may be
  // reported as -5, and -28 as 2.
  for (const double angle : {-28, -26, 25, 27, 29}) {
    const auto matches = search(TurnedPart(200, {{100, 98}, angle}, GearOf12), gear);
    ASSERT_EQ(matches.size(), 1u) << angle;
    // The remainder brings an angle such as 358 to -2 before it is compared with the range.
    EXPECT_LT(std::abs(std::remainder(matches[0].pixel.angle, 360)), 24) << angle;
  }
  // A ring looks alike at any angle, so one within 80 to 100 has to be reported although the ring
  // was drawn at another.
  search.options.angleRanges = &aside;
  const auto rings = search(SceneOf(kRing), LearntPart(kRing));
  ASSERT_EQ(rings.size(), 1u);
  EXPECT_NEAR(rings[0].pixel.angle, 90, 10);
  // Without the rotation flag the ring must still be found, while the range of 80 to 100 remains
  // set.
  search.options.mode = 0;
  EXPECT_EQ(search(SceneOf(kRing), LearntPart(kRing)).size(), 1u);
}

TEST(FeatureMatching, WhatHidesADiscIsNotTakenForItsNotch) {
  FeatureSearch search;
  search.options.mode += OVRA_GEOMETRIC_OCCLUSION;
  const TestImage learnt = LearntTurnedPart(NotchedDisc);
  for (int i = 0; i < 8; ++i) {
    // The straight cut lies 52 pixels from the centre and takes up to 8 off the rim, somewhat
    // deeper than the notch. Its directions run from 80 to 276 degrees, so it stays at least 80
    // away from the notch, which remains visible. A search that took the cut for the notch would
    // be wrong by far more than the 3 degrees allowed.
    const PointDouble way = ScreenDirection(80 + 28 * i);
    const auto hidden = [&](PointDouble p) { return std::max(NotchedDisc(p), Dot(p, way) - 52); };
    const auto matches = search(TurnedPart(200, {{100.4, 98.3}, 47.0 * i}, hidden), learnt);
    ASSERT_EQ(matches.size(), 1u) << i;
    EXPECT_NEAR(std::remainder(matches[0].pixel.angle - 47 * i, 360), 0, 3) << i;
  }
}

TEST(FeatureMatching, WhatHidesAPlateDoesNotShrinkIt) {
  FeatureSearch search;
  search.options.mode += OVRA_GEOMETRIC_OCCLUSION;
  const auto plate = [](PointDouble p) {
    // A square of 90 pixels with a hole of radius 20 in its middle.
    return std::max({std::abs(p.x) - 45, std::abs(p.y) - 45, 20 - PointLength(p)});
  };
  const TestImage learnt = LearntTurnedPart(plate);
  for (int i = 0; i < 6; ++i) {
    // Hides 14 of the 90 pixels along one side and leaves the hole in view. The straight edge left
    // at 31 could pass for the side of a smaller plate, hence the check that the scale stays at
    // 100.
    const auto hidden = [&](PointDouble p) { return std::max(plate(p), p.x - 31); };
    const BracketPose pose{{100.4, 98.3}, 47.0 * i};
    const auto matches = search(TurnedPart(200, pose, hidden), learnt);
    ASSERT_EQ(matches.size(), 1u) << i;
    // The plate looks the same after each quarter turn, so angles are compared modulo 90.
    EXPECT_NEAR(std::remainder(matches[0].pixel.angle - pose.angle, 90), 0, 1) << i;
    EXPECT_NEAR(matches[0].pixel.scale, 100, 1) << i;
  }
}

TEST(FeatureMatching, OfTwoPosesTheOneThatShowsMoreOfAHiddenPartWins) {
  FeatureSearch search;
  search.options.mode += OVRA_GEOMETRIC_OCCLUSION;
  const TestImage learnt = LearntPart(kAngle);
  const BracketPose pose{{150, 140}, 30};
  for (const auto& [direction, reach] : {std::pair{150, 54}, {165, 62}}) {
    const PointDouble way = ScreenDirection(direction);
    // The cut is made in the part's own frame and so turns with the pose: whatever lies further
    // than reach from the origin along this direction is gone.
    const auto hidden = [&](PointDouble p) {
      return std::max(PlacedPart{kAngle, {}}.Distance(p), Dot(p, way) - reach);
    };
    const auto matches = search(TurnedPart(300, pose, hidden), learnt);
    ASSERT_EQ(matches.size(), 1u);
    EXPECT_LT(PoseError(matches[0].pixel, pose).pixels, 3) << direction;
  }
}

// Each looks much like itself in some other turn.
TEST(FeatureMatching, FindsPlatesWithAHoleOvalsAndCutDiscsHoweverTheyLie) {
  // So far away and so small that its negated distance never wins the max in draw, which leaves
  // the body whole.
  constexpr DiscOutline kNoHole{{999, 0}, 0};
  struct Case {
    const char* name;
    Outline body;
    DiscOutline hole = kNoHole;
    // The body is cut off where x exceeds this. 99 lies beyond the largest body, whose radius is
    // 75, and so cuts nothing.
    double flat = 99;                   // along its x
    // The period is the turn after which the expected angle may repeat. It depends on the range as
    // well: an oval has 180, but learnt standing and sought within 30 degrees either way, only one
    // of its two turns is allowed, so that case keeps 360.
    double period = 360, learntAt = 0;  // degrees
    float range = 180;
  };
  const DrawnShape oval{DrawnShape::kEllipse, {}, 70, 50, 0};
  // The factor sqrt(0.5) puts the slanting sides at the same distance of 60 as the upright ones,
  // which makes the octagon regular and its period 45.
  const auto octagon = [](PointDouble p) {
    const double x = std::abs(p.x), y = std::abs(p.y);
    return std::max({x, y, (x + y) * std::sqrt(0.5)}) - 60;
  };
  // The slot runs from x = 10 to 40 and is 8 wide. Its term is already positive inside the slot,
  // so it needs no minus sign to be cut away.
  const auto slottedDisc = [](PointDouble p) {
    return std::max(PointLength(p) - 55, std::min(15 - std::abs(p.x - 25), 4 - std::abs(p.y)));
  };
  // The two strokes overlap at the corner of the letter, and min joins them before they are cut
  // out of the disc.
  const auto discWithLetterL = [](PointDouble p) {
    const double upright = std::max(std::abs(p.x - 10) - 4, std::abs(p.y - 5) - 15);
    const double foot = std::max(std::abs(p.x - 18) - 12, std::abs(p.y - 16) - 4);
    return std::max(PointLength(p) - 55, -std::min(upright, foot));
  };
  // The sine in GearOf12 is positive from 0 to 15 degrees, which is exactly one tooth. There the
  // rim drops to 48, the radius between teeth.
  const auto gearWithoutATooth = [](PointDouble p) {
    const double angle = std::atan2(p.y, p.x);
    const bool isLost = angle > 0 && angle < std::numbers::pi / 12;
    return isLost ? PointLength(p) - 48 : GearOf12(p);
  };
  // The weights 0.6 and 0.8 form a vector of length 1, so the slanting side also gives a distance
  // in pixels.
  const auto wedge = [](PointDouble p) {
    return std::max({-p.x - 8, -p.y - 6, 0.6 * p.x + 0.8 * p.y - 4});
  };
  // Joins a disc of radius 13 with a tab that reaches out to x = 18.
  const auto discWithATab = [](PointDouble p) {
    return std::min(PointLength(p) - 13, std::max(std::abs(p.x - 14) - 4, std::abs(p.y) - 4));
  };
  for (const Case& c :
       {Case{"square plate", DrawnShape{DrawnShape::kBox, {}, 60, 60, 0}, {{30, 0}, 16}},
        {"wedge of 24 pixels", wedge},
        {"plate of 30 pixels", DrawnShape{DrawnShape::kBox, {}, 15, 7.5, 0}, kNoHole, 99, 180},
        {"plate of 24 pixels with a hole", DrawnShape{DrawnShape::kBox, {}, 12, 8, 0}, {{4, 0}, 5}},
        {"hexagon of 20 pixels", HexagonOutline{{}, 10}, kNoHole, 99, 60},
        {"disc of 26 pixels with a tab", discWithATab},
        {"cut disc of 24 pixels", DiscOutline{{}, 12}, kNoHole, 8.5},
        {"small square", DrawnShape{DrawnShape::kBox, {}, 11.5, 11.5, 0}, kNoHole, 99, 90, 20},
        {"disc with a letter", discWithLetterL},
        {"gear without a tooth", gearWithoutATooth},
        {"hexagon", HexagonOutline{{}, 60}, {{26, 0}, 13}},
        {"small cut disc", DiscOutline{{}, 50}, kNoHole, 38},
        {"large cut disc", DiscOutline{{}, 75}, kNoHole, 58},
        {"cut oval", oval, kNoHole, 59},
        {"notched disc", DiscOutline{{}, 60}, {{60, 0}, 6}},
        {"octagon", octagon, kNoHole, 99, 45},
        {"slotted disc", slottedDisc},
        {"oval", oval, kNoHole, 99, 180},
        {"oval learnt standing", oval, kNoHole, 99, 360, 90, 30}}) {
    // Takes the seed from the caller, so that the template, drawn with 99, and the scenes, drawn
    // with 0 to 7, do not share their noise.
    const auto draw = [&](int side, const BracketPose& pose, uint32_t seed) {
      const GeometricMatching::Placement back({}, -pose.angle, 1);
      const auto outline = [&](PointDouble pixel) {
        const PointDouble p = back(pixel - pose.at);
        return std::max({c.body(p), p.x - c.flat, -c.hole(p)});
      };
      return PartImage(side, side, outline, /*noise=*/2, seed);
    };
    const TestImage learnt = draw(200, {{100, 100}, c.learntAt}, 99);
    ASSERT_TRUE(ovraLearnGeometricPattern(learnt, {}, nullptr, nullptr, nullptr)) << c.name;
    const AngleRange_struct range{-c.range, c.range};
    FeatureSearch search;
    search.options.angleRanges = &range, search.options.angleRangeCount = 1;
    for (int i = 0; i < 8; ++i) {
      // Eight angles from -0.9 to 0.85 of the range, so none falls on its ends. For 180 they run
      // from -162 to 153 in steps of 45, and the odd offset of 3.6 keeps them off 0 and the
      // quarter turns.
      const double angle = (i - 3.6) / 4 * c.range;
      SCOPED_TRACE(testing::Message() << c.name << " at " << angle);
      // The drawing is turned by learntAt as well, since a match's angle is counted from the
      // template as it was learnt.
      const BracketPose pose{{120.3 + i, 118.6}, c.learntAt + angle};
      const auto matches = search(draw(240, pose, i), learnt);
      EXPECT_EQ(matches.size(), 1u);
      // A miss is recorded, but the remaining angles and shapes still run, so there must be no
      // access to matches[0].
      if (matches.empty()) continue;
      EXPECT_LT(PoseError(matches[0].pixel, pose).pixels, 1);
      // Points on a round edge have partners at any angle, and hold the refinement back.
      EXPECT_NEAR(std::remainder(matches[0].pixel.angle - angle, c.period), 0, 8);
    }
  }
}

// Its sides run on, and look the same at any scale.
TEST(FeatureMatching, FindsTheCornerOfAPlateAtItsOwnScale) {
  struct Case {
    int side;
    double corner;  // right of the template's middle and below it
  };
  // In the first case the corner is in the middle of the template. In the second it lies 72 right
  // of and below the middle, 48 pixels from the edges of a 240 pixel image, so the position
  // reported is well away from the corner itself.
  for (const auto& [side, corner] : {Case{80, 0}, Case{240, 72}}) {
    // Copied under its own name because some compilers refuse to capture a structured binding
    // directly.
    const auto draw = [corner = corner](int width, const BracketPose& pose) {
      const GeometricMatching::Placement back({}, -pose.angle, 1);
      const auto outline = [&](PointDouble pixel) {
        const PointDouble p = back(pixel - pose.at);
        return std::max(p.x, p.y) - corner;
      };
      return PartImage(width, width, outline, /*noise=*/4);
    };
    const TestImage learnt = draw(side, {{side / 2.0, side / 2.0}});
    ASSERT_TRUE(ovraLearnGeometricPattern(learnt, {}, nullptr, nullptr, nullptr));
    for (const double angle : {0, 35, 70, 105, 140, 175}) {
      // The scene is three times as wide as the template plus 20 pixels, and the pose lies near
      // its middle, so both sides of the plate run on well past what the template shows.
      const BracketPose pose{{1.5 * side + 10.4, 1.5 * side + 5.7}, angle};
      EXPECT_TRUE(IsAt(FeatureSearch()(draw(3 * side + 20, pose), learnt), pose)) << side << angle;
    }
  }
}

TEST(FeatureMatching, FindsEveryOneOfSeveralParts) {
  const auto cutDisc = [](PointDouble p) { return std::max(PointLength(p) - 50, p.x - 38); };
  // A wrong turn of it lies beside it, and may come to the right one.
  const auto triangle = [](PointDouble p) {
    // 20.5 is about the length of the vector (14, 15), which turns the third side's term into a
    // distance in pixels.
    return std::max({-p.x - 27, p.y - 22, (14 * p.x - 15 * p.y - 135) / 20.5});
  };
  FeatureSearch search;
  search.options.matchCount = 6;
  for (const Outline& part : {Outline(triangle), Outline(cutDisc)}) {
    const TestImage learnt = SceneOfEach(part, 140, 140, {{{70, 70}}}, 99);
    ASSERT_TRUE(ovraLearnGeometricPattern(learnt, {}, nullptr, nullptr, nullptr));
    for (int seed = 0; seed < 5; ++seed) {
      std::vector<BracketPose> poses;
      // Positions are 130 pixels apart in three columns and two rows, which leaves 30 between two
      // discs of radius 50. The seed turns all six parts further.
      for (int i = 0; i < 6; ++i)
        poses.push_back({{80.3 + 130 * (i % 3), 80.6 + 130 * (i / 3)}, 61.0 * i + 23 * seed});
      const auto matches = search(SceneOfEach(part, 420, 290, poses, seed), learnt);
      for (const BracketPose& pose : poses) {
        // The limit of six matches equals the number of parts. As each pose needs a match within 1
        // pixel, one spent on a duplicate or a wrong turn leaves some part without.
        EXPECT_TRUE(std::ranges::any_of(matches,
                                        [&](auto& match) {
                                          const PoseError error(match.pixel, pose);
                                          return error.pixels < 1 && error.degrees < 3;
                                        }))
            << seed << ", " << pose.angle;
      }
    }
  }

  const TestImage learnt = SceneOfEach(cutDisc, 140, 140, {{{70, 70}}}, 99);
  ASSERT_TRUE(ovraLearnGeometricPattern(learnt, {}, nullptr, nullptr, nullptr));
  // At this scale the disc has a radius of 62 and still fits into the 160 pixel scene. The same
  // search is used again, now with scaling added.
  const BracketPose larger{{80.3, 80.6}, 100, 1.24};
  search.options.mode += OVRA_GEOMETRIC_SCALE;
  const auto matches = search(SceneOfEach(cutDisc, 160, 160, {larger}, 7), learnt);
  ASSERT_EQ(matches.size(), 1u);
  EXPECT_NEAR(matches[0].pixel.scale, 124, 1);
}

TEST(FeatureMatching, ReportsEachOfSeveralTrianglesOnce) {
  const auto triangle = [](PointDouble p) {
    // The tip is at (0, -32) and the base runs from x = -32 to 32 at y = 32. Dividing by the
    // hypotenuse makes the slanting sides distances too.
    return std::max(p.y - 32, (64 * std::abs(p.x) - 32 * (p.y + 32)) / std::hypot(64, 32));
  };
  const TestImage learnt = SceneOfEach(triangle, 89, 89, {{{44, 44}}}, 99);
  ASSERT_TRUE(ovraLearnGeometricPattern(learnt, {}, nullptr, nullptr, nullptr));
  FeatureSearch search;
  search.options.mode += OVRA_GEOMETRIC_OCCLUSION;
  search.options.maximumOcclusion = 10;
  // Two more than there are parts, so that a part reported twice has room to show up.
  search.options.matchCount = 6;
  for (int seed = 0; seed < 12; ++seed) {
    std::vector<BracketPose> poses;
    for (int i = 0; i < 4; ++i)
      poses.push_back({{60.3 + 100 * (i % 2), 60.6 + 100 * (i / 2)}, 83.0 * i + 29 * seed});
    const auto matches = search(SceneOfEach(triangle, 220, 220, poses, seed), learnt);
    for (const BracketPose& pose : poses) {
      // Exactly one match must lie at each pose: zero is a miss, and two mean that duplicates were
      // not merged.
      const auto isHere = [&](auto& match) { return LiesAt(match.pixel, pose); };
      EXPECT_EQ(std::ranges::count_if(matches, isHere), 1) << seed << ", " << pose.angle;
    }
  }
}

TEST(FeatureMatching, LearnsTheArcOfACutDiscAndFindsItsPartner) {
  const auto draw = [](int width, int height, const BracketPose& pose) {
    const GeometricMatching::Placement back({}, -pose.angle, 1);
    return PartImage(width, height, [&](PointDouble pixel) {
      const PointDouble p = back(pixel - pose.at);
      // A disc of radius 65 cut at x = 30, with a hole off its axis that keeps the mirrored pose
      // from fitting.
      return std::max({PointLength(p) - 65, p.x - 30, -DiscOutline{{-15, -25}, 12}(p)});
    });
  };
  const TestImage learnt = draw(200, 170, {{100, 85}});
  ASSERT_TRUE(ovraLearnGeometricPattern(learnt, {}, nullptr, nullptr, nullptr));
  const auto matches = FeatureSearch()(draw(300, 290, kPose), learnt);
  ASSERT_EQ(matches.size(), 1u);
  const PoseError error(matches[0].pixel, kPose);
  EXPECT_LT(error.pixels, 0.5);
  EXPECT_LT(error.degrees, 2);  // points on the arc have partners at any angle, and hold it back
  const std::span features(matches[0].features, matches[0].featureCount);
  // The type has to be checked before the cast below, because it is what says which report the
  // untyped pointer leads to.
  const auto feature = std::ranges::find(features, OVRA_FEATURE_ARC, &QBX_FeatureData::type);
  ASSERT_NE(feature, features.end());
  const auto& arc = *static_cast<ArcReportData*>(feature->feature);
  // The arc is centred on the part's origin, so its centre in the scene is the position of the
  // pose.
  EXPECT_LT(PointLength(ToDouble(arc.centre) - kPose.at), 1);
  EXPECT_NEAR(arc.radius, 65, 1);
}

TEST(FeatureMatching, TwoBarsSideBySideAreAPairOfParallelLines) {
  const auto draw = [](int width, int height, const BracketPose& pose) {
    const GeometricMatching::Placement back({}, -pose.angle, 1);
    return PartImage(width, height, [&](PointDouble pixel) {
      const PointDouble p = back(pixel - pose.at);
      // Taking the absolute value of y twice draws two bars at once, from 20 to 40 on either side
      // of the axis. The disc beside them tells the part from its half turn.
      const double bars = std::max(std::abs(p.x) - 70, std::abs(std::abs(p.y) - 30) - 10);
      return std::min(bars, DiscOutline{{40, 62}, 12}(p));
    });
  };
  const TestImage learnt = draw(200, 170, {{100, 85}}), scene = draw(300, 290, kPose);
  ASSERT_TRUE(ovraLearnGeometricPattern(learnt, {}, nullptr, nullptr, nullptr));
  EXPECT_TRUE(IsAt(FeatureSearch()(scene, learnt), kPose));

  uint32_t curveCount;
  const auto curves = Owned(ovraExtractCurves(scene, nullptr, nullptr, &curveCount));
  // Only this type is asked for, which is what makes the cast in the predicate below valid for
  // each result.
  const int32_t type = OVRA_FEATURE_PAIR_OF_PARALLEL_LINES;
  int32_t count;
  const auto found =
      Owned(ovraGetGeometricFeaturesFromCurves(curves.get(), curveCount, &type, 1, &count));
  EXPECT_TRUE(std::ranges::any_of(std::span(found.get(), count), [](const QBX_FeatureData& data) {
    const auto& pair = *static_cast<PairOfParallelLinesReportData*>(data.feature);
    // The pair's distance is measured between the middles of the bars, at -30 and 30, and that of
    // its first member across one bar of 20 pixels.
    return std::abs(pair.distance - 60) < 1 && std::abs(pair.first.distance - 20) < 1.5;
  })) << count;
}

// From the middle bar, sides of the others lie just far enough to add to the score.
TEST(FeatureMatching, NoScoreExceeds1000) {
  for (const double halfWidth : {4, 6, 8}) {
    // The near side of the next bar is thus 26 pixels from the middle line for each of the widths.
    const double spacing = 26 + halfWidth;
    const auto outline = [=](PointDouble pixel) {
      const PointDouble p = pixel - PointDouble{110, 85};
      // Measures y from the nearest of three bars. With a spacing of 30, y = 35 becomes 5, while y
      // = 50 rounds to 2, is limited to 1 and becomes 20, so no fourth bar appears.
      const double y = p.y - spacing * Limited(std::round(p.y / spacing), -1.0, 1.0);
      const double bars = std::max(std::abs(p.x) - 60, std::abs(y) - halfWidth);
      return std::min(bars, DiscOutline{{-80, 6}, 12}(p));
    };
    const TestImage learnt = PartImage(200, 170, outline, /*noise=*/0);
    ASSERT_TRUE(ovraLearnGeometricPattern(learnt, {}, nullptr, nullptr, nullptr));
    // The image is searched for in itself without noise, which should bring the score close to its
    // maximum. The check below admits 990 to 1000.
    const auto matches = FeatureSearch()(learnt, learnt);
    ASSERT_EQ(matches.size(), 1u) << halfWidth;
    EXPECT_NEAR(matches[0].pixel.score, 995, 5) << halfWidth;
  }
}

TEST(FeatureMatching, WithoutSeparationLimitsEveryPartIsReported) {
  FeatureSearch search;
  search.options.matchCount = 4;
  auto& advanced = search.advanced;
  // With -1 for each of the three limits, real parts must not be dropped as duplicates of one
  // another. One more match is allowed than there are parts, so extra ones would be noticed.
  advanced.duplicateDistance = advanced.duplicateAngle = advanced.duplicateScale = -1;
  const auto parts = PartGrid({kPlate}, 3, 1);
  EXPECT_EQ(search(PartScene(900, 300, parts), LearntPart(kPlate)).size(), 3u);
}

TEST(FeatureMatching, ReportsTheOriginAndThePartnerOfEachFeature) {
  const TestImage learnt = LearntPart(kPlate, {10, 0});
  const auto matches = FeatureSearch()(SceneOf(kPlate, {kPose.at, 90}), learnt);
  // The template's origin is 10 pixels to the right of the part's middle. A turn by 90 degrees
  // carries that offset upwards, to y - 10 in the image.
  ASSERT_TRUE(IsAt(matches, {kPose.at - PointDouble{0, 10}, 90}));
  int32_t count, circles = 0;
  const auto features = Owned(ovraGetGeometricTemplateFeatureInfo(learnt, &count));
  // The match lists one partner for each feature of the template, in the same order, so one index
  // serves both lists below.
  ASSERT_EQ(matches[0].featureCount, count);
  for (int i = 0; i < count; ++i) {
    if (matches[0].features[i].type != OVRA_FEATURE_CIRCLE) continue;
    ASSERT_EQ(features.get()[i].type, OVRA_FEATURE_CIRCLE);
    EXPECT_NEAR(static_cast<CircleReportData*>(matches[0].features[i].feature)->radius,
                static_cast<CircleReportData*>(features.get()[i].feature)->radius, 0.5);
    ++circles;
  }
  // Guards against a loop that skipped everything and so compared no radius at all.
  EXPECT_GE(circles, 2);
}

// The y axis of the real world runs down the image, or up.
TEST(FeatureMatching, MatchesOfACorrectedImageReturnToItsPixels) {
  struct Tilted final : StandInCalibration {
    bool Transform(PointDouble& p, Towards direction) const override {
      // With the axis running up, y becomes 310 - y in both directions, as that step is its own
      // inverse.
      const bool up = facts_.axes.mirrored;
      if (direction == Towards::kPixels) {
        p = {p.x / 1.25 - 12, up ? 310 - p.y : p.y - 20};
      } else {
        p = {(p.x + 12) * 1.25, up ? 310 - p.y : p.y + 20};
      }
      return true;
    }
  };
  const ScopedClasses<TestCalibration> classes;
  const PlacedPart part{kPlate, kPose};
  // Squeezes the plate to 1 / 1.25 of its width in the pixels, so that it has its true shape once
  // the image is corrected.
  const TestImage scene = PartImage(260, 290, [&](PointDouble p) {
    return part({p.x * 1.25, p.y});
  });
  for (const bool up : {false, true}) {
    Tilted calibration;
    calibration.facts_.axes.mirrored = up;
    calibration.facts_.correctedWidth = calibration.facts_.correctedHeight = 330;
    Calibrate(scene, calibration);
    const auto matches = FeatureSearch()(scene, LearntPart(kPlate));
    ASSERT_TRUE(IsAt(matches, {{kPose.at.x / 1.25, kPose.at.y}, kPose.angle})) << up;
    // In the real world x is (x + 12) * 1.25, and the 12 pixels of shift come to 15.
    EXPECT_NEAR(matches[0].position.x, kPose.at.x + 15, 1);
    EXPECT_GT(matches[0].pixel.correlationScore, 950);
  }
}

TEST(FeatureMatching, FollowsTurnedAndMirroredAxesOfALearntCalibration) {
  const TestImage learnt = LearntPart(kPlate), scene = SceneOf(kPlate);
  PointDouble points[] = {{20, 20}, {280, 20}, {280, 270}, {20, 270}}, places[4];
  // Points to both arrays; places is filled anew for each angle before the calibration is learnt
  // from it.
  const CalibrationPoints_struct view{points, 4, places, 4, 0, 300, 290};
  for (const double targetAngle : {0, 130}) {
    std::ranges::transform(points, places,
                           [&](PointDouble p) { return OnTurnedDrawing(p, targetAngle); });
    ASSERT_TRUE(ovraLearnPerspectiveCalibration(scene, scene, &view));
    for (const uint32_t orientation : {0, 1}) {
      const CoordinateSystem system{{50, 60}, 30, orientation};
      ASSERT_TRUE(ovraCalibrationSetAxisInfo(scene, &system));
      // IsAt reads the pose in pixels, which must stay the same however the real axes are turned
      // or mirrored.
      EXPECT_TRUE(IsAt(FeatureSearch()(scene, learnt), kPose)) << targetAngle << orientation;
    }
  }
}

TEST(FeatureMatching, AStoredTemplateMatchesAlike) {
  const TestFolder folder;
  const TestImage learnt = LearntPart(kBracket, {3, 4}), read, scene = SceneOf(kBracket);
  ASSERT_TRUE(ovraWriteLumenoFile(learnt, folder / "t.png", nullptr));
  ASSERT_TRUE(ovraReadLumenoFile(read, folder / "t.png", nullptr, nullptr));
  const auto before = FeatureSearch()(scene, learnt), after = FeatureSearch()(scene, read);
  // The product is 1 only if both searches gave a single match, which makes both accesses below
  // valid.
  ASSERT_EQ(before.size() * after.size(), 1u);
  // Compared byte for byte, not within a tolerance, so a template that lost any precision in the
  // file would show.
  EXPECT_EQ(std::memcmp(&before[0].pixel, &after[0].pixel, sizeof before[0].pixel), 0);
}

TEST(FeatureMatching, RefusesBadRequestsAndKeepsTheTemplate) {
  const TestImage learnt = LearntPart(kPlate), scene = SceneOf(kPlate);
  const GPMAdvancedLearnOptions_struct bad{10, 2, 5, 15, 0.5, 25, 2};
  // The image already holds a template here. The later searches with it that succeed show that the
  // refused call left it in place.
  EXPECT_EQ(Outcome(ovraLearnGeometricPattern(learnt, {}, nullptr, &bad, nullptr)),
            kGeometricBadLearnOption10);
  const auto outcome = [](const TestImage& image, const TestImage& pattern, int32_t listSize = 5) {
    const GPMAdvancedMatchOptions_struct advanced{5, 5, 20, 0, listSize, 0, 1, 20, 10, 10, 80, 0};
    return Outcome(bool(Owned(
        ovraMatchGeometricPattern(image, pattern, nullptr, nullptr, &advanced, nullptr, nullptr))));
  };
  // The scene was never learnt, so it cannot serve as a pattern.
  EXPECT_EQ(outcome(scene, scene), kNoEdgePointTemplate);
  // Four is refused, while five, the default of the helper, goes through.
  EXPECT_EQ(outcome(scene, learnt, 4), kGeometricBadCandidateCount);
  EXPECT_EQ(outcome(TestImage(OVRA_IMAGE_U16, 50, 50), learnt), kTypeNotSupported);
  // An empty image is no error, unlike one of the wrong type.
  EXPECT_EQ(outcome(TestImage(OVRA_IMAGE_U8, 0, 0), learnt), kSuccess);
  // The largest possible list size has to be accepted, so memory must not be set aside for that
  // many entries beforehand.
  EXPECT_EQ(outcome(scene, learnt, INT32_MAX), kSuccess);
}

TEST(FeatureMatching, AnyNumberOfFeaturesMakesAMatch) {
  const TestImage learnt = LearntPart(kAngle), scene = SceneOf(kAngle);
  // The outcome has to be the same single match from 0 to 20 required features. searchFeatureCount
  // stays above them at 30, so that it is not the limit being tested.
  for (const int required : {0, 1, 2, 3, 20}) {
    FeatureSearch search;
    search.advanced.requiredFeatureCount = required, search.advanced.searchFeatureCount = 30;
    EXPECT_TRUE(IsAt(search(scene, learnt), kPose)) << required;
  }
}

}  // namespace
