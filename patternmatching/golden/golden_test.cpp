/*
 * Checks learning, comparing and reading back with synthetic images whose right answer can be
 * worked out. The board tests draw golden and inspected image from one smooth formula, so the
 * board can be turned, moved or brightened without resampling. The GoldenRows tests use seven flat
 * columns, where each output pixel is given by hand. Labels are 2 for too bright, 1 for too dark
 * and 0 for the rest.
 */
#include "gw.h"
#include "ovra_private.h"
#include "testing/checks.h"
#include "testing/files.h"
#include "testing/patterns.h"

namespace {

constexpr int kWidth = 121, kHeight = 91;
constexpr PartPose kPose{110.3, 100.6, 25};
constexpr PointDouble kSpeck{-30, 20}, kScratch{25, -15}, kStain{40, 30};

// Soft pads of uneven size, from the board's centre.
double BoardAt(double u, double v) {
  // The values stay within 75 to 165, so a defect of 60 and an extra brightness of 28 still fit a
  // byte: 165 + 28 + 60 = 253 and 75 - 60 = 15.
  return 120 +
         45 * std::tanh(3 * std::sin(0.33 * u + 0.002 * u * u) * std::sin(0.37 * v + 0.01 * u));
}

// Undoes the pose: its position maps to (0, 0), and as y points down, a positive angle turns the
// board counter-clockwise.
PointDouble OnBoard(int x, int y) {
  const double dx = x - kPose.x, dy = y - kPose.y, radians = ToRadians(kPose.degrees);
  return {dx * std::cos(radians) - dy * std::sin(radians),
          dx * std::sin(radians) + dy * std::cos(radians)};
}

// 2 in the speck and 1 in the scratch, each grown by the margin.
int DefectAt(PointDouble p, double margin) {
  if (std::hypot(p.x - kSpeck.x, p.y - kSpeck.y) < 4 + margin) return 2;
  return std::abs(p.x - kScratch.x) < 15 + margin && std::abs(p.y - kScratch.y) < 2 + margin;
}

// The stain is as dark as the scratch, but DefectAt leaves it out, so the labels are right only if
// the mask hides it.
TestImage FaultyBoard(int brighter) {
  return GeneratedImage<PixelU8>(220, 200, [&](int x, int y) {
    const PointDouble p = OnBoard(x, y);
    const bool stained = std::hypot(p.x - kStain.x, p.y - kStain.y) < 4;
    return BoardAt(p.x, p.y) + brighter + 0.5 + std::array{0, -60, 60}[DefectAt(p, 0)] -
           60 * stained;
  });
}

TestImage GoldenBoard() {
  TestImage golden = GeneratedImage<PixelU8>(
      kWidth, kHeight, [](int x, int y) { return BoardAt(x - kWidth / 2, y - kHeight / 2) + 0.5; });
  // The masked disc has radius 7 against 4 for the stain, which leaves room for small errors of
  // position.
  const TestImage mask = GeneratedImage<PixelU8>(kWidth, kHeight, [](int x, int y) {
    return 2 * (std::hypot(x - kWidth / 2 - kStain.x, y - kHeight / 2 - kStain.y) < 7);
  });
  EXPECT_EQ(Outcome(ovraLearnGoldenTemplate(golden, {}, mask)), kSuccess);
  return golden;
}

int WrongLabels(const TestImage& labels) {
  int wrong = 0;
  for (int y = 0; y < labels->height; ++y) {
    for (int x = 0; x < labels->width; ++x) {
      const int label = PixelsOf<PixelU8>(labels)(x, y);
      // Within 1.2 pixels of a defect's border either answer counts: at 4.5 from the speck's
      // centre both 2 (4.5 < 5.2) and 0 (4.5 >= 2.8) pass.
      wrong += label != DefectAt(OnBoard(x, y), -1.2) && label != DefectAt(OnBoard(x, y), 1.2);
    }
  }
  return wrong;
}

TEST(Golden, LabelsTheDefectsOfATurnedBoardAndNothingElse) {
  struct Case {
    const char* name;
    int brighter;
    float pixelsOff;
    int32_t alignment, correction;
    bool right;
  };
  const TestFolder folder;
  const TestImage golden;
  // The trip through a file makes the comparison use a template that Exchange has written and
  // read.
  ASSERT_TRUE(ovraWriteLumenoFile(GoldenBoard(), folder / "golden.png", nullptr));
  ASSERT_TRUE(ovraReadLumenoFile(golden, folder / "golden.png", nullptr, nullptr));
  // A change of 28 is just below the threshold of 30, so without correction small differences from
  // resampling are enough for false labels. Two pixels off fails too, until alignment is switched
  // on.
  for (const Case& c : {Case{"as it is", 0, 0, 0, 0, true}, Case{"brighter", 28, 0, 0, 0, false},
                        Case{"by the mean", 28, 0, 0, 2, true}, Case{"off", 0, 2, 0, 0, false},
                        Case{"aligned", 0, 2, 1, 0, true}}) {
    const PatternMatchRecord location{
        {float(kPose.x) + c.pixelsOff, float(kPose.y)}, float(kPose.degrees), 100, 0, {}};
    const GoldenCompareOptions options{c.alignment, c.correction, 1, 30, 30, 1};
    const TestImage labels;
    ASSERT_TRUE(ovraCompareGoldenTemplate(FaultyBoard(c.brighter), golden, labels, labels,
                                          &location, &options));
    EXPECT_EQ(WrongLabels(labels) == 0, c.right) << c.name << ": " << WrongLabels(labels);
  }
}

TEST(Golden, WhatLiesBeyondTheImageIsNotInspected) {
  struct Case {
    const char* name;
    int width, height;
    PointFloat centre;
    int brighter = 0;
    int32_t correction = 0;
  };
  const TestImage golden = GoldenBoard();
  // With its centre at (70.3, 20.4) the board spans about 10 to 130 across and -25 to 65 down, so
  // it leaves the 100 by 80 image at the top and right. At x = 300 nothing overlaps, and the call
  // must still succeed.
  for (const Case& c : {Case{"fills the image", kWidth, kHeight, {60.3f, 44.8f}},
                        Case{"partly outside", 100, 80, {70.3f, 20.4f}},
                        Case{"and brighter, by the histogram", 100, 80, {70.3f, 20.4f}, 28, 1},
                        Case{"and brighter, by the mean", 100, 80, {70.3f, 20.4f}, 28, 2},
                        Case{"wholly outside", 100, 80, {300, 20}, 0, 2}}) {
    for (const bool scratched : {false, true}) {
      const TestImage image = GeneratedImage<PixelU8>(c.width, c.height, [&](int x, int y) {
        const bool scratch = scratched && y < 2 && x > 40 && x < 70;
        const double board = BoardAt(x - c.centre.x, y - c.centre.y);
        // Saturation matters here, as 165 + 28 + 70 is over 255.
        return Saturate<uint8_t>(board + c.brighter + 0.5 + 70 * scratch);
      });
      const PatternMatchRecord location{c.centre, 0, 100, 0, {}};
      const GoldenCompareOptions options{0, c.correction, 1, 30, 30, 1};
      const TestImage labels;
      ASSERT_TRUE(ovraCompareGoldenTemplate(image, golden, labels, labels, &location, &options));
      const bool marked = !SamePixels(labels, TestImage(OVRA_IMAGE_U8, c.width, c.height));
      EXPECT_EQ(marked, scratched && c.centre.x < c.width) << c.name;
    }
  }
}

TEST(Golden, HistogramMatchingUndoesAChangeOfContrast) {
  const TestImage golden = GoldenBoard(), labels, none(OVRA_IMAGE_U8, kWidth, kHeight);
  // Doubling the contrast maps 75 to 165 onto 50 to 230, so nothing is clipped. A shift by the
  // mean cannot undo the stretch, and differences far above the threshold of 5 remain.
  const TestImage harsh = GeneratedImage<PixelU8>(
      kWidth, kHeight, [&](int x, int y) { return 2 * PixelsOf<PixelU8>(golden)(x, y) - 100; });
  const PatternMatchRecord location{{kWidth / 2, kHeight / 2}, 0, 100, 0, {}};
  for (const int32_t correction : {1, 2}) {
    const GoldenCompareOptions options{0, correction, 1, 5, 5, 1};
    ASSERT_TRUE(ovraCompareGoldenTemplate(harsh, golden, labels, labels, &location, &options));
    EXPECT_EQ(bool(SamePixels(labels, none)), correction == 1);
  }
}

struct GoldenRows : testing::Test {
  static TestImage Rows(std::array<uint8_t, 7> row) {
    return GeneratedImage<PixelU8>(7, 5, [&](int x, int) { return row[x]; });
  }
  // The centre (3, 2) plus the offset (2, 1) is the location (5, 3), so the golden rows lie
  // exactly on the image.
  void SetUp() override { ASSERT_TRUE(ovraLearnGoldenTemplate(golden, {2, 1}, mask)); }

