/*
 * Checks which pixels the region masks cover. Small shapes are compared with hand-drawn masks, and
 * seeded random rings and boxes with a rule evaluated here pixel by pixel in floating point.
 * Further tests cover paint order, the mask's offset and the flag for pixels beyond it,
 * coordinates at the ends of the int32_t range, and failures, which must leave the mask as it was.
 */
#include "platform/services/regions/roi_pixels.h"

#include <cmath>
#include <random>

#include "testing/checks.h"
#include "testing/regions.h"

namespace {

TEST(RoiPixels, ShapesOfEveryKind) {
  // In the annulus case both radii are 2, which covers distances from 1.5 to 2.5 around (9, 9). In
  // the quarter from 0 to 90 degrees these are (11, 9), (11, 8), (10, 7) and (9, 7), while (10, 8)
  // at 1.41 is too near. The last two cases, reversed edges and an unknown kind, give an empty
  // mask.
  const std::pair<TestContour, TestImage> cases[] = {
      {{OVRA_CONTOUR_POINT, {-4, 7}}, Drawn({"#"})},
      {{OVRA_CONTOUR_LINE, {3, 0, 0, 1}}, Drawn({"..##", "##.."})},
      {{OVRA_CONTOUR_RECT, {1, 1, 4, 3}}, Drawn({"###", "###"})},
      {{OVRA_CONTOUR_OVAL, {0, 0, 7, 4}}, Drawn({".#####.", "#######", "#######", ".#####."})},
      {{OVRA_CONTOUR_POLYGON, {0, 0, 4, 4, 4, 0, 0, 4}},
       Drawn({"#...#", "##.##", "#####", "##.##", "#...#"})},
      {{OVRA_CONTOUR_CLOSED_PATH, {1, 0, 0, 1, 1, 2, 2, 1, 1, 0}}, Drawn({".#.", "###", ".#."})},
      {{OVRA_CONTOUR_OPEN_PATH, {1, 0, 0, 1, 1, 2}}, Drawn({".#", "#.", ".#"})},
      {{OVRA_CONTOUR_POLYLINE, {0, 0, 0, 2, 2, 2, 2, 0}}, Drawn({"#.#", "#.#", "###"})},
      {{OVRA_CONTOUR_ANNULUS, {9, 9, 2, 2, 0, 90000}}, Drawn({"##.", "..#", "..#"})},
      {{OVRA_CONTOUR_ROTATED_RECT, {0, 0, 4, 2, 90000}}, Drawn({"##", "##", "##", "##"})},
      {{OVRA_CONTOUR_RECT, {4, 1, 1, 3}}, TestImage()},
      {{99, {1, 2, 3, 4}}, TestImage()}};
  for (const auto& [contour, expected] : cases)
    EXPECT_TRUE(SamePixels(MaskOf(RegionOf({contour})), expected)) << "kind " << contour.kind;
}

TEST(RoiPixels, AnnuliAndRotatedRectanglesAgreeWithThePlainRules) {
  std::mt19937 random(1);
  const auto below = [&](int limit) { return int(random() % limit); };
  for (int round = 0; round < 500; ++round) {
    const int unit = round % 2 ? 45 : 7, start = below(99) * unit - 360, end = below(99) * unit;
    const int cx = below(30), cy = below(30), a = below(12), b = a + below(12);
    const TestImage ring = GeneratedImage<PixelU8>(30, 30, [&](int x, int y) {
      // The sweep lands in 1 to 360 degrees, so equal angles give the full ring: (0 + 7199) % 360
      // + 1 is 360.
      const double radius = std::hypot(x - cx, y - cy), sweep = (end - start + 7199) % 360 + 1;
      // The 1e-7 keeps a pixel on the start edge from falling just below 0 by rounding and
      // wrapping to nearly 360; the 2e-7 below gives the end edge the same slack.
      const double angle = std::atan2(cy - y, x - cx) * 180 / M_PI - start + 1e-7;
      return radius >= a - 0.5 && radius <= b + 0.5 &&
             (radius == 0 || std::fmod(angle + 7200, 360) <= sweep + 2e-7);
    });
    ASSERT_TRUE(SamePixels(
        MaskOf(RegionOf({{OVRA_CONTOUR_ANNULUS, {cx, cy, a, b, start * 1000, end * 1000}}}), 30,
               30),
        ring))
        << round;

    const TestImage box = GeneratedImage<PixelU8>(30, 30, [&](int x, int y) {
      // a and b are distances between the first and last pixel centres, so the exclusive edges in
      // the contour are cx + a + 1 and cy + b + 1.
      const double dx = x - cx - a / 2.0, dy = y - cy - b / 2.0, turn = start * M_PI / 180;
      return std::abs(dx * std::cos(turn) - dy * std::sin(turn)) <= a / 2.0 + 1e-6 &&
             std::abs(dx * std::sin(turn) + dy * std::cos(turn)) <= b / 2.0 + 1e-6;
    });
    ASSERT_TRUE(SamePixels(MaskOf(RegionOf({{OVRA_CONTOUR_ROTATED_RECT,
                                             {cx, cy, cx + a + 1, cy + b + 1, start * 1000}}}),
                                  30, 30),
                           box))
        << round;
  }
}

TEST(RoiPixels, LongRectanglesKeepTheirEdgesAtQuarterTurns) {
  const TestImage upright = MaskOf(RegionOf({{OVRA_CONTOUR_RECT, {0, 0, 16000, 4}}}));
  // A half length of 8000 pixels magnifies a rounding error in sine or cosine. The 4 by 16000 box
  // lands elsewhere after its turn, yet its mask has the same shape.
  for (const std::vector<int32_t>& words :
       {std::vector{0, 0, 16000, 4, 180000}, {0, 0, 4, 16000, 270000}, {0, 0, 16000, 4, -720000}})
    EXPECT_TRUE(SamePixels(MaskOf(RegionOf({{OVRA_CONTOUR_ROTATED_RECT, words}})), upright));
}

TEST(RoiPixels, ContoursArePaintedInOrder) {
  const TestContour outer{OVRA_CONTOUR_RECT, {0, 0, 5, 1}},
      hole{OVRA_CONTOUR_RECT, {1, 0, 4, 1}, true};
  TestImage mask;
  ASSERT_EQ(
      ROIToMaskImpl2(mask, 6, 1, RegionOf({outer, hole, {OVRA_CONTOUR_POINT, {2, 0}}}), -1, 7),
      kSuccess);
  // Inside is -1, which U8 cannot hold and which comes out as '.'. Pixels 1 and 3 lie in the hole,
  // the later point paints pixel 2 again, and pixel 5 is outside the region.
  EXPECT_TRUE(SamePixels(mask, Drawn({".7.7.7"})));
  EXPECT_TRUE(SamePixels(MaskOf(RegionOf({hole}), 5, 1), Drawn({".###."})));
}

TEST(RoiPixels, OffsetAndWhatSticksOut) {
  const TestContour corner{OVRA_CONTOUR_RECT, {-5, 0, 2, 2}};
  TestImage mask;
  const auto sticksOut = [&](std::vector<TestContour> contours, int size) {
    // Starts as neither 0 nor 1, so the call has to write the flag in both outcomes.
    uint32_t flag = 7;
    EXPECT_EQ(ROIToMaskImpl2(mask, size, size, RegionOf(contours), 1, 0, &flag), kSuccess);
    return flag;
  };
  EXPECT_EQ(sticksOut({corner}, kSizeOfRegion), 0u);
  EXPECT_EQ(mask->xOffset, -5);
  EXPECT_EQ(sticksOut({corner}, 4), 1u);
  EXPECT_EQ(mask->xOffset, 0);
  // The excluded box takes away the columns left of 0, which were all that lay beyond the mask.
  EXPECT_EQ(sticksOut({corner, {OVRA_CONTOUR_RECT, {-9, -9, 0, 9}, true}}, 4), 0u);
  const TestContour oval{OVRA_CONTOUR_OVAL, {0, 0, 4, 4}};
  EXPECT_EQ(sticksOut({oval}, 4), 0u);
  EXPECT_EQ(sticksOut({oval, {OVRA_CONTOUR_RECT, {2, 2, 9000, 9000}, true}}, 4), 0u);
  EXPECT_EQ(sticksOut({{OVRA_CONTOUR_POINT, {3, 4}}}, 4), 1u);
}

TEST(RoiPixels, HugeShapesCostOnlyTheirVisiblePart) {
  constexpr int32_t kLow = INT32_MIN, kHigh = INT32_MAX;
  TestImage mask;
  for (const TestContour& contour :
       std::vector<TestContour>{{OVRA_CONTOUR_OVAL, {kLow, kLow, kHigh, kHigh}},
                                {OVRA_CONTOUR_POLYGON, {kLow, kLow, kHigh, kLow, 0, kHigh}},
                                {OVRA_CONTOUR_ANNULUS, {0, 0, kLow, kHigh, 0, 0}},
                                {OVRA_CONTOUR_ROTATED_RECT, {kLow, kLow, kHigh, kHigh, kLow}}}) {
    EXPECT_TRUE(SamePixels(MaskOf(RegionOf({contour}), 3, 2), Drawn({"###", "###"})))
        << contour.kind;
    EXPECT_EQ(ROIToMaskImpl2(mask, kSizeOfRegion, kSizeOfRegion, RegionOf({contour}), 1, 0),
              kOutOfMemory);
  }
  EXPECT_TRUE(SamePixels(MaskOf(RegionOf({{OVRA_CONTOUR_LINE, {kHigh, kHigh, kLow, kLow}}}), 3, 2),
                         Drawn({"#..", ".#."})));
}

TEST(RoiPixels, AFailureLeavesTheMask) {
  const TestImage mask = Drawn({"12"});
  EXPECT_EQ(ROIToMaskImpl2(mask, 4, 4, RegionOf({{OVRA_CONTOUR_OVAL, {1, 2}}}), 1, 0), kBadRegion);
  EXPECT_TRUE(SamePixels(mask, Drawn({"12"})));
  EXPECT_EQ(ROIToMaskImpl2(TestImage(OVRA_IMAGE_I16), 4, 4, AutoROI(), 1, 0), kTypeNotSupported);
}

}  // namespace
