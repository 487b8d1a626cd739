/*
 * Tests sampling on a grid between four corners, as an image and as column sums, along with the
 * pixel pair sums and the tetragon extraction that work from such corners. Expected results come
 * from a formula, a plain crop of the source, small images drawn as digits, or another sampler.
 * Corners are positions of sample points and so include the last column and row, whereas
 * RectBounds ends one past them.
 */
#include "geometry/sampling/quadrilateral.h"

#include <array>

#include "geometry/points.h"
#include "geometry/sampling/interpolators.h"
#include "geometry/sampling/pixel_pairs.h"
#include "geometry/sampling/tetragon.h"
#include "platform/services/regions/roi.h"
#include "testing/calibration.h"
#include "testing/checks.h"

namespace {

using Corners = std::array<PointFloat, 4>;

// The order is the one the samplers take, clockwise from the top left. To cover ten columns from
// 10 on, `right` must be 19.
Corners Box(float left, float top, float right, float bottom) {
  return {{{left, top}, {right, top}, {right, bottom}, {left, bottom}}};
}

// Right and bottom are exclusive, so {10, 20, 20, 30} gives 10 x 10 pixels.
TestImage Block(const GRImage_struct* image, const RectBounds& box) {
  TestImage block(image->type, box.right - box.left, box.bottom - box.top);
  EXPECT_EQ(CopyImageRect(image, box, block, {0, 0}), kSuccess);
  return block;
}

TEST(Quadrilateral, SamplesTheGridAndFillsOutside) {
  // Bilinear interpolation reproduces a constant, x, y and x * y exactly within each pixel cell,
  // so the formula itself gives the expected value between pixels.
  const auto ramp = [](double x, double y) { return 3 * x + 7 * y + 0.125 * x * y; };
  const auto source = GeneratedImage<PixelFloat32>(40, 30, ramp);
  const Corners p{{{-4.3f, 2.1f}, {44.2f, -3.4f}, {35.6f, 33.3f}, {3.7f, 24.9f}}};
  TestImage result(OVRA_IMAGE_FLOAT);
  ASSERT_EQ(ResampleQuadrilateral(source, result, p.data(), 4, 300, 17, 0, -9), kSuccess);
  const auto expected = GeneratedImage<PixelFloat32>(300, 17, [&](int column, int row) {
    // The ends of the grid lie on the corners, so 300 columns make 299 steps and 17 rows make 16.
    // p[3] is the bottom left corner and p[2] the bottom right.
    const double u = column / 299.0, v = row / 16.0;
    const auto [x, y] = (1 - v) * ((1 - u) * ToDouble(p[0]) + u * ToDouble(p[1])) +
                        v * ((1 - u) * ToDouble(p[3]) + u * ToDouble(p[2]));
    // The last pixel's own position, 39 or 29, still counts as inside.
    return x >= 0 && x <= 39 && y >= 0 && y <= 29 ? ramp(x, y) : -9;
  });
  EXPECT_TRUE(NearPixels(result, expected, 1e-3));  // positions have single precision
}

TEST(Quadrilateral, AnUprightBoxIsACopy) {
  for (const uint32_t type : {0, 1, 2, 4, 5, 6, 7}) {
    const auto source = RandomImage(type, 20, 30);
    for (const uint32_t interpolation : {0, 1}) {
      TestImage result(type);
      // Ten points from 10 to 19 are exactly one pixel apart, so both interpolations must return
      // the pixels unchanged.
      ASSERT_EQ(
          ResampleQuadrilateral(source, result, Box(10, 20, 19, 29).data(), interpolation, 10, 10),
          kSuccess);
      EXPECT_TRUE(SamePixels(result, Block(source, {10, 20, 20, 30})));
    }
  }
}

// The steps, 1279 / 319 and 1023 / 239, are not whole, so a computed position may end slightly
// beyond the last pixel. Such a point would get the default fill of 0 and stand out against the
// plain 100.
TEST(Quadrilateral, RoundingLosesNoRowOnTheRim) {
  const auto plain = [](int width, int height) {
    return GeneratedImage<PixelU8>(width, height, [](int, int) { return 100; });
  };
  TestImage result;
  ASSERT_EQ(
      ResampleQuadrilateral(plain(1280, 1024), result, Box(0, 0, 1279, 1023).data(), 1, 320, 240),
      kSuccess);
  EXPECT_TRUE(SamePixels(result, plain(320, 240)));
}

TEST(Quadrilateral, FramesAndDegenerateGrids) {
  const auto source = Drawn({"12345", "23456", "34567", "45678"});
  struct Case {
    const char* name;
    Corners corners;
    uint32_t frame;
    TestImage expected;
  };
  const Corners all = Box(0, 0, 4, 3);
  // The fill is 9. With frame 2 none of the four rows is two away from both top and bottom, so
  // nothing is filled. The single column of "wider than the grid" samples y = 0, 0.75, 1.5, 2.25
  // and 3, which round to rows 0, 1, 2, 2 and 3. A single row lies on the top side. The mirrored
  // grid runs from x = 5 to -1, both just outside. One corner that is not a number spoils the
  // whole grid, even the point at (1, 0).
  for (const Case& c :
       {Case{"frame", all, 1, Drawn({"12345", "29996", "39997", "45678"})},
        Case{"frame covers all", all, 2, source}, Case{"huge frame", all, UINT32_MAX, source},
        Case{"wider than the grid", all, 2, Drawn({"1", "2", "3", "3", "4"})},
        Case{"one row", all, 0, Drawn({"135"})},
        Case{"mirrored", Box(5, 0, -1, 0), 0, Drawn({"9543219"})},
        Case{"not a number", Box(NAN, 0, 1, INFINITY), 0, Drawn({"99", "99"})}}) {
    TestImage result;
    ASSERT_EQ(ResampleQuadrilateral(source, result, c.corners.data(), 1, c.expected->width,
                                    c.expected->height, c.frame, 9),
              kSuccess);
    EXPECT_TRUE(SamePixels(result, c.expected)) << c.name;
  }
}

TEST(Quadrilateral, TheFillIsAGreyOfTheImagesType) {
  const auto expectFill = [](float fill, const TestImage& expected) {
    // The source has no pixels, so the one point of the grid is outside and shows the fill as
    // converted: clamped to the type's range, with 7.9 losing its fraction.
    TestImage empty(expected->type), result(expected->type);
    ASSERT_EQ(ResampleQuadrilateral(empty, result, Box(0, 0, 1, 1).data(), 1, 1, 1, 0, fill),
              kSuccess);
    EXPECT_TRUE(SamePixels(result, expected));
  };
  expectFill(300, ImageOf<PixelU8>({{255}}));
  expectFill(-40000, ImageOf<PixelI16>({{-32768}}));
  expectFill(7.9f, ImageOf<PixelHSL32>({{{7, 0, 0, 0}}}));
  expectFill(70000, ImageOf<PixelRGBU64>({{{65535, 65535, 65535, 0}}}));
}

TEST(Quadrilateral, FollowsOnlyACalibrationThatIsNotLinear) {
  const auto source = RandomImage<PixelU8>(20, 20);
  ShiftedCalibration calibration({3, 4});
  // The corners reach x = 9, which is no longer below this limit, though the pixels they lead to
  // end at x = 6. The nonlinear case must therefore report false.
  calibration.validBelowX = 9;
  for (const bool linear : {false, true}) {
    calibration.SetLinear(linear);
    TestImage result;
    bool valid = true;
    ASSERT_EQ(ResampleQuadrilateral(source, result, Box(5, 5, 9, 9).data(), 1, 5, 5, 0, 0,
                                    ImageCalibrationView(calibration), &valid),
              kSuccess);
    // The shift of (3, 4) is subtracted from the corners: 5 - 3 = 2 and 5 - 4 = 1.
    EXPECT_TRUE(SamePixels(
        result, Block(source, linear ? RectBounds{5, 5, 10, 10} : RectBounds{2, 1, 7, 6})));
    EXPECT_EQ(valid, linear);
  }
}

TEST(Quadrilateral, AFailureClearsTheDestinationButNeverTheSource) {
  const auto source = Drawn({"12"});
  // `result` starts as a copy of the source, so it can first prove the source unchanged and then
  // show that it is itself cleared.
  TestImage result = source, other(OVRA_IMAGE_I16);
  const Corners box = Box(0, 0, 1, 0);
  EXPECT_EQ(ResampleQuadrilateral(source, source, box.data(), 1, 2, 1), kSourceIsDestination);
  EXPECT_TRUE(SamePixels(source, result));
  EXPECT_EQ(ResampleQuadrilateral(source, result, box.data(), 2, 2, 1), kBadInterpolation);
  EXPECT_TRUE(SamePixels(result, Drawn({".."})));
  EXPECT_EQ(ResampleQuadrilateral(source, other, box.data(), 1, 2, 1), kTypeNotSupported);
  EXPECT_EQ(ResampleQuadrilateral(source, result, nullptr, 1, 2, 1), kNullPointer);
  // Only failure is required here, not a particular status.
  EXPECT_NE(ResampleQuadrilateral(source, result, box.data(), 1, UINT32_MAX, 1), kSuccess);
}

TEST(QuadrilateralProfile, SumsColumns) {
  struct Case {
    const char* name;
    TestImage source;
    Corners corners;
    uint32_t interpolation, height;
    std::vector<int32_t> sums;
  };
  const auto grey = ImageOf<PixelI16>({{10, 20, -30}, {100, 200, -300}});
  const auto rgb = ImageOf<PixelRGB32>({{{10, 20, 31, 99}, {2, 0, 0, 0}}});
  // In "halves round up" 0.4 takes column 0 and 0.5 column 1. Bilinear gives 15 + 150 = 165 and -5
  // - 50 = -55. The first colour has the mean 61 / 3, cut to 20 at each of three additions, so the
  // sum is 60 and not 61; its fourth value, 99, does not count. Without rows, even interpolation 2
  // is accepted.
  for (const Case& c : {Case{"nearest", grey, Box(0, 0, 2, 1), 0, 2, {110, 220, -330}},
                        Case{"halves round up", grey, Box(0.4f, 0, 0.5f, 0), 0, 1, {10, 20}},
                        Case{"bilinear", grey, Box(0.5f, 0, 1.5f, 1), 4, 2, {165, -55}},
                        Case{"outside", grey, Box(-1e9f, 0, 1e20f, 0), 0, 1, {10, -30}},
                        Case{"fractions are dropped", rgb, Box(0, 0, 1, 0), 1, 3, {60, 0}},
                        Case{"no rows", grey, Box(0, 0, 2, 1), 2, 0, {0, 0}}}) {
    // The old entry must neither survive nor be added to, and the list must take the grid's width.
    std::vector<int32_t> sums{7};
    EXPECT_EQ(ResampleQuadrilateralProfile(c.source, sums, c.corners.data(), c.interpolation,
                                           c.sums.size(), c.height),
              kSuccess);
    EXPECT_EQ(sums, c.sums) << c.name;
  }
}

// Whether a sample lies next to the border is settled for 64 columns at a time.
TEST(QuadrilateralProfile, PixelPairsGiveTheSameSums) {
  const TestImage image = RandomImage<PixelU8>(300, 200);
  const PixelPairs pairs(PixelsOf<PixelU8>(image));
  for (const Corners& corners :
       {Box(20.3f, 30.6f, 280, 90), Box(-1, -1, 298.4f, 40), Box(298, 199, 0.5f, 150.5f),
        Corners{{{1, 150}, {298, 1}, {299.5f, 12}, {5, 200.5f}}},
        Corners{{{250, 198}, {250, -1}, {298.9f, -1}, {298.9f, 198}}}}) {
    // Less than one block of 64 columns, exactly one, and three with a rest of 8.
    for (const uint32_t width : {1, 64, 200}) {
      std::vector<int32_t> expected, sums(width);
      ASSERT_EQ(ResampleQuadrilateralProfile(image, expected, corners.data(), kBilinear, width, 13),
                kSuccess);
      pairs.SumQuadrilateral(corners.data(), 13, sums);
      EXPECT_EQ(sums, expected) << corners[0].x << ", " << width << " columns";
    }
  }
}

TEST(Tetragon, TakesCornersFromEachKindOfContour) {
  const auto source = RandomImage<PixelI16>(30, 40);
  ASSERT_EQ(SetBitDepth(source, 12), kSuccess);
  struct Case {
    uint32_t kind;
    std::vector<int32_t> words;
    Status status = kSuccess;
  };
  // The rectangles end at 20 and 25 exclusively, the polygon at 19 and 24 inclusively, and all
  // give the same block. The polygon repeats its first point at the end, so the shorter one is a
  // triangle and is refused.
  for (const Case& c : {Case{OVRA_CONTOUR_RECT, {10, 20, 20, 25}},
                        Case{OVRA_CONTOUR_ROTATED_RECT, {10, 20, 20, 25, 0}},
                        Case{OVRA_CONTOUR_POLYGON, {10, 20, 19, 20, 19, 24, 10, 24, 10, 20}},
                        Case{OVRA_CONTOUR_POLYGON, {10, 20, 19, 20, 19, 24, 10, 20}, kBadRegion},
                        Case{OVRA_CONTOUR_OVAL, {10, 20, 20, 25}, kBadRegion}}) {
    const AutoROI roi;
    ASSERT_EQ(AddROIContour(roi, c.kind, c.words), kSuccess);
    TestImage result(OVRA_IMAGE_I16);
    ASSERT_EQ(StatusOf([&] { ExtractTetragonImpl(source, result, roi, {}, {}); }), c.status);
    if (c.status != kSuccess) continue;
    EXPECT_TRUE(SamePixels(result, Block(source, {10, 20, 20, 25}))) << c.kind;
    // The bit depth must travel with the pixels.
    uint32_t depth = 0;
    EXPECT_EQ(GetBitDepth(result, &depth), kSuccess);
    EXPECT_EQ(depth, 12u);
  }
}

TEST(Tetragon, SizesFromTheLongerSidesAndWorksInPlace) {
  const Corners corners{{{0, 0}, {10, 0}, {12, 10}, {0, 10}}};
  TestImage source = RandomImage<PixelRGB32>(12, 12), result(OVRA_IMAGE_RGB32);
  const auto extract = [&](GRImage_struct* to, size_t count, ExtractTetragonOptions options) {
    return StatusOf([&] {
      ExtractTetragonImpl(source, to, nullptr, std::span(corners).first(count), options);
    });
  };
  EXPECT_EQ(extract(result, 3, {}), kTooFewCorners);
  // The bottom side, 12 long, beats the top, 10 long, and gives 12 + 1 = 13 columns. Left and
  // right are only about 10 long, so the 64 rows come from the options.
  ASSERT_EQ(extract(result, 4, {1, 0, 64, 5}), kSuccess);
  EXPECT_EQ(result->width, 13);
  EXPECT_EQ(result->height, 64);
  // This failure must leave the source as it was, because the next call samples it in place and is
  // compared with `result`.
  EXPECT_EQ(extract(source, 4, {2, 0, 64, 5}), kBadInterpolation);
  ASSERT_EQ(extract(source, 4, {4, 0, 64, 5}), kSuccess);
  EXPECT_TRUE(SamePixels(source, result));
}

}  // namespace