  const TestImage golden = Rows({90, 90, 90, 90, 90, 90, 90}), mask = Rows({0, 0, 0, 1, 0, 0, 2});
  const TestImage image = Rows({120, 61, 50, 40, 190, 60, 0});
  PatternMatchRecord location{{5, 3}, 0, 100, 0, {}};
};

TEST_F(GoldenRows, OutputsAndEdgeThickness) {
  struct Case {
    int32_t thickness, labels;
    std::array<uint8_t, 7> bright, dark, both;
  };
  // Against 90 the row differs by 30, -29, -40, -50, 100, -30 and -90. The mask value 2 hides the
  // last column in each case, while 1 marks an edge: thickness 0 inspects it, 1 hides it and 4
  // hides its neighbours too. With labels off the differences come out without a threshold, as the
  // 29 shows.
  for (const Case& c : {Case{1, 1, {2, 0, 0, 0, 2}, {0, 0, 1, 0, 0, 1}, {2, 0, 1, 0, 2, 1}},
                        Case{0, 1, {2, 0, 0, 0, 2}, {0, 0, 1, 1, 0, 1}, {2, 0, 1, 1, 2, 1}},
                        Case{4, 0, {30}, {0, 29, 0, 0, 0, 30}, {30, 29, 0, 0, 0, 30}},
                        Case{INT32_MAX, 1, {}, {}, {}}}) {
    const GoldenCompareOptions options{0, 0, c.thickness, 30, 30, c.labels};
    const TestImage bright, dark, both = image;
    ASSERT_TRUE(ovraCompareGoldenTemplate(image, golden, bright, dark, &location, &options));
    EXPECT_TRUE(SamePixels(bright, Rows(c.bright))) << c.thickness;
    EXPECT_TRUE(SamePixels(dark, Rows(c.dark))) << c.thickness;
    // Empty references ask for work in place, so the merged result lands in the inspected image.
    GW_GRImage_struct first{}, second{};
    HostArray<PointFloat> corners;
    HostError error;
    GW_CompareGoldenTemplate2(both.ref(), golden.ref(), &first, &second, &options, &location,
                              corners, &error);
    ASSERT_EQ(error.Take(), kSuccess);
    EXPECT_TRUE(SamePixels(both, Rows(c.both))) << c.thickness;
    EXPECT_EQ(corners.elements().at(2).x, 6);
  }
}

TEST_F(GoldenRows, RefusesBadArgumentsEveryTime) {
  const TestImage out;
  const auto compare = [&](GoldenCompareOptions options) {
    return Outcome(ovraCompareGoldenTemplate(image, golden, out, nullptr, &location, &options));
  };
  for (int round = 0; round < 2; ++round)
    EXPECT_EQ(compare({0, 0, -2, 30, 30, 1}), kGoldenBadEdgeThickness);
  EXPECT_EQ(compare({2, 0, 1, 30, 30, 1}), kGoldenBadAlignmentMode);
  EXPECT_EQ(compare({0, 3, 1, 30, 30, 1}), kGoldenBadIntensityCorrection);
  location.position.x = 1e4;
  // Nothing of the template lies in the image here, so the call succeeds even with a NaN
  // threshold.
  EXPECT_EQ(compare({1, 1, 1, NAN, 30, 1}), kSuccess);
  location.position.x = NAN;
  EXPECT_NE(compare({}), kSuccess);
  location.scale = 0;
  EXPECT_EQ(compare({}), kGoldenBadScale);
  // The location still has a scale of 0 and a NaN position, so the missing output and the missing
  // template have to be reported first.
  EXPECT_EQ(Outcome(ovraCompareGoldenTemplate(image, golden, nullptr, nullptr, &location, nullptr)),
            kGoldenNoOutputImage);
  EXPECT_EQ(Outcome(ovraCompareGoldenTemplate(image, mask, out, out, &location, nullptr)),
            kNoGoldenTemplate);
  EXPECT_EQ(Outcome(ovraLearnGoldenTemplate(TestImage(OVRA_IMAGE_U8, 4, 100), {}, nullptr)),
            kSizesDiffer);
}

TEST_F(GoldenRows, TellsItsMaskAndOffsetAndKeepsThem) {
  for (int round = 0; round < 2; ++round) {
    const TestImage told;
    PointFloat offset{};
    HostError error;
    Priv_GetInspectionInfo(golden.ref(), told.ref(), &offset, &error);
    EXPECT_TRUE(SamePixels(told, mask));
    EXPECT_EQ(offset.x, 2);
  }
}

}  // namespace
