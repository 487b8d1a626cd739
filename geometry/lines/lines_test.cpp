/*
 * Checks the line code both directly and through its C exports, using small figures whose results
 * can be worked out by hand. Tables of cases cover the angles, the choice between the two
 * bisectors and the overlap fractions. Failure checks also compare an output with its earlier
 * value, to show that nothing was written.
 */
#include "geometry/lines/lines.h"

#include "geometry/lines/line_geometry.h"
#include "gw/lines.h"
#include "private/lines.h"
#include "testing/checks.h"
#include "testing/point_checks.h"

namespace {

using testing::FieldsAre;

// kLevel and kUpright cross at (5, 0); kDot has two equal points and therefore no direction.
constexpr LineFloat kLevel{{0, 0}, {10, 0}}, kUpright{{5, -5}, {5, 5}}, kDot{{2, 2}, {2, 2}};
constexpr PointFloat kNowhere{INFINITY, INFINITY};

TEST(Lines, EquationsHaveCanonicalForms) {
  EXPECT_THAT(LineEquationFromPoints(kUpright), FieldsAre(1, 0, -5));
  EXPECT_THAT(LineEquationFromPoints({{9, 3}, {1, 3}}), FieldsAre(0, 1, -3));
  EXPECT_THAT(LineEquationFromPoints({{1, 5}, {2, 7}}), FieldsAre(-2, 1, -3));
  EXPECT_THAT(LineEquationFromPoints(kDot), FieldsAre(0, 0, 0));
  // The first has c > 0 and is negated by its length, 5. The second passes through the origin,
  // where the sign of b decides instead.
  EXPECT_THAT(NormalizeLineEquation({3, 4, 10}), FieldsAre(-0.6, -0.8, -2));
  EXPECT_THAT(NormalizeLineEquation({3, -4, 0}), FieldsAre(-0.6, 0.8, 0));
}

TEST(Lines, IntersectionsAndTheirAngles) {
  struct Case {
    LineFloat first, second;
    PointFloat point;
    double angle;
  };
  HostError error;
  // The first two cases swap the lines, which changes only the sign of the angle. For kDot the
  // equation is all zeros, so the angle is atan2(0, 0) = 0.
  for (const Case& c :
       {Case{kLevel, kUpright, {5, 0}, -90}, Case{kUpright, kLevel, {5, 0}, 90},
        Case{kLevel, {{4, 1}, {5, 2}}, {3, 0}, 45}, Case{kLevel, {{0, 3}, {1, 3}}, kNowhere, 0},
        Case{kLevel, kLevel, kNowhere, 0}, Case{kDot, kUpright, kNowhere, 0}}) {
    // The two exports differ only for NaN, so these cases must give the same from both.
    for (const auto intersect : {GW_LineIntersection, GW_LineIntersection1}) {
      PointFloat point;
      double angle;
      intersect(&c.first, &c.second, &point, &angle, &error);
      ASSERT_EQ(error.Take(), kSuccess);
      EXPECT_EQ(point, c.point);
      EXPECT_NEAR(angle, c.angle, 1e-7);
    }
  }
  EXPECT_EQ(IntersectLines(kLevel, {{NAN, 0}, {1, 1}}).point, kNowhere);
  EXPECT_TRUE(std::isnan(LineIntersectionImpl(kLevel, {{NAN, 0}, {1, 1}}).point.x));
}

TEST(Lines, BisectorRunsBetweenTheSegmentsWithinTheirBox) {
  struct Case {
    const char* name;
    LineFloat first, second;
    PointDouble start, end;
  };
  // The taper's lines have slopes 0.01 and -0.01 and meet at x = 20200, far enough to count as
  // parallel; their mean is y = 300. In the corner case the unit normals add up to a slope of 4/7,
  // which climbs from 23 to 43 in 35 columns. The last case has its vertex at x = 1e6, but at the
  // edge of its box, so it still counts as a real corner.
  for (const Case& c :
       {Case{"a right angle", kLevel, {{0, 0}, {0, 10}}, {0, 0}, {10, 10}},
        Case{"the other bisector", kLevel, {{0, 0}, {0, -10}}, {0, 0}, {10, -10}},
        Case{"parallels", kLevel, {{0, 4}, {10, 4}}, {0, 2}, {10, 2}},
        Case{"two pieces of one line", kLevel, {{20, 0}, {30, 0}}, {10, 0}, {20, 0}},
        Case{"a taper, run both ways",
             {{0, 98}, {400, 102}},
             {{400, 498}, {0, 502}},
             {0, 300},
             {400, 300}},
        Case{"around the origin", {{-2, 0}, {-2, 9}}, {{6, 9}, {6, 1}}, {2, 0}, {2, 9}},
        Case{"a corner in column 0", {{0, 23}, {16, 35}}, {{0, 23}, {48, 43}}, {0, 23}, {35, 43}},
        Case{"far from the origin",
             {{1e6, 0}, {1e6 + 40, 0}},
             {{1e6, 0}, {1e6 + 6, 8}},
             {1e6, 0},
             {1e6 + 16, 8}}}) {
    LineFloat bisector;
    ASSERT_EQ(Outcome(ovraGetBisectingLine(c.first.start, c.first.end, c.second.start, c.second.end,
                                           &bisector.start, &bisector.end)),
              kSuccess);
    EXPECT_THAT(bisector, NearLine(c.start, c.end)) << c.name;
  }
  LineFloat untouched = kUpright;
  // 1e-7 is just below FLT_EPSILON, so the second line counts as a point.
  EXPECT_EQ(GetBisectingLineImpl(untouched, kLevel, {{0, 0}, {1e-7f, 0}}), kTooFewPoints);
  EXPECT_EQ(GetBisectingLineImpl(untouched, kLevel, {{0, 0}, {NAN, 1}}), kBadLine);
  // The coordinates are finite, but their difference overflows a float.
  EXPECT_EQ(GetBisectingLineImpl(untouched, kLevel, {{-3e38f, -3e38f}, {3e38f, 3e38f}}), kBadLine);
  // The foot would be at x = 1e20, and beside that a w of 1 is taken for infinity.
  EXPECT_EQ(GetPerpendicularLineImpl(&untouched, nullptr, kLevel, {1e20f, 1}), kBadLine);
  EXPECT_EQ(untouched.start, kUpright.start);
}

TEST(Lines, Perpendiculars) {
  LineFloat line;
  double distance;
  ASSERT_TRUE(ovraGetPerpendicularLine({0, 0}, {8, 6}, {1, 7}, &line.start, &line.end, &distance));
  // The normal (-0.75, 1) has length 1.25 and the value at (1, 7) is 6.25, hence the distance of
  // 5.
  EXPECT_THAT(line, NearLine({1, 7}, {4, 3}));
  EXPECT_DOUBLE_EQ(distance, 5);

  HostError error;
  // Closer than 0.01, so there is no foot to draw to. Both ends of kLevel are equally far, so the
  // start is used: (5 - 0.005, 0.005 + 5).
  const PointFloat onTheLine{5, 0.005f};
  GW_PerpendicularLine(&kLevel, &onTheLine, &line, nullptr, &error);
  EXPECT_THAT(line, NearLine({4.995, 5.005}, {5, 0.005}));

  // Equal points, an infinite coordinate and NaN all fail, and line.end keeps the value of the
  // call above.
  for (const PointFloat end : {PointFloat{0, 0}, {INFINITY, 0}, {1, NAN}}) {
    EXPECT_EQ(Outcome(ovraGetPerpendicularLine({0, 0}, end, {1, 7}, nullptr, &line.end, &distance)),
              kBadLine);
    EXPECT_EQ(line.end, onTheLine);
  }
}

TEST(Lines, ExportsTakeTheirArgumentsInOrder) {
  HostError error;
  LineFloat line;
  const PointFloat point{4, 8};
  GW_Midline(&kLevel, &point, &line, &error);
  EXPECT_THAT(line, NearLine({2, 4}, {7, 4}));
  // With the ends of the line swapped, the ends of the mid line swap too.
  ASSERT_TRUE(ovraGetMidLine({10, 0}, {0, 0}, point, &line.start, &line.end));
  EXPECT_THAT(line, NearLine({7, 4}, {2, 4}));
  GW_LineBisection(&kLevel, &kDot, &line, &error);
  EXPECT_EQ(error.Take(), kTooFewPoints);
  ASSERT_TRUE(ovraGetIntersection({0, 0}, {1, 1}, {0, 4}, {4, 0}, &line.start));
  EXPECT_THAT(line.start, NearPoint({2, 2}));
  EXPECT_EQ(Outcome(ovraGetIntersection({0, 0}, {1, 1}, {0, 4}, {4, 0}, nullptr)), kNullPointer);
}

TEST(Lines, PrivateProjections) {
  const PointDouble origin{0, 0}, diagonal{10, 10}, level{10, 0}, far{20000, 20010};
  PointDouble foot;
  double distance;
  Priv_GW_ComputePerpIntersection(&origin, &diagonal, &far, &foot, &distance);
  // The foot is 2000.5 lengths along the diagonal, far beyond its end, because the projection is
  // onto the line and not the segment.
  EXPECT_THAT(foot, FieldsAre(20005, 20005));
  EXPECT_DOUBLE_EQ(distance, std::sqrt(50));

  struct Case {
    PointDouble q1, q2;
    double overlap, outside, result;
  };
  // The second case covers exactly 0.25, which is not enough. In the third, positions 1.5 and 2
  // both clamp to 1, so nothing is covered and 0.5 overhangs.
  for (const Case& c : {Case{{5, 1}, {-5, 2}, 0.5, 0.5, 1}, Case{{7.5, 1}, {20, 1}, 0.25, 1, 0},
                        Case{{15, 1}, {20, 1}, 0, 0.5, 0}, Case{{-5, 1}, {20, 1}, 1, 1.5, 1}}) {
    double out[3];
    Priv_GW_CheckIfLineOverlapsIntersectionEndpoints(&origin, &level, &c.q1, &c.q2, &out[0],
                                                     &out[1], &out[2]);
    EXPECT_THAT(out, testing::ElementsAre(c.overlap, c.outside, c.result));
  }
}

TEST(Lines, ParallelsGiveInfinityOrACodeAsTheCallerChooses) {
  // The lines y = 0 and y = 1 give x = -1, y = 0 and w = 0. Plain division would yield minus
  // infinity and NaN, so this shows that both are replaced.
  const PointDouble a{0, 0}, b{4, 0}, c{0, 1}, d{4, 1};
  PointDouble point;
  Priv_GW_FindLineIntersectionPoint(&a, &b, &c, &d, &point);
  EXPECT_THAT(point, FieldsAre(INFINITY, INFINITY));
}

}  // namespace
