/*
 * Checks the contour entry points against the words they store: constructors with their accessors,
 * copying of coordinates, closing points and the box of a turned rectangle. Contour releases its
 * pointer through Ord_36; the table of the first test holds raw pointers and releases them in its
 * loop.
 */
#include "private/contours.h"
#include "testing/checks.h"
#include "testing/regions.h"

namespace {

using Words = std::vector<int32_t>;
using Contour = std::unique_ptr<ROIContour_struct, decltype([](auto* c) { Ord_36(c); })>;

TEST(ContourOrdinals, ConstructorsStoreWhatAccessorsRead) {
  struct Case {
    ROIContour_struct* contour;
    uint32_t kind;
    // Holds accessors that return int32_t; those for angles and centres have other types and are
    // checked apart.
    std::vector<decltype(&Ord_84)> accessors;
    Words read, stored;
  };
  // The checks below pick the annulus and the turned rectangle by index 4 and 5, so new cases
  // belong at the end.
  const Case cases[] = {
      {Ord_113(0x010203, 0, 1, 2), 1, {Ord_115, Ord_117}, {1, 2}, {1, 2}},
      {Ord_95(0x010203, 0, 1, 2, 3, 4),
       2,
       {Ord_97, Ord_99, Ord_101, Ord_103},
       {1, 2, 3, 4},
       {1, 2, 3, 4}},
      {Ord_118(0x010203, 0, 1, 2, 3, 4),
       3,
       {Ord_120, Ord_122, Ord_124, Ord_126},
       {1, 2, 3, 4},
       {1, 2, 4, 6}},
      {Ord_104(0x010203, 0, 1, 2, 3, 4),
       4,
       {Ord_106, Ord_108, Ord_110, Ord_112},
       {1, 2, 3, 4},
       {1, 2, 4, 6}},
      {Ord_82(0x010203, 0, 1, 2, 3, 4, 12.3456, 90),
       7,
       {Ord_84, Ord_86, Ord_88, Ord_90},
       {1, 2, 3, 4},
       {1, 2, 3, 4, 12346, 90000}},
      {Ord_127(0x010203, 0, 1, 2, 3, 4, 1.5), 12, {Ord_133, Ord_135}, {3, 4}, {1, 2, 4, 6, 1500}},
      {Ord_142(0x010203, 0), 10, {}, {}, {}},
      {Ord_143(0x010203, 0), 5, {}, {}, {}},
      {Ord_144(0x010203, 0), 11, {}, {}, {}},
      {Ord_145(0x010203, 0), 6, {}, {}, {}}};
  // Must come before the loop, which destroys the contours.
  EXPECT_EQ(std::pair(Ord_92(cases[4].contour), Ord_94(cases[4].contour)), std::pair(12.346, 90.0));
  const ROIContour_struct* turned = cases[5].contour;
  // Edges 1 and 4 have their middle at 2.5, edges 2 and 6 at 4.
  EXPECT_EQ(std::tuple(Ord_137(turned), Ord_139(turned), Ord_141(turned)),
            std::tuple(1.5, 2.5f, 4.f));
  for (const auto& [contour, kind, accessors, read, stored] : cases) {
    EXPECT_EQ(Ord_38(contour), kind);
    EXPECT_EQ(WordsOf(contour), stored);
    // The constructors got included = 0 and the colour 0x010203.
    EXPECT_TRUE(contour->excluded == 1 && contour->colour.red == 1 && contour->colour.blue == 3);
    for (size_t i = 0; i < read.size(); ++i) EXPECT_EQ(accessors[i](contour), read[i]) << kind;
    Ord_36(contour);
  }
}

TEST(ContourOrdinals, CoordinatesStayWithinBothCounts) {
  const Contour oval(Ord_104(0, 1, 10, 20, 5, 6));
  Words values(3, -1);
  EXPECT_EQ(Ord_41(oval.get(), values.data(), -1), 0);
  EXPECT_EQ(Ord_41(oval.get(), values.data(), 1), 1);
  EXPECT_EQ(values, (Words{10, -1, -1}));
  // There is room for three values but the oval has two points. Its lower edge is 20 + 6 = 26, so
  // the last row is 25 and the third value stays -1.
  EXPECT_EQ(Ord_42(oval.get(), values.data(), 3), 2);
  EXPECT_EQ(values, (Words{20, 25, -1}));
}

TEST(ContourOrdinals, ClosedKindsGetTheirClosingPoint) {
  const Contour contour(Ord_79());
  const Point_struct points[] = {{1, 2}, {3, 4}, {5, 6}};
  ASSERT_EQ(Outcome(Ord_151(contour.get(), OVRA_CONTOUR_POLYGON, points, 3)), kSuccess);
  // Four points are stored, yet Ord_37 reports the three that were passed.
  EXPECT_EQ(WordsOf(contour.get()), (Words{1, 2, 3, 4, 5, 6, 1, 2}));
  EXPECT_EQ(Ord_37(contour.get()), 3u);
  EXPECT_EQ(Outcome(Ord_151(contour.get(), OVRA_CONTOUR_POLYLINE, points, -1)), kBadRegion);
  ASSERT_EQ(Outcome(Ord_151(contour.get(), OVRA_CONTOUR_POLYLINE, points, 2)), kSuccess);
  EXPECT_EQ(Ord_37(contour.get()), 2u);
  // Null is allowed with a count of 0, and no closing point is added.
  ASSERT_EQ(Outcome(Ord_151(contour.get(), OVRA_CONTOUR_CLOSED_PATH, nullptr, 0)), kSuccess);
  EXPECT_EQ(Ord_37(contour.get()), 0u);
}

TEST(ContourOrdinals, BoxAroundARotatedRectangle) {
  const float rectangle[] = {10, 20, 8, 2, 90};
  std::vector<float> box(4);
  ASSERT_EQ(Ord_196(rectangle, box.data()), 0);
  // The rectangle is given by its centre: 8 by 2 around (10, 20), turned by 90 degrees, reaches
  // from 9 and 16 over 2 by 8.
  EXPECT_EQ(box, (std::vector<float>{9, 16, 2, 8}));
}

}  // namespace
