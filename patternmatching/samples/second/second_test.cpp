/*
 * Tests learning, matching, refinement and storage of sample tables through the C interface and
 * the host's entry points. Most searches run on drawn trays whose parts have known poses, and the
 * poses found are compared with these. LearntPart supplies a learnt template, TrayFor a scene, and
 * a Query the options that Find and Refine pass on. These helpers throw when a call fails, so
 * tests that expect a refusal go through StatusOf or Outcome. Further tests read setups byte by
 * byte or feed odd sizes and damaged data, with fixed random seeds.
 */
#include <thread>

#include "gw.h"
#include "patternmatching/samples/second/store/learnt_record.h"
#include "platform/services/attachments/stored_attachments.h"
#include "platform/services/regions/roi_shapes.h"
#include "testing/files.h"
#include "testing/found_parts.h"
#include "testing/pattern_templates.h"
#include "testing/point_checks.h"
#include "testing/regions.h"

using namespace PatternMatching;

namespace {

using Matches = std::vector<PatternMatchRecord>;
using HostOptionList = HostArray<AdvancedSetupDataOption_struct>;

constexpr int kShifted = 0;  // in place of a search level
constexpr LearnPatternRotationOptions kAllLevels{3, 0, 0, 0, 6, 0, 0, 1, 0, 0};

// Two rows of three parts. The first angle, 359.6, lies just below a full turn, so results on both
// sides of 0 come into play.
const std::vector<PartPose> kTurned = {{60.3, 60.6, 359.6}, {156.5, 58.2, 44.4},
                                       {252.9, 61.5, 97.3}, {59.4, 158.3, 180.7},
                                       {157, 160.5, 243.2}, {254.2, 159.1, 301.5}};

std::vector<PartPose> PartsFor(int level) {
  std::vector<PartPose> parts = kTurned;
  // The comparison counts as 0 or 1: the shifted search gets the same places with all angles at 0.
  for (PartPose& part : parts) part.degrees *= level != kShifted;
  return parts;
}

TestImage TrayFor(int level, uint32_t type = OVRA_IMAGE_U8) {
  return TrayOfParts(320, 220, PartsFor(level), 3, type);
}

Status LearnSamples(GRImage_struct* image, const GRImage_struct* mask = nullptr,
                    const LearnPatternRotationOptions& rotation = kAllLevels) {
  const LearnPatternAdvancedOptions options{nullptr, &rotation};
  return Outcome(ovraLearnPattern3(image, 0, &options, mask));
}

TestImage LearntPart(uint32_t type = OVRA_IMAGE_U8, const GRImage_struct* mask = nullptr) {
  TestImage pattern = PartTemplate(56, 59, type);
  ThrowIfError(LearnSamples(pattern, mask));
  return pattern;
}

struct Query {
  int level;
  std::vector<RotationAngleRange> ranges = {};
  const ROI_struct* roi = nullptr;
  int32_t count = 10, contrast = 10;
  float minimumScore = 850;
  // Takes the level given above as its default. A query that sets this member itself has to repeat
  // the level.
  MatchPatternAdvancedOptions_struct advanced{0, 0, 0, 0, 0, level, 0};

