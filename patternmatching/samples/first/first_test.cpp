/*
 * Tests the first generation of pattern matching through its C and host functions. Trays are drawn
 * with parts at known poses, Learnt makes a template of such a part, Find searches with it, and
 * AreAt compares the matches with the poses. Refusals come as exceptions, which StatusOf turns
 * into a status. The last tests look at the stored bytes of templates, after a round trip through
 * files and with single values damaged.
 */
#include "frame/objects/match_records.h"
#include "gw.h"
#include "patternmatching/samples/first/search/search.h"
#include "platform/host/settings.h"
#include "testing/checks.h"
#include "testing/extra_info.h"
#include "testing/files.h"
#include "testing/found_parts.h"

using namespace PatternMatching::First;

namespace {

// For a tray of 340 x 230. The first and the last pose lie on either side of angle 0, which the
// ranges through zero rely on; the tests pick poses by index, so the order matters.
const std::vector<PartPose> kTurned = {{60.3, 58.6, 0.4},   {170.7, 62.2, 40.4},
                                       {280.2, 55.5, 93.7}, {62.5, 170.1, 181.3},
                                       {175, 166.8, 264.6}, {277.6, 172.4, 355.2}};

// The angle is read at a whole position: half a pixel on a ring of radius 21 is over a degree.
constexpr double kRingTolerance = 1.2;

TestImage Learnt(uint32_t mode, int width = 61, int height = 61) {
  TestImage pattern = PartTemplate(width, height);
  EXPECT_EQ(Outcome(ovraLearnPattern(pattern, mode)), kSuccess);
  return pattern;
}

// A failure is thrown.
Matches Find(const TestImage& image, const TestImage& pattern, uint32_t mode, int32_t count = 10,
             const std::vector<RotationAngleRange>& ranges = {},
             const Rect_struct* rect = nullptr) {
  // Takes its copy of `count` as the number wanted before the call below overwrites `count` with
  // the number found.
  const MatchPatternOptions_struct options{mode,  10, 1,  ranges.data(), int32_t(ranges.size()),
                                           count, 0,  800};
  const CallerResult<PatternMatchRecord> found(
      ovraMatchPattern(image, pattern, &options, rect, &count));
  ThrowIfError(Outcome(found != nullptr));
  return {found.get(), found.get() + count};
}

TEST(FirstGeneration, FindsShiftedPartsAndReportsTheirMiddlePixel) {
  const TestImage tray = TrayOfParts(240, 140, {{50.3, 60.8, 0}, {170.6, 75.1, 0}}, 2);
  EXPECT_TRUE(AreAt(Find(tray, Learnt(1), 1), {{50.3, 60.8, 0}, {170.6, 75.1, 0}}, 0.15));
  // The order is top, left, height, width: columns from 110 on, which leaves out the part at 50.3.
  const Rect_struct right{0, 110, 500, 500};
  const Matches even = Find(tray, Learnt(1, 56, 61), 1, 10, {}, &right);
  // An even width has no middle pixel, so the match names column 28 while the centre is 27.5:
  // 170.6 + 0.5 = 171.1. The corner is still reckoned from 170.6.
  EXPECT_TRUE(AreAt(even, {{171.1, 75.1, 0}}, 0.15));
  EXPECT_NEAR(even.at(0).corner[0].x, 170.6 - 27.5, 0.15);
}

// The tray has just the 61 rows of the template, so y = 30 is the one row possible; the pattern
// searched in itself leaves a single position.
TEST(FirstGeneration, ScansAWindowAsHighAsTheTemplate) {
  const TestImage pattern = Learnt(1);
  EXPECT_TRUE(AreAt(Find(TrayOfParts(200, 61, {{169, 30, 0}}), pattern, 1), {{169, 30, 0}}, 0.01));
  EXPECT_TRUE(AreAt(Find(pattern, pattern, 1), {{30, 30, 0}}, 0.01));
}

// The range 30 to 100 holds 40.4 and 93.7. The single angle 360 takes in 0.4 and 355.2, whereas
// the range 30 to 38 must not take in 40.4, although that is only 2.4 degrees beyond.
TEST(FirstGeneration, FindsTurnedPartsOnceAndSelectsThem) {
  const TestImage tray = TrayOfParts(340, 230, kTurned, 2), pattern = Learnt(2);
  EXPECT_TRUE(AreAt(Find(tray, pattern, 2), kTurned, kRingTolerance));
  EXPECT_TRUE(
      AreAt(Find(tray, pattern, 2, 10, {{30, 100}}), {kTurned[1], kTurned[2]}, kRingTolerance));
  // All three mean 350 to 10 degrees, which holds 0.4 and 355.2; angles below 0 and from 360 on
  // must wrap.
  for (const RotationAngleRange throughZero :
       {RotationAngleRange{-10, 10}, {350, 370}, {-370, -350}})
    EXPECT_TRUE(
        AreAt(Find(tray, pattern, 2, 10, {throughZero}), {kTurned[0], kTurned[5]}, kRingTolerance));
  // Single angles count for what lies near them, and do not open the other ranges.
  EXPECT_TRUE(AreAt(Find(tray, pattern, 2, 10, {{360, 360}, {181, 181}, {30, 38}}),
                    {kTurned[0], kTurned[3], kTurned[5]}, kRingTolerance));
  const Rect_struct lowerLeft{115, 0, 115, 120};
  EXPECT_TRUE(AreAt(Find(tray, pattern, 2, 10, {}, &lowerLeft), {kTurned[3]}, kRingTolerance));
}

TEST(FirstGeneration, ACopyScoresInFullHoweverItIsTurned) {
  const TestImage pattern = Learnt(2);
  for (const double degrees : {90, 180, 270}) {
    const Matches found = Find(TrayOfParts(101, 101, {{50, 50, degrees}}), pattern, 2);
    ASSERT_EQ(found.size(), 1u) << degrees;
    EXPECT_GT(found[0].score, 990) << degrees;
  }
}

// Each angle is 0.4 from a multiple of 90, twice the tolerance, so a result left at the whole
// angle fails.
TEST(FirstGeneration, RefinesAngleAndPositionOnEverySideOfTheCircle) {
  const TestImage pattern = Learnt(2);
  for (const double degrees : {0.4, 90.4, 179.6, 269.6, 359.6}) {
    const std::vector<PartPose> part{{50, 50, degrees}};
    EXPECT_TRUE(AreAt(Find(TrayOfParts(101, 101, part), pattern, 2), part, 0.2));
  }
}

// A sector spans 6 degrees. The range -400 to -380 is stored as 320 to 340, and 320 / 6 and 340 /
// 6 round down to 53 and 56: four sectors. A full turn sets all 60, a range with its ends swapped
// none.
TEST(FirstGeneration, SetupsHoldTheSectorsOfTheirRanges) {
  struct Case {
    RotationAngleRange given, stored;
    int firstSector, sectorCount;
  };
  for (const Case& c : {Case{{-30, 30}, {330, 30}, 54, 12}, Case{{30, 90}, {30, 90}, 5, 11},
                        Case{{-400, -380}, {320, 340}, 53, 4}, Case{{-360, 0}, {0, 0}, 0, 60},
                        Case{{15, 13}, {0, 0}, 0, 0}}) {
    const MatchSetup setup = SetupMatchPatternImpl(2, 300, 2, {&c.given, 1});
    EXPECT_EQ(setup.ranges[0].lower, c.stored.lower);
    EXPECT_EQ(setup.ranges[0].upper, c.stored.upper);
    for (int i = 0; i < 60; ++i)
      EXPECT_EQ(setup.sectors[(c.firstSector + i) % 60], i < c.sectorCount) << c.given.lower;
  }
}

TEST(FirstGeneration, RefusesWhatItCannotDo) {
  const TestImage tray = TrayOfParts(100, 100, {}), shifted = Learnt(4);
  const auto find = [&](const TestImage& pattern, uint32_t mode, RotationAngleRange range = {}) {
    return StatusOf([&] { Find(tray, pattern, mode, 1, {range}); });
  };
  EXPECT_EQ(find(shifted, 2), kRotationNotLearned);
  EXPECT_EQ(find(Learnt(2), 1), kShiftNotLearned);
  EXPECT_EQ(find(shifted, 3), kBadMatchMode);
  EXPECT_EQ(find(shifted, 1, {0, 1e30f}), kBadAngleRange);
  EXPECT_EQ(find(shifted, 1, {NAN, 0}), kBadAngleRange);
  EXPECT_EQ(find(Learnt(1, 101, 61), 1), kSizesDiffer);
  EXPECT_EQ(find(tray, 1), kNoPatternTemplate);
  EXPECT_EQ(Outcome(ovraLearnPattern(tray, 2)), kTemplateContrastTooLow);
  EXPECT_EQ(Outcome(ovraLearnPattern(TestImage(OVRA_IMAGE_U8, 7, 100), 1)), kTemplateTooSmall);
  EXPECT_EQ(Outcome(ovraLearnPattern(TestImage(OVRA_IMAGE_U16, 9, 9), 1)), kTypesDiffer);

  // This has to come last: the refused setup strips `shifted` of its template, as the check after
  // it shows.
  HostError error;
  GW_LearnPattern(shifted.ref(), HostArray<uint8_t>{4, 0, 0, 0}, &error);
  EXPECT_EQ(error.Take(), kBadLearnSetup);
  EXPECT_EQ(find(shifted, 1), kNoPatternTemplate);
}

TEST(FirstGeneration, TheHostLearnsAndMatchesWithSetups) {
  const TestImage tray = TrayOfParts(340, 230, kTurned), pattern = PartTemplate(61, 61);
  HostArray<uint8_t> learnSetup, matchSetup;
  HostError error;
  int32_t count = 0;
  GW_SetupLearnPattern(learnSetup, 0, &error);
  GW_LearnPattern(pattern.ref(), learnSetup, &error);
  // Host mode 1 searches for turned parts. Three parts lie between 0 and 100 degrees, but the one
  // at 0.4 is centred on x = 60.3, left of the rectangle's 110.
  GW_SetupMatchPattern(matchSetup, 1, 10, 1, HostArray<RotationAngleRange>{{0, 100}}, &error);
  GW_MatchPattern(tray.ref(), HostArray<int32_t>{340, 0, 110, 230}, pattern.ref(), matchSetup, 6,
                  800, nullptr, &count, &error);
  EXPECT_EQ(error.Take(), kSuccess);
  EXPECT_EQ(count, 2);
}

// The coarse scan sees 21 equal parts. Painting the edge samples of the first 20 spoils them for
// the later steps only, so the last, intact part is found just when more than 20 candidates are
// followed up, which the old setting prevents.
TEST(FirstGeneration, TheOldSettingFollowsOnlyTwentyCandidates) {
  constexpr int kPitch = 105, kDecoys = 20;  // every part lies on the coarse grid
  std::vector<PartPose> parts;
  for (int i = 0; i <= kDecoys; ++i) parts.push_back({30.0 + kPitch * i, 30, 0});
  const TestImage tray = TrayOfParts(kPitch * (kDecoys + 1), 61, parts), pattern = Learnt(1);
  EXPECT_EQ(Find(tray, pattern, 1, kDecoys + 1).size(), kDecoys + 1);
  // The decoys differ only at samples that the coarse scan leaves out.
  const ShiftSampleSet set = GetFirstGenerationTemplate(pattern)->shift;
  // The template's corner lies at column 105 * i of the tray, 30 before the centre of part i, so
  // template points serve as tray points.
  for (const auto [x, y] : std::span(set.points).subspan(set.regionCount, set.edgeCount)) {
    for (int i = 0; i < kDecoys; ++i) WritablePixelsOf<PixelU8>(tray)(x + kPitch * i, y) = 255;
  }
  EXPECT_TRUE(AreAt(Find(tray, pattern, 1, 1), {parts.back()}));

  const TestFolder folder;
  (folder / "settings").Write("Other=5\nUseLumeno50PMShift=1\r\n");
  SetSettingsPath((folder / "settings").path);
  EXPECT_EQ(ReadSetting("UseLumeno50PMShift"), 1);
  // A key that is only the beginning of another must not match.
  EXPECT_EQ(ReadSetting("Use"), 0);
  EXPECT_FALSE(AreAt(Find(tray, pattern, 1, 1), {parts.back()}));
  // Later tests would otherwise search with the old setting.
  SetSettingsPath(kSettingsPath);
}

std::vector<uint8_t> StoredBytes(const TestImage& pattern) {
  return Lumeno::SaveToBytes(
      const_cast<SampledPatternTemplate&>(*GetFirstGenerationTemplate(pattern)));
}

TEST(FirstGeneration, TemplatesSurviveBothKindsOfFile) {
  const TestFolder folder;
  const TestImage tray = TrayOfParts(340, 230, kTurned, 2);
  for (const uint32_t mode : {1, 2}) {
    const TestImage pattern = Learnt(mode, 61, 56), loaded, read;
    ASSERT_TRUE(ovraSavePattern(pattern, folder / "a") && ovraLoadPattern(loaded, folder / "a"));
    ASSERT_TRUE(ovraWriteLumenoFile(pattern, folder / "b", nullptr) &&
                ovraReadLumenoFile(read, folder / "b", nullptr, nullptr));
    const Matches expected = Find(tray, pattern, mode);
    for (const TestImage* copy : {&loaded, &read}) {
      EXPECT_EQ(StoredBytes(*copy), StoredBytes(pattern));
      EXPECT_EQ(BitsOf(Find(tray, *copy, mode)), BitsOf(expected));
      EXPECT_EQ(GetFirstGenerationTemplate(*copy)->rotation == nullptr, mode == 1);
    }
  }
  EXPECT_EQ(Outcome(ovraSavePattern(tray, folder / "c")), kNoPatternTemplate);
  // File b holds the template of mode 2 from the last turn of the loop, so a load that failed
  // halfway would show against the untouched twin.
  const TestImage pattern = Learnt(1), same = Learnt(1);
  EXPECT_EQ(Outcome(ovraLoadPattern(pattern, folder / "b")), kNoPatternTemplate);
  EXPECT_TRUE(SamePixels(pattern, same));
  EXPECT_EQ(StoredBytes(pattern), StoredBytes(same));
}

TEST(FirstGeneration, DamagedTemplatesAreRefused) {
  struct Case {
    size_t offset;
    int32_t value;
    Status expected;
  };
  constexpr size_t kSide = 57, kFirstRowStart = 1'356'240 + 2 * kSide * kSide;
  // Mode 0 stores both the shift and the rotation part, and the cases below damage values in each.
  const std::vector<uint8_t> sound = StoredBytes(Learnt(0, kSide, kSide));
  // The first case changes a value to another valid one; it shows that patching as such is not
  // what gets refused.
  for (const auto& [offset, value, expected] :
       std::initializer_list<Case>{{8, 1, kSuccess},
                                   {12, 4, kPatternBadLearnMode},
                                   {32, 10, kPatternBadHeader},
                                   {64, -1, kPatternBadShiftData},
                                   {76, 0, kPatternBadShiftData},
                                   {3'572, kSide, kPatternBadShiftData},
                                   {7'232, 40, kPatternBadShiftRefinement},
                                   {7'252, INT32_MAX, kDataEndEarly},
                                   {7'376, 5'000, kPatternBadRotationData},
                                   {8'488, -90, kPatternBadRotationData},
                                   {1'323'708, 900, kPatternBadRotationRefinement},
                                   {1'350'472, 0, kPatternBadRotationRefinement},
                                   {kFirstRowStart, -5, kPatternBadShiftRefinement}}) {
    std::vector<uint8_t> bytes = sound;
    // Copied bytewise, since an offset need not be a multiple of 4: kFirstRowStart is 1362738.
    std::memcpy(&bytes[offset], &value, sizeof value);
    SampledPatternTemplate loaded;
    EXPECT_EQ(StatusOf([&] { Lumeno::LoadFromBytes(bytes, loaded); }), expected) << offset;
  }
}

}  // namespace
