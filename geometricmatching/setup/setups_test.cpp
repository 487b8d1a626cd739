/*
 * Checks the setup strings for learning and matching from both ends: some calls write or amend a
 * byte array, others parse it back into records. One table covers the calls that change a single
 * option, with the size or the error expected of each. Later tests follow values through a round
 * trip, and some then damage a byte to see it refused. No state is shared between the tests.
 */
#include "geometricmatching/setup/setups.h"

#include "geometricmatching/scoring/match.h"
#include "testing/checks.h"

using namespace GeometricMatching;

namespace {

using Options = HostArray<AdvancedSetupDataOption_struct>;

TEST(GeometricSetups, HaveTheirSizesAndCodes) {
  struct Case {
    void (*amend)(GWHandle, GWHandle, GW_Error_struct*);
    AdvancedSetupDataOption_struct option;
    Status code;
    size_t size = 0;
  };
  for (const Case& c : {
           Case{GW_AdvancedSetupLearnGeometricPattern, {9, 5}, kSuccess, 136},
           {GW_AdvancedSetupLearnGeometricPattern, {16, 7}, kBadLearnSetup},
           {GW_AdvancedSetupLearnGeometricPattern_Private, {16, 7}, kSuccess, 136},
           {GW_AdvancedSetupLearnGeometricPattern_v2, {14, 0.7}, kSuccess, 120},
           {GW_AdvancedSetupLearnGeometricPattern_v2, {9, 200}, kGeometricBadScaleRange},
           {GW_AdvancedSetupLearnGeometricPattern_v2, {11, NAN}, kEdgePointBadMinAngle},
           {GW_AdvancedSetupMatchGeometricPattern, {23, 0}, kSuccess, 159},
           {GW_AdvancedSetupMatchGeometricPattern, {24, 0}, kBadMatchSetup},
           {GW_AdvancedSetupMatchGeometricPattern_v2, {28, 1}, kSuccess, 200},
           {GW_AdvancedSetupMatchGeometricPattern_v2, {21, 1.5}, kEdgePointBadContrastMode},
           {GW_ContourAdvancedSetupMatchPattern, {13, 4e9}, kSuccess, 190},
       }) {
    // Made anew for each case, so the size counts what one call writes into an empty setup. A
    // refused call has to leave it empty.
    const HostArray<uint8_t> setup;
    HostError error;
    c.amend(setup, Options{c.option}, &error);
    EXPECT_EQ(error.Take(), c.code) << c.option.id;
    EXPECT_EQ(setup.elements().size(), c.size) << c.option.id;
  }
}

TEST(GeometricSetups, AngleRangesBecomeClockwise) {
  using Ranges = std::vector<FloatInterval>;
  const auto stored = [](double low, double high) {
    const MatchRangeEntry range{OVRA_RANGE_ANGLE, low, high};
    const MatchRequest request{.ranges = {&range, 1}};
    EXPECT_EQ(GHT_MatchSetupData(request).angleRanges, GPM_MatchSetupData(request).angleRanges);
    return GPM_MatchSetupData(request).angleRanges;
  };
  // Clockwise is the negative angle, brought into 0 to 360: -10 to 20 becomes -20 to 10, which
  // crosses zero and is split there.
  EXPECT_EQ(stored(-10, 20), (Ranges{{340, 360}, {0, 10}}));
  EXPECT_EQ(stored(30, 30), (Ranges{{330, 330}}));
  EXPECT_EQ(stored(270, 360), (Ranges{{0, 90}}));
  // -370 to -360 ends exactly on the seam, so the second part is the single angle 0.
  EXPECT_EQ(stored(360, 370), (Ranges{{350, 360}, {0, 0}}));
  EXPECT_EQ(stored(0, 720), (Ranges{{0, 360}}));
  EXPECT_EQ(stored(-180, 270), (Ranges{{0, 360}}));
  EXPECT_EQ(StatusOf([&] { stored(NAN, 1); }), kBadMatchSetup);
}

TEST(GeometricSetups, AreParsedBackAndChecked) {
  const SearchStrategyFlags flags{1, 1, 0, {}, 0};
  const HostArray<uint8_t> setup;
  const HostArray<MatchRangeEntry> ranges{{OVRA_RANGE_SCALE, 50, 200}, {OVRA_RANGE_ANGLE, -10, 10}};
  HostError error;
  GW_SetupMatchGeometricPattern_v2(&flags, 1, &kDefaultCurveOptions, 1, setup, ranges, &error);
  GW_AdvancedSetupMatchGeometricPattern_v2(setup, Options{{4, 20}}, &error);
  GW_GHTMatchSetup record{};
  ASSERT_EQ(Priv_GGHTMSDFS(setup, &record, &error), 0);
  EXPECT_EQ(record.options.curveOptions.rowStep, 20);
  // Option 4 sets bit 4 of the mask, which is 16.
  EXPECT_EQ(record.rest.curveOptionsSetMask, 16u);
  // Scales are given in percent and kept as factors, so 200 becomes 2.
  EXPECT_EQ(record.rest.scale.maximum, 2);
  EXPECT_EQ(HostElements<GW_FloatRange>(record.rest.angles).size(), 2u);
  // The parsed record holds a handle of its own for the angles, which the caller has to dispose
  // of.
  DisposeHandle(record.rest.angles);

  SetupBytes bytes = setup.elements();
  EXPECT_EQ(StatusOf([&] { LoadSetup<GHTLearnSetup>(bytes); }), kNotALearnSetup);
  bytes[125] = 3;  // the search mode
  EXPECT_EQ(StatusOf([&] { LoadSetup<GHT_MatchSetupData>(bytes); }), kBadSearchStrategy);
}

TEST(GeometricSetups, ThoseForLearningAreParsedBack) {
  CurveOptions curves = kDefaultCurveOptions;
  curves.rowStep = 7;
  const HostArray<uint8_t> edgePoints, features;
  HostError error;
  GW_SetupLearnGeometricPattern_v2(&curves, edgePoints, &error);
  GW_AdvancedSetupLearnGeometricPattern_v2(edgePoints, Options{{11, 30}}, &error);
  GW_GHTLearnSetup first{};
  ASSERT_EQ(Priv_GetGHTLearnSetupDataFromString(edgePoints, &first, &error), 0);
  // The 7 came from the first call and has to survive the second, which changes another option.
  EXPECT_EQ(first.options.curveOptions.rowStep, 7);
  EXPECT_EQ(first.options.minimumAngle, 30);

  GW_SetupLearnGeometricPattern(&curves, features, &error);
  GW_AdvancedSetupLearnGeometricPattern(features, Options{{9, 5}}, &error);
  GW_GPMLearnSetup second{};
  ASSERT_EQ(Priv_GetGPMLearnSetupDataFromString(features, &second, &error), 0);
  EXPECT_EQ(second.options.curveOptions.rowStep, 7);
  EXPECT_EQ(second.options.option9, 5u);
}

TEST(GeometricSetups, MatchOptionsKeepTheirStoredForm) {
  const MatchRangeEntry range{OVRA_RANGE_ANGLE, -10, 10};
  MatchOptions saved(GPM_MatchSetupData({.flags = {1, 0, 1, {}, 0}, .ranges = {&range, 1}}), 3,
                     650);
  SetupBytes bytes = Lumeno::SaveToBytes(saved);
  // -10 to 10 is stored as two ranges of 8 bytes each, so 163 bytes in all.
  ASSERT_EQ(bytes.size(), 147u + 2 * 8);
  MatchOptions loaded = LoadSetup<MatchOptions>(bytes);
  EXPECT_EQ(loaded.mode, saved.mode);
  EXPECT_EQ(Lumeno::SaveToBytes(loaded), bytes);
  bytes[0] = 0;
  EXPECT_EQ(StatusOf([&] { LoadSetup<MatchOptions>(bytes); }), kBadMatchCount);
}

TEST(GeometricSetups, CombinedCurveOptionsServeBoth) {
  using Words = std::array<int32_t, kCurveOptionCount>;
  CurveOptions a{0, 75, 1, 20, 15, 9, 10, 1, 0}, b{0, 40, 1, 25, 7, 15, 12, 0, 1};
  CombineCurveOptions(a, b);
  // Words 3 and 5 come from `a`, and words 1, 4, 6, 7 and 8 from `b`, so neither wins as a whole.
  // Word 1 takes the smaller of 75 and 40, word 6 the larger of 10 and 12.
  EXPECT_EQ(std::bit_cast<Words>(a), (Words{0, 40, 1, 20, 7, 9, 12, 0, 1}));
  b.filterSize = 0;
  EXPECT_EQ(StatusOf([&] { CombineCurveOptions(a, b); }), kGeometricFilterSizesDiffer);
}

TEST(GeometricAngles, RangesLieOnTheCircle) {
  // The tolerance widens both ends, to -0.2 and 6.2. That is 6.4 wide, more than a turn of about
  // 6.28, so every angle lies inside.
  EXPECT_TRUE(AngleInRange(6.15f, 0, 6, 0.2f));
  EXPECT_TRUE(AngleInRange(-0.05f, 0, 1, 0.1f));
  // Both ends are the same direction, but the range is the full circle and not a single angle.
  EXPECT_TRUE(AngleInRange(3, 0, float(kTwoPi), 0));
  EXPECT_FALSE(AngleInRange(1.15f, 0, 1, 0.1f));
}

}  // namespace