  // The result points into `ranges`, so a query with ranges must outlive it. Query{2}.options()
  // works on a temporary because it has none.
  MatchPatternOptions_struct options() const {
    return {level == kShifted ? OVRA_MATCH_SHIFTED : OVRA_MATCH_TURNED,
            contrast,
            1,
            ranges.data(),
            int32_t(ranges.size()),
            count,
            0,
            minimumScore};
  }
};

// The count is a reference for a reason: the call that fills it is the other argument, and the
// order in which arguments are evaluated is not fixed. It is read in the body, when both are done.
Matches Taken(PatternMatchRecord* records, const int32_t& count) {
  // Takes the records over before the check, so that they are released if it throws. The returned
  // vector is a copy.
  const CallerResult<PatternMatchRecord> owner(records);
  ThrowIfError(Outcome(records));
  return {records, records + count};
}

Matches Find(const GRImage_struct* image, const GRImage_struct* pattern, const Query& query) {
  const MatchPatternOptions_struct options = query.options();
  int32_t count;
  return Taken(ovraMatchPattern3(image, pattern, &options, &query.advanced, query.roi, &count),
               count);
}

// A region in the query has no effect here, since ovraRefineMatches takes none.
Matches Refine(const GRImage_struct* image, const GRImage_struct* pattern, const Matches& rough,
               const Query& query) {
  const MatchPatternOptions_struct options = query.options();
  int32_t count;
  return Taken(ovraRefineMatches(image, pattern, rough.data(), int32_t(rough.size()), &options,
                                 &query.advanced, &count),
               count);
}

TEST(SampleMatching, FindsAndRefinesEveryPartOnATray) {
  for (const uint32_t type : {OVRA_IMAGE_U8, OVRA_IMAGE_I16, OVRA_IMAGE_U16}) {
    const TestImage pattern = LearntPart(type);
    for (const int level : {kShifted, 1, 2, 3}) {
      const TestImage tray = TrayFor(level, type);
      EXPECT_TRUE(AreAt(Find(tray, pattern, {level}), PartsFor(level))) << type << ' ' << level;
      const auto [x, y, degrees, mirrored] = PartsFor(level)[2];
      // Starts 1.5 pixels off and, for the turned levels, 2 degrees off. The score of 500 is made
      // up; the refined record must have one of its own, above 980.
      const PatternMatchRecord rough{
          {float(x + 1.2), float(y - 0.9)}, float(degrees + 2 * (level != kShifted)), 1, 500, {}};
      const Matches refined = Refine(tray, pattern, {rough}, {level});
      EXPECT_TRUE(AreAt(refined, {{x, y, degrees}}, 0.1));
      EXPECT_GT(refined.at(0).score, 980);
    }
  }
}

TEST(SampleMatching, TurnedCopiesLieOnTheirPixelsWithoutSubpixelSteps) {
  // With 61 pixels on each side, the centre is a whole pixel, so quarter turns put pixels on
  // pixels and no fraction is left to find.
  const TestImage pattern = PartTemplate(61, 61);
  ThrowIfError(LearnSamples(pattern));
  MatchPatternOptions_struct options = Query{2}.options();
  // Without the subpixel steps, the earlier stages alone must come within 0.1 of the true
  // position.
  options.subpixel = 0;
  for (const double degrees : {0, 90, 180, 270}) {
    const std::vector<PartPose> copy = {{50, 50, degrees}};
    int32_t count;
    const Matches found = Taken(
        ovraMatchPattern2(TrayOfParts(101, 101, copy), pattern, &options, nullptr, nullptr, &count),
        count);
    ASSERT_EQ(found.size(), 1u) << degrees;
    EXPECT_THAT(found[0].position, NearPoint({50, 50}, 0.1f)) << degrees;
  }
}

TEST(SampleMatching, RangesAndRegionsSelectTheirParts) {
  const TestImage pattern = LearntPart();
  // Holds the centres of parts 4 and 5. It reaches to 400, beyond the tray's width of 320, so the
  // region must also be cut to the image.
  const AutoROI lowerRight = RegionOf({{OVRA_CONTOUR_RECT, {108, 111, 400, 220}}});
  const AutoROI slanted =
      RegionOf({{OVRA_CONTOUR_ROTATED_RECT, {90, 85, 200, 205, AngleWord(30)}}});
  for (const int level : {kShifted, 1, 2, 3}) {
    const TestImage tray = TrayFor(level);
    const std::vector<PartPose> parts = PartsFor(level);
    const auto selects = [&](Query query, std::vector<PartPose> expected) {
      EXPECT_TRUE(AreAt(Find(tray, pattern, query), expected)) << level;
    };
    selects({level, {}, lowerRight}, {parts[4], parts[5]});
    selects({level, {}, slanted}, {parts[4]});
    // A least contrast of 0 lets all the parts through, and one of 200 none.
    selects({.level = level, .contrast = 0}, parts);
    selects({.level = level, .contrast = 200}, {});
    // Angle ranges concern the turned search alone.
    if (level == kShifted) continue;
    // Bounds may lie outside one turn: -20 to 20 holds 359.6, which is -0.4, and 450 to 470 means
    // 90 to 110 and holds 97.3.
    selects({level, {{-20, 20}, {450, 470}}}, {parts[0], parts[2]});
    selects({level, {{280, 360}}}, {parts[0], parts[5]});
    // Single angles count for what lies near them, and do not open the other ranges.
    selects({level, {{360, 360}, {98, 98}, {180, 180}, {244, 244}}},
            {parts[0], parts[2], parts[3], parts[4]});
    // The range that ends at 236 misses part 4, at 243.2, so the single angle alone finds a part.
    selects({level, {{97, 97}, {230, 236}}}, {parts[2]});
  }
}

// The part lies 2 degrees outside, so that no step may turn the pose found at the bound.
TEST(SampleMatching, ARangeHoldsItsBounds) {
  const TestImage pattern = LearntPart();
  for (const auto& [range, bound] :
       {std::pair{RotationAngleRange{120, 140}, 120}, {{280, 300}, 300}}) {
    // The part stands at 118 degrees for the range from 120 and at 302 for the one up to 300.
    const double outside = bound + (bound == range.lower ? -2 : 2);
    const Matches matches =
        Find(TrayOfParts(100, 100, {{50, 50, outside}}), pattern, {.level = 1, .ranges = {range}});
    ASSERT_EQ(matches.size(), 1u) << bound;
    // Compared exactly: an angle that had been refined even slightly past the bound would fail.
    EXPECT_EQ(matches[0].rotation, bound);
  }
}

TEST(SampleMatching, RangesChooseAmongTheAnglesOfASymmetricPart) {
  const auto symmetric = [](int width, int height, std::vector<PartPose> parts) {
    // Loops over a copy, because push_back may move the elements of the vector it appends to.
    for (const PartPose part : std::vector(parts))
      parts.push_back({part.x, part.y, part.degrees + 180});
    return TrayOfParts(width, height, parts, 3);
  };
  const TestImage pattern = symmetric(57, 59, {{28, 29, 0}});
  ASSERT_EQ(LearnSamples(pattern), kSuccess);
  std::vector<PartPose> parts = kTurned;
  // Brings the angles between 10 and 50 degrees, inside the range of 0 to 60. The twin of each
  // pose, half a turn on, lies between 190 and 230 and must not be reported.
  for (PartPose& part : parts) part.degrees = 10 + part.degrees / 9;
  const TestImage tray = symmetric(320, 220, parts);
  for (const int level : {1, 2, 3})
    EXPECT_TRUE(AreAt(Find(tray, pattern, {level, {{0, 60}}}), parts, 0.3)) << level;
}

TEST(SampleMatching, MaskedPixelsCostNoScoreAndFewFeaturesNoMatch) {
  // Set pixels are left out of learning: the columns from 27 and the rows from 36.
  const TestImage mask =
      GeneratedImage<PixelU8>(56, 59, [](int x, int y) { return x > 26 && y > 35; });
  // The tray is as large as the template, which leaves one position to find.
  const TestImage tray = TrayOfParts(56, 59, {{27.5, 29, 0}});
  // Paints the columns 30 to 55 and the rows 39 to 58 white. The patch lies wholly under the mask,
  // 3 pixels from its inner edges, so the masked template scores above 995, while the unmasked one
  // falls below the 850 that Find asks for.
  for (int y = 39; y < 59; ++y) std::fill_n(&tray.at<PixelU8>(30, y), 26, 255);
  EXPECT_GT(Find(tray, LearntPart(OVRA_IMAGE_U8, mask), {kShifted}).at(0).score, 995);
  EXPECT_TRUE(Find(tray, LearntPart(), {kShifted}).empty());

  const TestImage sparse = PartTemplate(56, 59);
  // With just 36 points for the subpixel steps, all parts must still be found, within a wider
  // tolerance of 0.2.
  const LearnPatternShiftOptions shift{0, 0, 0, 0, 0, /*subpixelCount=*/36, 0};
  const LearnPatternAdvancedOptions options{&shift, nullptr};
  ASSERT_TRUE(ovraLearnPattern2(sparse, OVRA_MATCH_SHIFTED, &options));
  EXPECT_TRUE(AreAt(Find(TrayFor(kShifted), sparse, {kShifted}), PartsFor(kShifted), 0.2));
}

TEST(SampleMatching, OneLearningServesAllAlgorithmsWithOffsetsAndDefectMaps) {
  const TestImage pattern = PartTemplate(56, 59), read,
                  tray = TrayOfParts(120, 100, {{60.5, 50, 90}});
  tray.at<PixelU8>(61, 61) = 100;
  // The offsets of 4 and 5 return in the expected pose. On a part turned by 90 degrees, 4 pixels
  // along x point upwards, so y is 50 - 4 = 46, and the angle is 90 + 5 = 95.
  const OptionList offsets{{10, 4}, {12, 5}, {102, 4}, {104, 5}};
  ASSERT_EQ(Learn(pattern, OVRA_LEARN_ALL, {80, 100}, offsets), kSuccess);
  const TestFolder folder;
  ASSERT_TRUE(ovraWriteLumenoFile(pattern, folder / "part.png", nullptr));
  // The searches below use the copy read from the file, so the learnt data of all three algorithms
  // has to survive storage.
  ASSERT_TRUE(ovraReadLumenoFile(read, folder / "part.png", nullptr, nullptr));
  // Algorithm 1 comes last and is the one that sets option 200, right before the defect map is
  // asked of the tray.
  for (const uint32_t algorithm : {3, 2, 1}) {
    const PatternQuery query{algorithm, 1,
                             800,       {{0, 360}},
                             nullptr,   {{1, 1}, {103, 1}, {200, algorithm == 1 ? 1.0 : 0}}};
    EXPECT_TRUE(AreAt(FindPattern(tray, read, query), {{60.5, 46, 95}})) << algorithm;
  }
  const TestImage map(OVRA_IMAGE_FLOAT);
  GRImage_struct* maps[] = {map};
  ASSERT_EQ(Outcome(ovraCalculateDefectMap(tray, 1, maps, 1)), kSuccess);
  const std::vector<float> defects = AllPixels<PixelFloat32>(map);
  const auto worst = int(std::ranges::max_element(defects) - defects.begin());
  // The altered pixel lies 0.5 right of and 11 below the part's centre. Turned back by 90 degrees,
  // that is 11 left of and 0.5 below the template's centre at (27.5, 29).
  EXPECT_NEAR(worst % 56, 27.5 - 11, 0.5);
  EXPECT_NEAR(worst / 56, 29.5, 0.5);

  const AdvancedSetupDataOption_struct halfPixels{0, 3};
  // The preset is stored with the pattern and acts on a search that does not mention it: the
  // centre at 60.5 comes back as 61.
  ASSERT_TRUE(ovraSetPresetMatchOptions(pattern, OVRA_PRESETS_APPLY, &halfPixels, 1));
  EXPECT_EQ(Find(tray, pattern, {2}).at(0).position.x, 61);
}

TEST(SampleMatchingThreads, FilesAndCoresGiveTheSameBits) {
  const TestImage mask = GeneratedImage<PixelU8>(56, 59, [](int x, int y) { return x + y < 20; });
  for (const uint32_t type : {OVRA_IMAGE_U8, OVRA_IMAGE_I16}) {
    const TestImage pattern = LearntPart(type, type == OVRA_IMAGE_U8 ? nullptr : mask.get()), read;
    const TestFolder folder;
    ASSERT_TRUE(ovraWriteLumenoFile(pattern, folder / "part.png", nullptr));
    ASSERT_TRUE(ovraReadLumenoFile(read, folder / "part.png", nullptr, nullptr));
    for (const int level : {kShifted, 1, 2, 3}) {
      const TestImage tray = TrayFor(level, type);
      const auto bits = [&](const TestImage& learnt) {
        // A minimum score of 0 brings weak matches into the comparison too.
        return BitsOf(Find(tray, learnt, {.level = level, .minimumScore = 0}));
      };
      // The temporary lives to the end of the statement, so the limit to one core holds while the
      // right side of the comma runs, and is gone afterwards.
      const std::string expected = (ScopedCores(1), bits(pattern));
      // Two threads search with the same template at once. The thread joins at the end of each
      // round, before the tray and the expected bits it refers to are destroyed.
      const std::jthread other([&] { EXPECT_EQ(bits(read), expected); });
      EXPECT_EQ(bits(read), expected);
    }
  }
}

TEST(SampleLearning, TablesHaveTheirSizesAndTheFineAnglesTheirOrder) {
  const TestImage image = PartTemplate(56, 59);
  // The coarse step of 90 degrees gives the 4 rows of level 1, and the fine step of 45 the 8
  // angles below.
  ASSERT_EQ(LearnSamples(image, nullptr, {1, 0, 40, 0, 90, 0, 0, 45, 0, 0.1}), kSuccess);
  const auto record = GetPatternTemplateDescriptors(image).learntRecord;
  const RotationTemplateData2& part = *record->rotation;
  std::vector<float> angles;
  for (const SampleRow& row : part.angles.rows) angles.push_back(row.angle);
  // The order matters as much as the values: a thinned search takes the first rows, here 225, 135,
  // 315 and 0 at a thinning of 2.
  EXPECT_EQ(angles, (std::vector<float>{225, 135, 315, 0, 180, 90, 270, 45}));
  EXPECT_EQ(std::tuple(part.highestLevel(), part.level1.rows.size(), part.level1.points.size(),
                       part.fine.unturned.points.size(), part.features.points.size(),
                       record->shift->features.points.size()),
            std::tuple(1, 4, 36, 96, 360, 240));
}

TEST(SampleMatching, RefusesWhatItCannotServe) {
  const TestImage plain = PartTemplate(56, 59),
                  covered = GeneratedImage<PixelU8>(
                      56, 59, [](int x, int y) { return std::hypot(x - 27.5, y - 29) < 27; });
  EXPECT_EQ(LearnSamples(TestImage(OVRA_IMAGE_U8, 20, 20)), kTemplateContrastTooLow);
  // The mask covers a disc about the centre and leaves the corners. The same mask fails for
  // another reason when the learning is left to its defaults.
  EXPECT_EQ(LearnSamples(plain, covered), kPatternNoDistinctiveRing);
  EXPECT_EQ(Outcome(ovraLearnPattern3(plain, 0, nullptr, covered)), kTemplateContrastTooLow);
  EXPECT_EQ(LearnSamples(plain, TestImage(OVRA_IMAGE_U8, 55, 59)), kMaskSizeDiffers);
  EXPECT_EQ(LearnSamples(TestImage(OVRA_IMAGE_FLOAT, 20, 20)), kTypesDiffer);
  EXPECT_EQ(LearnSamples(Waves<PixelU8>(7, 40)), kBadLearnSetup);
  // A coarse step of 7 degrees does not divide the circle evenly, unlike the 6 of kAllLevels.
  EXPECT_EQ(LearnSamples(plain, nullptr, {2, 0, 0, 0, 7, 0, 0, 1, 0, 0}), kBadLearnSetup);

  // Learns on copies, so that `plain` stays without a template and can serve as the unlearnt
  // pattern below.
  const TestImage shifted = plain, turned = plain;
  ASSERT_TRUE(ovraLearnPattern2(shifted, OVRA_MATCH_SHIFTED, nullptr));
  ASSERT_TRUE(ovraLearnPattern2(turned, OVRA_MATCH_TURNED, nullptr));
  const auto outcome = [&](const TestImage& pattern, Query query) {
    return StatusOf([&] { Find(plain, pattern, query); });
  };
  // Also shows that the refused learnings above left no template behind.
  EXPECT_EQ(outcome(plain, {kShifted}), kNoPatternTemplate);
  EXPECT_EQ(outcome(shifted, {2}), kRotationNotLearned);
  EXPECT_EQ(outcome(turned, {kShifted}), kShiftNotLearned);
  EXPECT_EQ(outcome(turned, {3}), kPatternLevelNotLearned);
  EXPECT_EQ(outcome(turned, {2, {{0, NAN}}}), kBadAngleRange);
  // A huge but finite angle is accepted, in contrast to NaN.
  EXPECT_EQ(outcome(turned, {2, {{1e30f, 1e30f}}}), kSuccess);
  EXPECT_EQ(outcome(turned, {2, std::vector<RotationAngleRange>(61)}), kBadMatchSetup);
  EXPECT_EQ(outcome(turned, {.level = 2, .advanced = {0, 0, 0, 0, 0, 2, 8}}), kBadMatchSetup);

  MatchPatternOptions_struct options = Query{kShifted}.options();
  const Rect_struct negative{0, 0, -1, 9};
  EXPECT_EQ(Outcome(ovraMatchPattern2(plain, shifted, &options, nullptr, &negative, nullptr)),
            kBadRectangle);
  options.matchFactor = 5;
  EXPECT_EQ(Outcome(ovraMatchPattern2(plain, shifted, &options, nullptr, nullptr, nullptr)),
            kPatternBadMatchFactor);
}

// Passes if the search or refinement is refused with a status, or if the matches have scores from
// 0 to 1000 and angles from 0 to below 360. The status itself does not matter.
void ExpectSoundOrRefused(const TestImage& image, const TestImage& pattern, const Query& query) {
  (void)StatusOf([&] {
    Matches matches = Find(image, pattern, query);
    for (const PatternMatchRecord& match : matches)
      EXPECT_TRUE(match.score >= 0 && match.score <= 1000 && match.rotation >= 0 &&
                  match.rotation < 360);
    // A record of NaN, infinity and a far position joins the real ones, as the caller of a
    // refinement may pass any numbers.
    matches.push_back({{NAN, 1e30f}, INFINITY, 0, NAN, {}});
    Refine(image, pattern, matches, query);
  });
}

TEST(SampleMatching, AwkwardSizesMasksAndRegionsAreHarmless) {
  // A fixed seed gives the same sequence of numbers in each run, so that a failure can be
  // repeated.
  std::mt19937 random(3);
  const auto any = [&](std::initializer_list<int> choices) {
    return choices.begin()[random() % choices.size()];
  };
  for (int round = 0; round < 100; ++round) {
    const auto picture = [&](int width, int height) {
      // Draws one number for each picture, not for each pixel; it shifts the waves by 0 to 8
      // pixels.
      return GeneratedImage<PixelU8>(width, height, [&, seed = random()](int x, int y) {
        return int(3 * WaveAt(x + seed % 9, y, 1)) * 100;
      });
    };
    const TestImage pattern = picture(any({8, 9, 18, 33}), any({8, 17, 30}));
    // Includes an image without columns and ones smaller than the pattern.
    const TestImage image = picture(any({0, 1, 18, 33, 70}), any({1, 17, 30, 50}));
    // `masked` is a percentage: none of the pixels in half of the draws, otherwise about 1 or 50
    // in a hundred.
    const TestImage mask = GeneratedImage<PixelU8>(
        pattern->width, pattern->height,
        [&, masked = any({0, 0, 1, 50})](int, int) { return int(random() % 100) < masked; });
    (void)LearnSamples(
        pattern, mask,
        {any({1, 3}), 0, any({0, 1, 7}), 0, 180, any({0, 1}), 0, any({10, 180}), any({0, 1}), 0});
    // The largest choice makes the region's width, from -far to far, 2147483646, which just fits
    // in 32 bits.
    const int far = any({9, 60, INT32_MAX / 2});
    const AutoROI roi = RegionOf(
        {{OVRA_CONTOUR_ROTATED_RECT, {any({-far, 4}), 2, far, 40, AngleWord(round * 15)}}});
    for (const int level : {kShifted, 1, 2, 3})
      ExpectSoundOrRefused(
          image, pattern,
          {level, {}, round % 3 ? nullptr : roi.get(), any({-1, 3, INT32_MAX}), any({0, 1}), 0});
  }
}

TEST(StoredSamples, DamagedBytesAreRefusedOrHarmless) {
  const auto picture = [](int width, int height) {
    return GeneratedImage<PixelU8>(width, height,
                                   [](int x, int y) { return int(3 * WaveAt(x, y, 1)) * 100; });
  };
  // `target` is copied before the learning, so what it holds later comes from the stored bytes.
  const TestImage image = picture(14, 13), target = image, scene = picture(20, 18);
  const LearnPatternShiftOptions shift{3, 6, 0, 2, 0, 4, 0};
  const LearnPatternRotationOptions rotation{3, 0, 2, 0, 120, 1, 0, 90, 4, 0};
  const LearnPatternAdvancedOptions options{&shift, &rotation};
  ASSERT_TRUE(ovraLearnPattern3(image, 0, &options, TestImage(OVRA_IMAGE_U8, 14, 13)));
  StoredAttachments stored, again;
  ASSERT_EQ(SaveAttachments(image, &stored), kSuccess);
  ASSERT_EQ(LoadAttachments(target, stored), kSuccess);
  ASSERT_EQ(SaveAttachments(target, &again), kSuccess);
  // Saving what was loaded must give the same bytes, which shows that loading loses nothing.
  EXPECT_TRUE(again.objects == stored.objects);

  constexpr size_t kDense = 3500;  // the bytes before the long lists of turned points
  std::mt19937 random(1);
  // Steps of 1 to 3 bytes through the dense part and of 1 to 60 after it keep the number of trials
  // small.
  for (size_t i = 16; i < stored.objects[0].size(); i += 1 + random() % (i < kDense ? 3 : 60)) {
    StoredAttachments damaged = stored;
    // The remainder is taken before the shift, so exactly one of the byte's 8 bits flips.
    damaged.objects[0][i] ^= uint8_t(1 << random() % 8);
    // A flipped bit may go unnoticed, for example in a sample's value. The loaded template must
    // then still search without harm.
    if (LoadAttachments(target, damaged) == kSuccess)
      ExpectSoundOrRefused(scene, target, {.level = int(random() % 4), .minimumScore = 0});
    // A record that is cut short, at whatever byte, must be refused.
    damaged.objects[0] = {stored.objects[0].begin(), stored.objects[0].begin() + i};
    ASSERT_NE(LoadAttachments(target, damaged), kSuccess) << i;
  }
  // The record belongs to an image of 14 by 13 pixels and does not fit one of 13 by 13.
  EXPECT_EQ(LoadAttachments(picture(13, 13), stored), kPatternBadHeader);
}

template <class T>
T At(const HostArray<uint8_t>& bytes, size_t offset) {
  // Copies the bytes, because offsets such as 20 are not aligned for a double. The call of at()
  // throws if the offset lies past the end.
  T value;
  std::memcpy(&value, &bytes.elements().at(offset), sizeof value);
  return value;
}

TEST(SampleSetups, LearnOptionsLandInTheirBytes) {
  HostArray<uint8_t> setup;
  HostError error;
  // Option 0 lands at byte 8 as a whole number, for which 5.9 is cut to 5.
  GW_AdvancedSetupLearnPattern2(setup, HostOptionList{{0, 5.9}, {6, 0.25}}, nullptr, &error);
  EXPECT_EQ(setup.elements().size(), 256u);
  EXPECT_EQ(std::tuple(At<int>(setup, 0), At<int>(setup, 8), At<double>(setup, 48)),
            std::tuple(1, 5, 0.25));
  GW_AdvancedSetupLearnPattern2_Private(setup, nullptr, HostOptionList{{7, 2}, {10, 0}}, &error);
  EXPECT_EQ(std::tuple(At<int>(setup, 0), At<int>(setup, 168), At<int>(setup, 184)),
            std::tuple(0, 2, 0));
  LearnSetup2 shown;
  ASSERT_EQ(Priv_GPMLSDFS(setup, &shown, &error), 0);
  EXPECT_EQ(shown.rotation.given.fineAngleStep, 2);

  // The public function refuses the option 10 that the private one took above. A refusal also
  // empties the setup, which the next learning then receives.
  GW_AdvancedSetupLearnPattern2(setup, nullptr, HostOptionList{{10, 0}}, &error);
  EXPECT_EQ(error.Take(), kBadLearnSetup);
  EXPECT_TRUE(setup.elements().empty());
  GW_LearnPattern2(Waves<PixelU8>(7, 40).ref(), setup, &error);
  EXPECT_EQ(error.Take(), kTemplateTooSmall);
}

// As runs: "0-1 58-59 ".
std::string Marked(const auto& flags) {
  std::string text;
  // At i = 0 the index before wraps around to the largest size_t, which the comparison with the
  // size turns into an unset flag.
  const auto isSet = [&](size_t i) { return i < std::size(flags) && flags[i]; };
  for (size_t i = 0; i < std::size(flags); ++i) {
    if (isSet(i) && !isSet(i - 1)) text += std::to_string(i) + '-';
    if (isSet(i) && !isSet(i + 1)) text += std::to_string(i) + ' ';
  }
  return text;
}

TEST(SampleSetups, MatchRangesAndOptionsLandInTheirBytes) {
  HostArray<uint8_t> setup;
  HostError error;
  // Sectors of 6 degrees first, then single degrees. The range from 10.5 to 20.5 is rounded to 11
  // to 21, which lie in the sectors 11 / 6 = 1 to 21 / 6 = 3. Ranges that fall mark nothing.
  const std::pair<RotationAngleRange, const char*> cases[] = {
      {{-10, 10}, "0-1 58-59 0-10 350-359 "},
      {{10.5, 20.5}, "1-3 11-21 "},
      {{400, 420}, "6-10 40-60 "},
      {{0, 360}, "0-59 0-359 "},
      {{350, 10}, ""},
      {{15, 13}, ""},
      {{355, 359.5}, "59-59 355-359 "}};
  for (const auto& [range, marked] : cases) {
    GW_SetupMatchPattern2(setup, 1, 300, 2, HostArray<RotationAngleRange>{range}, &error);
    GW_MatchSetup2 shown;
    ASSERT_EQ(Priv_GPMMSDFS(setup, &shown, &error), 0);
    EXPECT_EQ(Marked(shown.sectors) + Marked(shown.degrees), marked);
    const float span = range.upper - range.lower;
    // The comparison counts as 0 or 1: full circles and falling ranges are not stored as a range.
    EXPECT_EQ(shown.rangeCount, span >= 0 && span < 360);
  }
  GW_AdvancedSetupMatchPattern2(setup, HostOptionList{{3, 0.5}, {7, 1}}, nullptr, &error);
  EXPECT_EQ(setup.elements().size(), 1088u);
  // The setup still comes from the last case of the loop, so byte 252 holds its upper bound of
  // 359.5. The contrast of 300 asked for there arrives as 255.
  EXPECT_EQ(std::tuple(At<double>(setup, 20), At<int>(setup, 104), At<int>(setup, 108),
                       At<int>(setup, 112), At<int>(setup, 116), At<float>(setup, 252)),
            std::tuple(0.5, 1, 1, 255, 0, 359.5));
  GW_AdvancedSetupMatchPattern2_Private(setup, nullptr, HostOptionList{{9, 7}}, &error);
  EXPECT_EQ(std::tuple(At<double>(setup, 32), At<int>(setup, 108)), std::tuple(7, 2));
  GW_AdvancedSetupMatchPattern2(setup, nullptr, HostOptionList{{0, 40}, {11, 0}}, &error);
  EXPECT_EQ(error.Take(), kBadMatchSetup);
  EXPECT_TRUE(setup.elements().empty());
}

TEST(SampleMatching, TheHostAndTheOrdinalsFindAndRefine) {
  const TestImage pattern = PartTemplate(56, 59), tray = TrayFor(2);
  const auto recordsOf = [](const TypedArray1D<GWCandidate>& report) {
    Matches matches;
    std::ranges::transform(report, std::back_inserter(matches), ToPatternMatchRecord);
    return matches;
  };
  HostArray<uint8_t> setup;
  const HostArray<double> found, refined;
  HostError error;
  int32_t count = 0;
  GW_SetupLearnPattern2(setup, OVRA_MATCH_TURNED, &error);
  GW_LearnPattern3(pattern.ref(), setup, nullptr, &error);
  GW_SetupMatchPattern2(setup, 1, 10, 0, nullptr, &error);
  // The rectangle gives the far corner first: x from 205 to 320 and y from 0 to 110, which holds
  // part 2 alone.
  GW_MatchPattern2(tray.ref(), HostArray<int32_t>{320, 110, 205, 0}, pattern.ref(), setup, 5, 800,
                   found, &count, &error);
  GW_RefineMatches(tray.ref(), pattern.ref(), setup, found, refined, nullptr, &error);
  ASSERT_EQ(error.Take(), kSuccess);
  EXPECT_EQ(count, 1);
  EXPECT_TRUE(AreAt(recordsOf(*CZRGWArray<GWCandidate>(refined)), {kTurned[2]}));
  // The tray has no template, so the search fails. Both reports are full at this point, and a
  // failure must empty them rather than leave old matches.
  for (const GWHandle report : {GWHandle(found), GWHandle(refined)}) {
    GW_MatchPattern3(tray.ref(), nullptr, tray.ref(), setup, 5, 800, report, &count, &error);
    EXPECT_EQ(error.Take(), kNoPatternTemplate);
  }
  EXPECT_TRUE(found.elements().empty() && count == 0);

  const MatchPatternOptions_struct options = Query{2}.options();
  // The first value is the top edge: the region starts 110 down and 0 across and holds part 3.
  const Rect_struct lowerLeft{110, 0, 110, 110};
  TypedArray1D<GWCandidate> matches;
  ASSERT_TRUE(Ord_303(tray, pattern, &options, &lowerLeft, matches.get()));
  // Moves the match a pixel away, so that the refinement has something to correct. The same array
  // then serves as input and output.
  matches[0].position.x += 1;
  ASSERT_TRUE(Ord_304(tray, pattern, matches.get(), &options, matches.get()));
  EXPECT_TRUE(AreAt(recordsOf(matches), {kTurned[3]}));
}

TEST(SampleLearning, TheHostGetsTheMaskOfLearningBack) {
  const TestImage pattern = PartTemplate(56, 59), told;
  // The set pixels form a triangle in one corner, so a mask returned mirrored or turned would not
  // pass.
  const TestImage mask = GeneratedImage<PixelU8>(56, 59, [](int x, int y) { return x + y < 20; });
  ASSERT_TRUE(ovraLearnPattern3(pattern, 0, nullptr, mask));
  HostError error;
  GW_GetTemplateMask(pattern.ref(), told.ref(), &error);
  EXPECT_EQ(error.Take(), kSuccess);
  EXPECT_TRUE(SamePixels(told, mask));
}

}  // namespace
