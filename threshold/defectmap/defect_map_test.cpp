/*
 * Checks defect maps through the exported calls, mostly on made-up search results. PerfectMatches
 * builds inputs whose matches equal their template, a test alters them, and
 * AttachScoreMapCalculator puts them on the image that the export then reads. One test runs real
 * searches instead, and the last one checks a turned outline without any image.
 */
#include "gw/defect_map.h"

#include "geometry/points.h"
#include "geometry/rotated_outline.h"
#include "ovra/calibration.h"
#include "ovra/copy.h"
#include "ovra/defect_map.h"
#include "testing/checks.h"
#include "testing/owned.h"
#include "testing/patterns.h"
#include "testing/regions.h"
#include "threshold/defectmap/score_map.h"

namespace {

// Template and matches share their samples, so a map is 0 until a test changes some. Counting with
// matchCount itself keeps it in step with the lists.
PatternSearchInputs PerfectMatches(int width, int height, int count) {
  PatternSearchInputs search;
  search.templateWidth = width;
  search.templateHeight = height;
  for (int i = 0; i < width * height; ++i) search.templateSamples.push_back(float(i * 37 % 200));
  for (; search.matchCount < count; ++search.matchCount) {
    for (const float sample : search.templateSamples) search.matchSamples.push_back(sample);
    search.matchPositions.push_back({50, 40});
    search.matchAngles.push_back(0);
  }
  return search;
}

// The parameter `map` doubles as an array of one map, hence its address.
Status MapOf(const PatternSearchInputs& search, int windowSize, GRImage_struct* map) {
  const TestImage searched;
  AttachScoreMapCalculator(searched, search);
  return Outcome(ovraCalculateDefectMap(searched, windowSize, &map, 1));
}

TEST(DefectMap, ShowsABlotAndNothingOnAPerfectMatch) {
  PatternSearchInputs search = PerfectMatches(20, 15, 2);
  // Match 1 starts at sample 20 * 15 = 300. The blot covers x 9 to 13 and y 5 to 9 there, so its
  // centre is (11, 7).
  for (int i = 0; i < 25; ++i) search.matchSamples[300 + (5 + i / 5) * 20 + 9 + i % 5] += 40;
  const TestImage searched = Drawn({"1"}), copy;
  AttachScoreMapCalculator(searched, search);
  ASSERT_TRUE(ovraDuplicate(copy, searched));

  const TestImage clean(OVRA_IMAGE_FLOAT), blotted(OVRA_IMAGE_FLOAT), spare = Drawn({"7"});
  HostError error;
  using Maps = HostArray<GW_GRImage_struct>;
  GW_ScoreMapCalculator(searched.ref(), 5, Maps{{clean}}, &error);  // this must not lose a match
  GW_ScoreMapCalculator(copy.ref(), 5, Maps{{clean}, {blotted}, {spare}}, &error);
  EXPECT_EQ(error.Take(), kSuccess);
  EXPECT_TRUE(SamePixels(clean, TestImage(OVRA_IMAGE_FLOAT, 20, 15)));
  // A map pixel is the mean squared difference in its window, and 40 * 40 = 1600 in the blot. At
  // (13, 7) window and blot share 3 by 5 pixels, which gives 1600 * 15 / 25 = 960.
  const auto overlap = [](int distance) { return std::max(5 - std::abs(distance), 0); };
  EXPECT_TRUE(SamePixels(blotted, GeneratedImage<PixelFloat32>(20, 15, [&](int x, int y) {
                           return 1600 * overlap(x - 11) * overlap(y - 7) / 25;
                         })));
  EXPECT_TRUE(SamePixels(spare, Drawn({"7"})));
}

// After each of the searches, the corners of the turned template lie beyond the image or the
// region.
TEST(DefectMap, ShowsNothingWhereOnlyGroundIsOutOfSight) {
  const TestImage pattern = PartTemplate(70, 64);
  LearnPattern4Results results;
  const RotationAngleRange circle{0, 360};
  ASSERT_TRUE(
      ovraLearnPattern6(pattern, nullptr, nullptr, OVRA_LEARN_ALL, &circle, nullptr, 0, &results));
  ASSERT_TRUE(ovraLearnGeometricPattern3(pattern, {}, 0, nullptr, nullptr, nullptr, nullptr));
  const auto strongest = [&](int algorithm, double x, const ROI_struct* roi) {
    const TestImage tray = TrayOfParts(200, 160, {{x, 80, 40}}), map(OVRA_IMAGE_FLOAT);
    if (algorithm == 0) {
      const GeometricMatchOptions_struct options{1, 1, nullptr, 0, 100, 100, 0, 0, 1, 700};
      const AdvancedSetupDataOption_struct keepMap{28, 1};
      uint64_t count;
      Owned(ovraMatchGeometricPattern5(tray, pattern, &options, &keepMap, 1, roi, &count));
    } else {
      FindPattern(tray, pattern,
                  {uint32_t(algorithm), 1, 700, {circle}, roi, {{1, 1}, {103, 1}, {200, 1}}});
    }
    GRImage_struct* maps = map;
    EXPECT_EQ(Outcome(ovraCalculateDefectMap(tray, 5, &maps, 1)), kSuccess);
    return std::ranges::max(AllPixels<PixelFloat32>(map));
  };
  for (const int algorithm : {0, 1, 2, 3}) {
    // The 70 by 64 template measures about 47 from centre to corner, which fits at x = 100. At x =
    // 37 the left edge is nearer than that, and the region leaves 38 on each side. What is cut off
    // must not look like a defect, so the strongest value has to stay near the usual one.
    const float usual = strongest(algorithm, 100, nullptr);
    EXPECT_LT(strongest(algorithm, 37, nullptr), 3 * usual) << algorithm;
    EXPECT_LT(strongest(algorithm, 100, RegionOf({{OVRA_CONTOUR_RECT, {62, 42, 138, 118}}})),
              3 * usual)
        << algorithm;
  }
}

TEST(DefectMap, OfACalibratedImageLiesWhereItsMatchDoes) {
  PatternSearchInputs search = PerfectMatches(21, 15, 1);
  search.matchAngles = {90};
  const TestImage searched(OVRA_IMAGE_U8, 100, 80), map(OVRA_IMAGE_FLOAT);
  const CalibrationGrid grid{0.5, 0.5, 0};
  ASSERT_TRUE(ovraSetSimpleCalibration2(searched, &grid));
  AttachScoreMapCalculator(searched, search);
  GRImage_struct* maps = map;
  ASSERT_EQ(Outcome(ovraCalculateDefectMap(searched, 3, &maps, 1)), kSuccess);
  const auto placeOf = [](const TestImage& image, PointFloat pixel) {
    return ToDouble(Owned(ovraTransformPixelToRealWorld(image, &pixel, 1))->points[0]);
  };
  EXPECT_LT(PointLength(placeOf(map, {10, 7}) - placeOf(searched, {50, 40})), 0.01);
  // Map pixel (16, 9) is 6 right of the centre and 2 below. A quarter turn counter-clockwise makes
  // that 2 right and 6 up: from (50, 40) to (52, 34).
  EXPECT_LT(PointLength(placeOf(map, {16, 9}) - placeOf(searched, {52, 34})), 0.01);
}

TEST(DefectMap, WindowsMasksAndWeights) {
  const TestImage map(OVRA_IMAGE_FLOAT), mask = Drawn({".1."});
  const auto is = [&](float a, float b, float c) {
    return NearPixels(map, ImageOf<PixelFloat32>({{a, b, c}}), 1e-5);  // sums in single precision
  };
  PatternSearchInputs search = PerfectMatches(3, 1, 1);
  search.templateSamples = {3, 6, 9};
  search.matchSamples = {0, 0, 0};
  // The squared differences are 9, 36 and 81. Edge pixels repeat outwards, so window 3 starts with
  // (9 + 9 + 36) / 3 = 18. Window 2 adds the right neighbour: (9 + 36) / 2 = 22.5. Window 12
  // exceeds the template and gives the mean of all three, 42.
  for (const auto& [window, a, b, c] : {std::tuple{1, 9.f, 36.f, 81.f},
                                        {2, 22.5f, 58.5f, 81.f},
                                        {3, 18.f, 42.f, 66.f},
                                        {12, 42.f, 42.f, 42.f}}) {
    ASSERT_EQ(MapOf(search, window, map), kSuccess);
    EXPECT_TRUE(is(a, b, c)) << "window " << window;
  }

  search.maskImage = mask;
  ASSERT_EQ(MapOf(search, 1, map), kSuccess);
  EXPECT_TRUE(is(9, 0, 81));
  // Now the masked pixel is left out of the template's samples, though not of the match's.
  search.templateSamples = {4, 2};
  ASSERT_EQ(MapOf(search, 1, map), kSuccess);
  EXPECT_TRUE(is(16, 0, 4));

  const TestImage graded = ImageOf<PixelFloat32>({{8, 4, 2}}), none(OVRA_IMAGE_FLOAT, 3, 1);
  search.weightImage = graded;
  // A square shrinks by the smallest weight over its own: 16 * 2 / 8 = 4 on the left, 4 * 2 / 2 =
  // 4 on the right.
  ASSERT_EQ(MapOf(search, 1, map), kSuccess);
  EXPECT_TRUE(is(4, 0, 4));
  search.weightImage = none;
  ASSERT_EQ(MapOf(search, 1, map), kSuccess);
  EXPECT_TRUE(is(16, 0, 4));
}

TEST(DefectMap, RefusesACalculatorThatDoesNotFitItsTemplate) {
  const TestImage map(OVRA_IMAGE_FLOAT), bytes = Drawn({"1.", ".."}), narrow = Drawn({".", "."});
  const TestImage floats(OVRA_IMAGE_FLOAT, 2, 2), fewFloats(OVRA_IMAGE_FLOAT, 1, 2);
  const auto after = [&](auto change) {
    PatternSearchInputs search = PerfectMatches(2, 2, 1);
    change(search);
    return MapOf(search, 3, map);
  };
  EXPECT_EQ(after([](auto& s) { s.matchCount = 0; }), kDefectMapNoMatch);
  EXPECT_EQ(after([](auto& s) { s.matchCount = 2; }), kSizesDiffer);
  EXPECT_EQ(after([](auto& s) { s.matchAngles.clear(); }), kSizesDiffer);
  EXPECT_EQ(after([](auto& s) { s.templateSamples.pop_back(); }), kSizesDiffer);
  // With one pixel masked, four samples or three would fit, but not two.
  EXPECT_EQ(after([&](auto& s) { s.maskImage = bytes, s.templateSamples.resize(2); }),
            kSizesDiffer);
  EXPECT_EQ(after([&](auto& s) { s.maskImage = narrow; }), kSizesDiffer);
  EXPECT_EQ(after([&](auto& s) { s.maskImage = floats; }), kTypeNotSupported);
  EXPECT_EQ(after([&](auto& s) { s.weightImage = bytes; }), kDefectMapBadWeightType);
  EXPECT_EQ(after([&](auto& s) { s.weightImage = fewFloats; }), kSizesDiffer);
}

TEST(DefectMap, RefusesWhatTheCallerGotWrong) {
  const TestImage unsearched, map(OVRA_IMAGE_FLOAT);
  GRImage_struct* const maps[] = {map, nullptr};
  EXPECT_EQ(Outcome(ovraCalculateDefectMap(unsearched, 3, maps, 1)), kDefectMapNoSearch);
  // The image has no search either, so the count must be checked before the search.
  EXPECT_EQ(Outcome(ovraCalculateDefectMap(unsearched, 3, maps, 0)), kDefectMapNoImage);
  EXPECT_EQ(Outcome(ovraCalculateDefectMap(unsearched, 3, maps, 2)), kNotAnImage);
  EXPECT_EQ(Outcome(ovraCalculateDefectMap(unsearched, 3, nullptr, 1)), kNullPointer);
  EXPECT_EQ(Outcome(ovraCalculateDefectMap(map, 3, maps, 1)), kTypeNotSupported);
  for (const int window : {0, INT32_MAX})
    EXPECT_EQ(MapOf(PerfectMatches(2, 2, 1), window, map), kBadWindowSize);
}

TEST(RotatedOutline, TurnsCounterClockwiseOnTheScreen) {
  // Unturned, the corners lie 4 and 2 from the centre: half of 5 - 1 and of 3 - 1, doubled. The
  // upper left one, (-4, -2), turns to (-2, 4), hence (8, 24). The fifth point closes the outline.
  const RotatedOutline outline = ComputeRotatedRectCorners({10, 20}, 5, 3, 1.5707964f, 2);
  const PointFloat expected[] = {{8, 24}, {8, 16}, {12, 16}, {12, 24}, {8, 24}};
  for (size_t i = 0; i < outline.size(); ++i)
    EXPECT_NEAR(std::hypot(outline[i].x - expected[i].x, outline[i].y - expected[i].y), 0, 1e-5);
}

}  // namespace
