/*
 * Checks that learnt pattern templates survive saving, loading and copying together with their
 * image, and that options set on an image are kept and combined with those of a caller. Most tests
 * learn a template on a small generated image, turn its attachments into bytes with Stored, and
 * load these back through LoadAttachments or an image file. Comparing the bytes before and after
 * shows whether a step changed anything. The damage test alters the same bytes to see that a load
 * either refuses them or leaves a template that can be searched with.
 */
#include <random>

#include "gw/pattern_learning.h"
#include "ovra.h"
#include "patternmatching/store/parameters.h"
#include "patternmatching/store/template_information.h"
#include "platform/services/attachments/stored_attachments.h"
#include "testing/extra_info.h"
#include "testing/files.h"
#include "testing/pattern_templates.h"
#include "testing/patterns.h"

using namespace PatternMatching;
using namespace PMParameters;

namespace {

constexpr uint32_t kBothKinds = kInfoGreyValueTemplate | kInfoGradientTemplate;

// Throws instead of asserting, because the fatal ASSERT macros can only stand in functions that
// return void.
StoredAttachments Stored(const GRImage_struct* image) {
  StoredAttachments stored;
  ThrowIfError(SaveAttachments(image, &stored));
  return stored;
}

// Keeps the order of the options and ends each with a blank, so the expected strings check the
// order too and two texts can be joined directly.
std::string Text(OptionSpan options) {
  std::ostringstream text;
  for (const auto& [id, value] : options) text << id << '=' << value << ' ';
  return text.str();
}

TEST(StoredTemplate, AFileGivesBackAllThatWasLearnt) {
  const TestImage mask =
      GeneratedImage<PixelU8>(31, 24, [](int x, int y) { return x + y < 9 ? 255 : 0; });
  const TestImage second = RandomImage<PixelFloat32>(5, 4);
  // The values come back below: 102 and 103 as the match offset (1.5, -2), 104 as the angle offset
  // 30, 106 as the filter mode 2 and 107 as the edge percentage 55.
  const OptionList options{{102, 1.5}, {103, -2}, {104, 30}, {106, 2}, {107, 55}};
  const RotationAngleRange range{0, 12};
  for (const auto learn : {ovraLearnPattern5, ovraLearnPattern6}) {
    const TestImage image = WithBorder(Waves<PixelI16>(31, 24)), read, maskCopy, secondCopy;
    LearnPattern4Results results;
    // Both kinds are learnt on one image, and learning the second must keep the first, as the
    // check of KindsOf after reading shows.
    for (const uint32_t kind : kPyramidKinds)
      ASSERT_TRUE(learn(image, second, mask, kind, &range, options.data(), 5, &results));
    const TestFolder folder;
    ASSERT_TRUE(ovraWriteLumenoFile(image, folder / "a.png", nullptr));
    ASSERT_TRUE(ovraReadLumenoFile(read, folder / "a.png", nullptr, nullptr));
    ASSERT_EQ(KindsOf(read), kBothKinds);
    EXPECT_TRUE(Stored(read).objects == Stored(image).objects);

    for (const uint32_t kind : kPyramidKinds) {
      const LearntTemplate &learnt = TemplateOf(image, kind), &loaded = TemplateOf(read, kind);
      // Grey values are expected to keep the percentage as well: it travels with the learn
      // options, though the separate field near the end of a template is for gradients alone.
      EXPECT_EQ(std::pair(loaded.info.filterMode, loaded.info.edgePercentage), std::pair(2, 55));
      EXPECT_EQ(loaded.shift->levels[0].samples, learnt.shift->levels[0].samples);
      // The derivatives are saved as zeros and computed anew from the pixels on loading, so
      // equality here shows that the rebuilt values match the learnt ones.
      EXPECT_EQ(loaded.shift->sampleSet.dxy, learnt.shift->sampleSet.dxy);
      EXPECT_EQ(loaded.rotation->sampleSet.rr, learnt.rotation->sampleSet.rr);
      EXPECT_EQ(*loaded.SamplesOf(read, 1, 7), *learnt.SamplesOf(image, 1, 7));
    }
    TemplateLevels levels;
    TemplateOffsets offsets;
    ASSERT_TRUE(ovraGetTemplateInformation2(read, maskCopy, secondCopy, OVRA_LEARN_GRADIENTS,
                                            &levels, &offsets));
    EXPECT_EQ(std::tie(offsets.x, offsets.y, offsets.angle), std::tuple(1.5, -2, 30));
    EXPECT_TRUE(SamePixels(maskCopy, mask));
    EXPECT_TRUE(SamePixels(secondCopy, second));
  }
}

// Readers count the turned entries by the range that follows them.
TEST(StoredTemplate, AWholeTurnIsStoredFromZeroAndToldAsItWasAskedFor) {
  const TestImage image = Waves<PixelU8>(12, 9);
  ASSERT_EQ(Learn(image, OVRA_LEARN_GREY_VALUES, {-90, 270}), kSuccess);
  StoredAttachments stored = Stored(image);
  const std::array<int32_t, 2> asked{-90, 270}, whole{0, 360};
  const auto bytes = [](const auto& range) { return std::as_bytes(std::span(range)); };
  // Finds the stored range as two adjacent int32_t values inside the saved bytes. The view is
  // writable, so the loop below can overwrite the range in place.
  const auto range =
      std::ranges::search(std::as_writable_bytes(std::span(stored.objects[0])), bytes(whole));
  // A search without a hit gives an empty range, so the size tells whether (0, 360) was written
  // for the (-90, 270) that was asked for.
  ASSERT_EQ(range.size(), sizeof whole);
  // The first round loads the bytes as they were saved, the second with the asked range in their
  // place. Both must report (-90, 270), which also stands among the learn options.
  for (const auto& written : {whole, asked}) {
    std::ranges::copy(bytes(written), range.begin());
    ASSERT_EQ(LoadAttachments(image, stored), kSuccess);
    const DegreeRange told = GetTemplateLearnAngles(image, OVRA_LEARN_GREY_VALUES);
    EXPECT_EQ((std::array{told.lower, told.upper}), asked);
    // From 0 to 360 with both ends makes 361 angles, and the extra entry for 0 degrees at the
    // front makes 362.
    EXPECT_EQ(TemplateOf(image, OVRA_LEARN_GREY_VALUES).rotation->degrees.size(), 362u);
  }
}

TEST(StoredTemplate, CopiesDoNotDisturbEachOther) {
  const TestImage image = Waves<PixelU8>(20, 20), copy;
  for (const uint32_t kind : kPyramidKinds) ASSERT_EQ(Learn(image, kind), kSuccess);
  const StoredAttachments before = Stored(image);
  ASSERT_TRUE(ovraDuplicate(copy, image));
  // Learning again on the copy replaces its gradient template alone; the grey-value template must
  // stay.
  ASSERT_EQ(Learn(copy, OVRA_LEARN_GRADIENTS, {0, 5}), kSuccess);
  EXPECT_EQ(KindsOf(copy), kBothKinds);
  ASSERT_EQ(RemoveLumenoInfo2(copy, kInfoGreyValueTemplate), kSuccess);
  EXPECT_EQ(KindsOf(copy), kInfoGradientTemplate);
  EXPECT_TRUE(Stored(image).objects == before.objects);
  // Flipping changes the pixels that the templates were learnt from, so none may remain, even when
  // source and destination are the same image.
  ASSERT_TRUE(ovraFlip(copy, copy, 0));
  EXPECT_EQ(KindsOf(copy), 0u);
}

TEST(StoredTemplate, AsItsOwnSecondImageItKeepsNoEarlierSelf) {
  const TestImage image = Waves<PixelU8>(20, 20);
  // Two rounds are needed: only in the second does the image already carry a template when it is
  // passed as its own companion. If the companion kept that template, each learning would nest the
  // one before it.
  for (int i = 0; i < 2; ++i)
    ASSERT_EQ(Learn(image, OVRA_LEARN_GREY_VALUES, {}, {}, nullptr, image), kSuccess);
  EXPECT_EQ(KindsOf(ImageOrNull(GetLearntTemplatePair(image)->companion)), 0u);
}

// Accepts any failure status. After a success each match must have a score from 0 to 1000 and
// finite coordinates; an empty result passes too.
bool FailsOrMatchesSanely(const TestImage& scene, const TestImage& pattern,
                          const PatternQuery& query) {
  std::vector<PatternMatchRecord4> matches;
  return StatusOf([&] { matches = FindPattern(scene, pattern, query); }) != kSuccess ||
         std::ranges::all_of(matches, [](const PatternMatchRecord4& match) {
           // One infinite or NaN operand makes the sum non-finite, so a single test covers all
           // three values.
           return match.score >= 0 && match.score <= 1000 &&
                  std::isfinite(match.position.x + match.position.y + match.rotation);
         });
}

// What is still accepted must be safe to use.
TEST(StoredTemplate, DamagedBytesAreRefusedOrHarmless) {
  const TestImage image = Waves<PixelU8>(11, 10), target = Waves<PixelU8>(11, 10);
  for (const uint32_t kind : kPyramidKinds)
    ASSERT_EQ(Learn(image, kind, {0, 1}, {{OVRA_LEARN_SAMPLE_COUNT, 4}}), kSuccess);
  const TestImage scene = Waves<PixelU8>(20, 18);
  const StoredAttachments stored = Stored(image);
  // The fixed seed makes each run damage the same bits, so the index printed on a failure can be
  // reproduced.
  std::mt19937 random(1);
  // Steps of 1 to 3 bytes visit about half of the positions from 16 on.
  for (size_t i = 16; i < stored.objects[0].size(); i += 1 + random() % 3) {
    StoredAttachments damaged = stored;
    damaged.objects[0][i] ^= uint8_t(1 << random() % 8);
    // A flipped bit may go unnoticed or leave fewer kinds, and the loop below needs both
    // templates.
    if (LoadAttachments(target, damaged) == kSuccess && KindsOf(target) == kBothKinds) {
      for (const uint32_t kind : kPyramidKinds) {
        const LearntTemplate& learnt = TemplateOf(target, kind);
        // Entry 2 is the last one for the range 0 to 1: the leading entry for 0 degrees, then 0
        // and 1.
        ASSERT_EQ(learnt.SamplesOf(target, 0, 2)->size(),
                  learnt.rotation->levels[0][2].sampleCount * ValuesPerSample(learnt.kind));
        for (const float upper : {0.f, 1.f})
          ASSERT_TRUE(FailsOrMatchesSanely(scene, target, {kind, 2, 300, {{0, upper}}})) << i;
      }
    }
    // Unlike a flipped bit, a missing tail can never be harmless, so each shortened copy must be
    // refused.
    damaged.objects[0] = {stored.objects[0].begin(), stored.objects[0].begin() + i};
    ASSERT_NE(LoadAttachments(target, damaged), kSuccess) << i;
  }
  // The size and the pixel type of the receiving image are checked separately: 10 columns do not
  // fit a template of 11, and a float image of the right size gets its own status.
  EXPECT_EQ(LoadAttachments(Waves<PixelU8>(10, 10), stored), kNoPatternTemplate);
  EXPECT_EQ(LoadAttachments(TestImage(OVRA_IMAGE_FLOAT, 11, 10), stored), kTypeNotSupported);
}

TEST(StoredOptions, PresetsAddUp) {
  const PMParametersData two = ExpandPresetRecords(OptionList{{0, -0.9}, {0, 1}});
  EXPECT_EQ(Text(two.lists[kSampledList]), "0=1 1=1 2=1 5=1200 6=1 7=1 ");
  EXPECT_EQ(Text(two.lists[kGradientList]), "102=5 106=-1 107=0 111=20 113=60 118=1 ");
  EXPECT_EQ(two.lists[kGeometricList].size(), 13u);
  // The unknown record 7 raises no error, and the preset list still holds all three records.
  const PMParametersData stopped = ExpandPresetRecords(OptionList{{1, 0}, {0, 3}, {7, 0}});
  EXPECT_EQ(Text(stopped.lists[kGeometricList]), "19=0 22=1 10=0 27=5 ");
  EXPECT_EQ(stopped.lists[kPresetList].size(), 3u);
  // Each record is tried alone, so that one refusal cannot hide another. NaN is refused, while the
  // -0.9 above is accepted.
  for (const AdvancedSetupDataOption_struct& bad : OptionList{{0, 4}, {1, 3}, {2, 0}, {0, NAN}})
    EXPECT_EQ(StatusOf([&] { ExpandPresetRecords({&bad, 1}); }), kPatternBadPreset);
}

TEST(StoredTemplate, OutlastsCallsThatHaveNothingToDo) {
  const TestImage image = Waves<PixelU8>(20, 20);
  ASSERT_EQ(Learn(image, OVRA_LEARN_GREY_VALUES), kSuccess);
  ASSERT_TRUE(ovraSetPresetMatchOptions(image, OVRA_PRESETS_APPLY, nullptr, 0));
  ASSERT_EQ(KindsOf(image), kInfoGreyValueTemplate);
  // A value that names neither kind succeeds without learning, and must not discard what is there.
  ASSERT_EQ(Learn(image, OVRA_LEARN_GRADIENTS + 1), kSuccess);
  EXPECT_EQ(KindsOf(image), kInfoGreyValueTemplate);
}

TEST(StoredOptions, StayWithTheTemplateAndYieldToTheCallers) {
  const TestImage image = Waves<PixelU8>(20, 20);
  const OptionList preset{{0, 0}}, advanced{{107, 2}, {150, 1}, {200, 1}};
  EXPECT_EQ(Outcome(ovraSetPresetMatchOptions(image, OVRA_PRESETS_APPLY, preset.data(), 1)),
            kTemplateNotLearned);
  ASSERT_EQ(Learn(image, OVRA_LEARN_GREY_VALUES), kSuccess);
  ASSERT_TRUE(ovraSetPresetMatchOptions(image, OVRA_PRESETS_APPLY, preset.data(), 1));
  // Loads the image's own saved attachments, so the checks below see options that went through the
  // stored form.
  ASSERT_EQ(LoadAttachments(image, Stored(image)), kSuccess);
  TemplateInformation3* told =
      ovraGetTemplateInformation3(image, nullptr, nullptr, OVRA_LEARN_GRADIENTS);
  // Only grey values are learnt, hence the maximum level of -1 for gradients, yet the preset's
  // options for gradients are told all the same.
  EXPECT_EQ(std::tuple(told->kindOptionCount, told->commonOptionCount, told->levels.maximum),
            std::tuple(5, 1, -1));
  ovraDispose(told);
  EXPECT_EQ(GetTemplateAndAdvancedOptions(image, OptionList{{1, 20}, {29, 0}}).size(), 10u);
  EXPECT_EQ(GetTemplateAndAdvancedOptions(image, OptionList{{1, 20}, {10, 0}}).size(), 0u);

  EXPECT_EQ(Outcome(ovraSetAdvancedMatchPatternOptions(image, 0, advanced.data(), 3)),
            kPatternBadOptionMode);
  ASSERT_TRUE(ovraSetAdvancedMatchPatternOptions(image, 2, advanced.data(), 3));
  // The stored 150 is not handed on and the caller's 116 is left out, while both values of 200
  // appear, the caller's last.
  EXPECT_EQ(Text(GetMatchPattern4Options(image, 2, OptionList{{116, 0}, {200, 0}})),
            "107=2 200=1 200=0 ");
  // With 103 in the caller's list the stored options give way altogether, and the caller's 116 is
  // kept.
  EXPECT_EQ(Text(GetMatchPattern4Options(image, 2, OptionList{{116, 0}, {103, 1}})),
            "116=0 103=1 ");
  EXPECT_EQ(Text(GetMatchPattern4Options(image, 3, {})), "");

  // `presets` starts with a record, so the joined text below also shows that the call empties it.
  const HostArray<AdvancedSetupDataOption_struct> own, presets{{1, 1}};
  TemplateLevels levels;
  TemplateOffsets offsets;
  HostError error;
  GW_GetTemplateInformation3(image.ref(), nullptr, nullptr, 2, &offsets, own, &levels, presets,
                             &error);
  EXPECT_EQ(Text(own.elements()) + Text(presets.elements()), "107=2 200=1 ");
  // Learning again discards the options that were set on the image.
  ASSERT_EQ(Learn(image, OVRA_LEARN_GRADIENTS), kSuccess);
  EXPECT_EQ(Text(GetMatchPattern4Options(image, 2, {})), "");
}

}  // namespace
