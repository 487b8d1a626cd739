/*
 * Tests shape matching from the moments up to the calls for C and for the graphical environment. A
 * plain sum over pixels serves as the reference for the invariants, and small drawn scenes fix
 * which particles match, how they are numbered and what the reports say. Later tests cover the
 * limits of tolerance, area, pixel type and particle size, and the refusals.
 */
#include "operators/similarity/shape_match.h"

#include <cmath>

#include "frame/calls/results.h"
#include "operators/similarity/shape_moments.h"
#include "testing/checks.h"
#include "testing/particles.h"

namespace {

// With an infinite tolerance and any area allowed, every particle matches and scores 1000.
const ShapeMatchOptions kAnything{true, INFINITY, true};

// Has 7 pixels and differs from its mirror image, which the tests of the scene rely on.
TestImage Hook() { return Drawn({"#..", "#..", "#.#", "###"}); }

// The hook, a bar of its area, the hook turned, and the hook mirrored.
TestImage Scene() {
  return WithBorder(Drawn({".#...#######......",  //
                           ".#................",  //
                           ".#.#..####......#.",  //
                           ".###..#.........#.",  //
                           "......##......#.#.",  //
                           "..............###."},
                          200));
}

std::vector<ShapeMatchReport2> Match(const TestImage& source, const TestImage& shape,
                                     const ShapeMatchOptions& options,
                                     GRImage_struct* destination = nullptr) {
  // The types have to agree, so the substitute destination takes the source's.
  const TestImage unwanted(source->type);
  TypedArray1D<ShapeMatchReport2> reports;
  EXPECT_EQ(MatchShapeImpl(source, shape, destination ? destination : unwanted, options, reports),
            kSuccess);
  return {reports.begin(), reports.end()};
}

TestImage Bar(int length, int thickness = 1) {
  return WithBorder(GeneratedImage<PixelU8>(length, thickness, [](int, int) { return 1; }));
}

// Works from the definitions: moments about the centroid, divided by a power of the area. For the
// 7 pixels of the hook, second-order moments are divided by 7^2 = 49. Of the seven results only
// the last changes its sign when the shape is mirrored.
HuInvariants PlainInvariants(Plane<const uint8_t> pixels) {
  // Without an origin these are the raw moments. pow(0, 0) is 1, so pixels in column or row 0
  // count towards the area.
  const auto moment = [&](int p, int q, double originX = 0, double originY = 0) {
    double sum = 0;
    for (int y = 0; y < pixels.height; ++y) {
      for (int x = 0; x < pixels.width; ++x)
        if (pixels(x, y)) sum += std::pow(x - originX, p) * std::pow(y - originY, q);
    }
    return sum;
  };
  const double area = moment(0, 0);
  const auto n = [&](int p, int q) {
    return moment(p, q, moment(1, 0) / area, moment(0, 1) / area) /
           std::pow(area, 1 + (p + q) / 2.0);
  };
  const double a = n(3, 0) + n(1, 2), b = n(2, 1) + n(0, 3);
  return {n(2, 0) + n(0, 2),
          std::pow(n(2, 0) - n(0, 2), 2) + 4 * n(1, 1) * n(1, 1),
          std::pow(n(3, 0) - 3 * n(1, 2), 2) + std::pow(3 * n(2, 1) - n(0, 3), 2),
          a * a + b * b,
          (n(3, 0) - 3 * n(1, 2)) * a * (a * a - 3 * b * b) +
              (3 * n(2, 1) - n(0, 3)) * b * (3 * a * a - b * b),
          (n(2, 0) - n(0, 2)) * (a * a - b * b) + 4 * n(1, 1) * a * b,
          (3 * n(2, 1) - n(0, 3)) * a * (a * a - 3 * b * b) +
              (3 * n(1, 2) - n(3, 0)) * b * (3 * a * a - b * b)};
}

TEST(ShapeMoments, AgreeWithSumsOverPixelsWhereverTheShapeLies) {
  const TestImage image = Drawn({"...##..", "#####..", ".######", "##....."});
  const auto invariantsAt = [](int x, int y) {
    ShapeMoments shape;
    // The runs are the rows of the image drawn above, with ends that are exclusive: the 3 to 5 of
    // the first row covers columns 3 and 4.
    for (const auto& [begin, end] : {std::pair{3, 5}, {0, 5}, {1, 7}, {0, 2}})
      shape.AddRun(x + begin, x + end, y++);
    return shape.Invariants();
  };
  const HuInvariants expected = PlainInvariants(PixelsOf<PixelU8>(image));
  // A ratio makes the tolerance relative, since the seven invariants differ widely in size.
  for (int k = 0; k < 7; ++k) EXPECT_NEAR(invariantsAt(0, 0)[k] / expected[k], 1, 1e-11) << k;
  // Equal to the last bit, so the position must not enter through rounding.
  EXPECT_EQ(invariantsAt(100000, 30000), invariantsAt(0, 0));
}

TEST(MatchShape, FindsTurnedCopiesAndNumbersThemInRasterOrder) {
  const TestImage scene = Scene(), result = RandomImage<PixelU8>(18, 6);
  const TestImage expected = Drawn({".1................",  //
                                    ".1................",  //
                                    ".1.1..2222........",  //
                                    ".111..2...........",  //
                                    "......22..........",  //
                                    ".................."});
  // The scene comes second because it is overwritten as its own destination.
  for (const TestImage* destination : {&result, &scene}) {
    // All four particles have 7 pixels, so the shape alone decides. The tolerance lets rounding
    // pass but not the mirrored hook.
    const auto reports = Match(scene, Hook(), {false, 1e-9, false}, *destination);
    EXPECT_TRUE(SamePixels(*destination, expected));
    ASSERT_EQ(reports.size(), 2u);
    const auto [bounds, centroid, size, score] = reports[1];
    // Right and bottom are exclusive. The turned hook's columns add up to 49 and its rows to 19,
    // which over 7 pixels gives the centroid below.
    EXPECT_EQ(std::tuple(bounds.left, bounds.top, bounds.right, bounds.bottom, size),
              std::tuple(6, 2, 10, 5, 7));
    EXPECT_EQ(std::pair(centroid.x, centroid.y), std::pair(7.f, 19.f / 7));
    EXPECT_NEAR(score, 1000, 1e-2);
  }
}

TEST(MatchShape, TheScoreFallsWithTheDistance) {
  const TestImage hook = Hook();
  const HuInvariants h = PlainInvariants(PixelsOf<PixelU8>(hook));
  double squares = 0;
  for (double value : h) squares += value * value;
  // Mirroring flips only the seventh invariant, so the distance is twice its magnitude. Divided by
  // the length of the invariants, it is the tolerance at which the mirrored hook just matches.
  const double toMirrorImage = 2 * std::abs(h[6]) / std::sqrt(squares);
  EXPECT_EQ(Match(Scene(), hook, {true, 0.99 * toMirrorImage, true}).size(), 2u);
  const auto reports = Match(Scene(), hook, {true, 4 * toMirrorImage, true});
  ASSERT_EQ(reports.size(), 3u);
  // At four times that tolerance the distance is a quarter of the limit, which leaves three
  // quarters of the 999 points. The mirrored hook is the last match in raster order.
  EXPECT_NEAR(reports[2].score, 1 + 0.75 * 999, 1e-6);
}

TEST(MatchShape, LimitsOfZeroAndInfinityScoreInFull) {
  struct Case {
    TestImage source, shape;
    double tolerance;
    size_t matches;
  };
  // A single pixel has invariants of 0, so its limit is 0 even at a tolerance of 0.5, and the dots
  // match at a distance of exactly 0. The last case pairs such a template with an infinite
  // tolerance.
  for (const Case& c : {Case{WithBorder(Hook()), Hook(), 0, 1}, Case{Dots(2, 1), Bar(1), 0.5, 2},
                        Case{Scene(), Hook(), INFINITY, 4}, Case{Scene(), Bar(1), INFINITY, 4}}) {
    const auto reports = Match(c.source, c.shape, {true, c.tolerance, true});
    EXPECT_EQ(reports.size(), c.matches);
    for (const auto& report : reports) EXPECT_EQ(report.score, 1000);
  }
}

TEST(MatchShape, AreasMustDifferByLessThanATenthUnlessScaleIsIgnored) {
  // The infinite tolerance leaves the decision to the area. Against 100 pixels, 91 differs by 9
  // and passes, while 90 differs by 10, a full tenth, and fails.
  for (const auto& [length, matches] : {std::pair{90, 0u}, {91, 1u}, {109, 1u}, {110, 0u}})
    EXPECT_EQ(Match(Bar(length), Bar(100), {true, INFINITY, false}).size(), matches) << length;
  // The same 3 to 1 rectangle, turned and twice as large. The small tolerance is needed because
  // shapes made of whole pixels keep their invariants only nearly when scaled.
  EXPECT_EQ(Match(Bar(60, 20), Bar(10, 30), {true, 0.01, true}).size(), 1u);
}

TEST(MatchShape, NumbersStopAtTheTypesLargestValueButReportsGoOn) {
  ForEachType<PixelU8, PixelI16, PixelU16>([]<class P>(P) {
    // 300 x 220 dots are 66000, more than even U16 can number.
    const TestImage dots = Dots<P>(300, 220);
    const auto reports = Match(dots, Bar(1), kAnything, dots);
    ASSERT_EQ(reports.size(), 66000u);
    EXPECT_EQ(std::pair(reports.back().bounds.left, reports.back().size), std::pair(598, 1));
    // Dots lie on every second column, so column 400 holds the 201st, still below the limit of U8.
    // The last dot is past the limit of all three types.
    EXPECT_EQ(dots.at<P>(400, 0), 201);
    EXPECT_EQ(dots.at<P>(598, 438), std::numeric_limits<ValueOf<P>>::max());
  });
}

// The columns of the 440011 pixels add up to about 8.8 x 10^9, beyond 32 bits. A mean just below
// 20000 would show as 19999 in the report with whole coordinates.
TEST(MatchShape, TheCentroidOfALargeParticleIsExact) {
  const TestImage bar = Bar(40001, 11);
  TypedArray1D<ShapeReport_struct> whole;
  ASSERT_EQ(MatchShapeImpl(bar, Hook(), bar, kAnything, whole), kSuccess);
  EXPECT_EQ(whole[0].centroid.x, 20000);
  EXPECT_EQ(Match(bar, Hook(), kAnything).at(0).centroid.x, 20000);
}

TEST(MatchShape, RefusalsLeaveTheDestinationAlone) {
  struct Case {
    TestImage source, shape;
    double tolerance;
    Status code;
  };
  // Each case breaks one rule. The last has a valid U16 source, which differs from the U8 result.
  for (const Case& c : {Case{Scene(), Hook(), -0.5, kBadShapeTolerance},
                        Case{Scene(), Hook(), NAN, kBadShapeTolerance},
                        Case{TestImage(OVRA_IMAGE_FLOAT), Hook(), 1, kTypeNotSupported},
                        Case{WithBorder(Hook(), 1), Hook(), 1, kBorderTooSmall},
                        Case{Scene(), Dots<PixelI16>(1, 1), 1, kTypeNotSupported},
                        Case{Scene(), Drawn({"1.2"}), 1, kShapeTemplateNotBinary},
                        Case{Scene(), Drawn({".."}), 1, kShapeTemplateEmpty},
                        Case{Scene(), TestImage(), 1, kShapeTemplateEmpty},
                        Case{Dots<PixelU16>(1, 1), Hook(), 1, kTypesDiffer}}) {
    const TestImage result = Hook();
    // Starts at a value other than 0 to show that a refusal resets it.
    int32_t count = 5;
    EXPECT_EQ(Outcome(ovraMatchShape2(result, c.source, c.shape, 1, 1, c.tolerance, &count)),
              c.code);
    EXPECT_EQ(count, 0);
    EXPECT_TRUE(SamePixels(result, Hook()));
  }
}

// Only 4-connectivity and any area together give two matches.
TestImage TouchingCorners() { return WithBorder(Drawn({".#....", "..####", "..####"})); }

// With diagonal contact counted, the source would be one particle. Its parts have 1 and 8 pixels,
// both too far from the hook's 7 if areas mattered.
TEST(MatchShape, CCallersGetTheirOwnRectangles) {
  const TestImage source = TouchingCorners(), shape = Hook(), result;
  int32_t count = 0;
  const CallerResult<ShapeReport_struct> whole(
      ovraMatchShape(result, source, shape, 1, 0, INFINITY, &count));
  ASSERT_EQ(count, 2);
  const auto [bounds, centroid, size, score] = whole.get()[1];
  EXPECT_EQ(std::tuple(bounds.top, bounds.left, bounds.height, bounds.width),
            std::tuple(1, 2, 2, 4));
  // The centroid is at 3.5 and 1.5, and this report keeps whole numbers only. The next one keeps
  // the fraction.
  EXPECT_EQ(std::tuple(centroid.x, centroid.y, size, score), std::tuple(3, 1, 8, 1000));

  const CallerResult<ShapeReport2_struct> exact(
      ovraMatchShape2(result, source, shape, 1, 0, INFINITY, &count));
  ASSERT_EQ(count, 2);
  EXPECT_EQ(exact.get()[1].centroid.x, 3.5f);

  // Without a match the caller still gets a list that is not null, the count may be omitted, and
  // the result takes the size of the blank source.
  const CallerResult<ShapeReport2_struct> none(
      ovraMatchShape2(result, WithBorder(Drawn({"..."})), shape, 1, 1, 1, nullptr));
  EXPECT_NE(none, nullptr);
  EXPECT_TRUE(SamePixels(result, Drawn({"..."})));
}

TEST(MatchShape, TheEnvironmentMatchesInPlaceWithoutADestination) {
  const TestImage source = TouchingCorners();
  // All zero, it stands for no destination, so the numbers are painted into the source.
  GW_GRImage_struct destination{};
  const HostArray<ShapeMatchReport2> reports;
  HostError error;
  int32_t count = 0;
  GW_ShapeMatch2(source.ref(), Hook().ref(), &destination, 0, INFINITY, 1, &count, reports, &error);
  EXPECT_EQ(error.Take(), kSuccess);
  EXPECT_EQ(count, 2);
  EXPECT_EQ(reports.elements().at(1).bounds.right, 6);
  EXPECT_TRUE(SamePixels(source, Drawn({".1....", "..2222", "..2222"})));
}

}  // namespace
