/*
 * Tests the character-set files through the library's calls, and the stored block directly through
 * COCRSessionExtraInfo. The file tests write a set, read it into the same or another set, and
 * compare characters, settings and readings. StoredBlock saves one small character; the layout
 * test checks that block at fixed offsets and the damage test alters it, so a change of the format
 * shows up in both.
 */
#include "gw/ocr.h"
#include "ocr/session/extra_info.h"
#include "ovra/files.h"
#include "platform/services/runtime/encoding.h"
#include "private/ocr.h"
#include "testing/checks.h"
#include "testing/files.h"
#include "testing/host.h"
#include "testing/print_scenes.h"

namespace Ocr {
namespace {

template <class T>
bool SameBytes(const T& a, const T& b) {
  return std::memcmp(&a, &b, sizeof a) == 0;
}

TEST(CharacterFile, RestoresCharactersReferencesSettingsAndDescription) {
  const TestFolder folder;
  const TextReader stored = TrainedOnDots();
  // The longer value goes into the text field of the record instead of the single value byte.
  // Renaming comes first, because a reference cannot be renamed.
  ovraRenameChar(stored.set.get(), 0, "two");
  ovraSetReferenceChar(stored.set.get(), 0, true);
  *stored.read = {{"12", "", "x"}, 3, '#', 1, 650, 250, 1};
  const CharThresholdOptions2 threshold{
      2, 3, 4, 205, 6, 1, 0, 0, 17, 18, 1, {{1, 2}, {3, 4}, {5, 6}}, 1, 7};
  const CharSpacingOptions2 spacing{3, 70000, 80000, 2, 4, 5, 60, 7, 80, 1, 1, 2, 1, 19};
  // 255 bytes is the longest description; one more fails before a file is written.
  const std::string description(255, 'd');
  const auto write = [&](const std::string& text) {
    return Outcome(ovraWriteOCRFile2(folder / "a", stored.set.get(), text.c_str(),
                                     stored.read.get(), &threshold, &spacing));
  };
  EXPECT_EQ(write(description + 'd'), kOcrDescriptionTooLong);
  ASSERT_EQ(write(description), kSuccess);

  TextReader loaded;
  OcrText text;
  ASSERT_TRUE(ovraReadOCRFile2(folder / "a", loaded.set.get(), text, loaded.read.get(),
                               &loaded.threshold, &loaded.spacing));
  EXPECT_EQ(text, description);
  EXPECT_TRUE(SameBytes(*loaded.read, *stored.read));
  EXPECT_TRUE(SameBytes(loaded.threshold, threshold));
  EXPECT_TRUE(SameBytes(loaded.spacing, spacing));
  const PrintPicture picture = DrawPrint({"2K"});
  const auto report =
      Owned(ovraReadText2(picture.image, loaded.set.get(), nullptr, nullptr, nullptr, nullptr));
  // The first character reads as "two" and verifies at 1000, so both its value and its reference
  // came back from the file.
  EXPECT_STREQ(report->text, "twoK");
  EXPECT_EQ(report->characters[0].verificationScore, 1000u);
  EXPECT_TRUE(SamePixels(Owned(ovraGetCharInfo(loaded.set.get(), 4))->characterImage,
                         Owned(ovraGetCharInfo(stored.set.get(), 4))->characterImage));

  // The first training function leaves a file that lacks the later settings.
  ASSERT_TRUE(ovraTrainChars(picture.image, stored.set.get(), 1, "k", nullptr, nullptr, nullptr));
  // The same options are written again, but for the older file version the reader stops before the
  // last group, so strategy is 0 and spaceGap 65535. maxHeight belongs to an earlier group and
  // keeps the written 80.
  ASSERT_EQ(write(""), kSuccess);
  ASSERT_TRUE(ovraReadOCRFile2(folder / "a", nullptr, nullptr, nullptr, &loaded.threshold,
                               &loaded.spacing));
  EXPECT_EQ(loaded.threshold.strategy, 0u);
  EXPECT_EQ(loaded.spacing.spaceGap, 65535u);
  EXPECT_EQ(loaded.spacing.maxHeight, 80);
}

TEST(CharacterFile, ModesChooseWhatIsAppliedAndBadFilesChangeNothing) {
  const TestFolder folder;
  const TextReader reader = TrainedOnDots();
  CharSet_struct* set = reader.set.get();
  Ord_2042(set, 123);
  ASSERT_TRUE(Ord_2053(set, folder / "good", nullptr));
  const std::string bytes = (folder / "good").Content();
  (folder / "cut").Write(bytes.substr(0, bytes.size() / 2));
  ovraWriteFile(RandomImage<PixelU8>(2, 2), folder / "plain.png", nullptr);
  struct Case {
    const char* file;
    uint32_t mode, keep;
    Status status;
    int count, level;
  };
  // The cases build on each other, as the set carries over. Keeping adds the file's 9 characters
  // to the 9 present, which gives 18; reading the settings alone leaves these; reading the
  // characters alone without keeping replaces them by 9. The failing cases must still find 9.
  for (const Case& c :
       {Case{"good", OVRA_OCR_FILE_ALL, 1, kSuccess, 18, 123},
        Case{"good", OVRA_OCR_FILE_SETTINGS, 0, kSuccess, 18, 123},
        Case{"good", OVRA_OCR_FILE_CHARACTERS, 0, kSuccess, 9, 5},
        Case{"good", 3, 0, kOcrBadReadMode, 9, 5}, Case{"cut", 0, 0, kBadFileFormat, 9, 5},
        Case{"plain.png", 0, 0, kOcrNotACharacterSetFile, 9, 5}}) {
    // Differs from the 123 in the file, so the level tells whether the file's settings were
    // applied.
    Ord_2042(set, 5);
    EXPECT_EQ(Outcome(Ord_2087(set, folder / c.file, c.mode, c.keep, nullptr)), c.status);
    EXPECT_EQ(ovraGetCharCount(set), c.count);
    EXPECT_EQ(set->settings.acceptanceLevel, c.level);
  }
}

TEST(CharacterFile, ConvertsOnlyTheTextsThatItAdds) {
  const TestFolder folder;
  const TextReader reader;
  CharSet_struct* set = reader.set.get();
  reader.Train(DrawPrint({"A"}), "\xC4");
  reader.MarkAllAsReferences();
  SetEncoding(StringEncoding::kUtf8);  // as an earlier call of the host leaves it
  // Writes with single-byte texts and sets the thread back to that encoding, so the two texts need
  // converting when the file is read as UTF-8.
  ASSERT_TRUE(Ord_2053(set, folder / "a", "\xDF"));

  uint32_t session = 0;
  HostError error;
  const HostArray<char> text;
  GW_CreateSession(&session, &error);
  // The second read keeps the characters of the first, which are UTF-8 by then. Converting the
  // whole set again would garble the bytes C3 84 of the first value.
  for (int i = 0; i < 2; ++i) GW_ReadOCRFileNG(&session, folder / "a", 0, true, text, &error);
  EXPECT_EQ(HostString(text), "ß");
  GW_GetCharacterInfo(&session, 0, nullptr, nullptr, text, &error);
  EXPECT_EQ(HostString(text), "Ä");
  const HostArray<int32_t> scores;
  // The pattern is the UTF-8 text just fetched, so a score of 1000 needs the reference to be found
  // under the converted value.
  const HostArray<GWHandle> patterns{text};
  GW_VerifyText(&session, DrawPrint({"A"}).image.ref(), "", patterns, nullptr, scores, &error);
  EXPECT_THAT(scores.elements(), testing::ElementsAre(1000));
  GW_DisposeSession(&session, &error);
  EXPECT_EQ(error.Take(), kSuccess);
}

// A description "d" and one character "ab" of 2 x 3 pixels.
std::vector<uint8_t> StoredBlock() {
  const auto info = NewComObject<COCRSessionExtraInfo>();
  info->version = FileVersion::kStrategies;
  info->description = "d";
  info->characters = {
      {.masks = {7}, .width = 2, .height = 3, .value = "ab", .pixels = {1, 2, 3, 4, 5, 6}}};
  uint32_t size = 0;
  info->GetSize(&size, VersionMode::kWritten);
  // Save has to clear the block itself; otherwise this filling would show in the reserved bytes
  // and behind the pixels.
  std::vector<uint8_t> block(size, 0xEE);
  uint8_t* end = block.data() + size;
  info->Save(nullptr, block.data(), &end);
  return block;
}

// The record starts after the total size (4), "d" with its zero (2), the size of the character
// block (4), the counted size (4) and the record size (4), together 18. It counts 552 + 6 pixels =
// 558 bytes, after which the settings begin.
constexpr size_t kRecord = 18, kSettings = kRecord + 558;

TEST(CharacterFile, HasItsFixedLayout) {
  const std::vector<uint8_t> block = StoredBlock();
  ASSERT_EQ(block.size(), kSettings + 66496);
  // The fields are packed without alignment. At kRecord + 4 the pattern byte FF is followed by the
  // string flag 1, which gives 0x1FF as a little-endian word; at kRecord + 545 the last pixels 5
  // and 6 give 0x0605.
  const std::pair<size_t, uint32_t> words[] = {{0, block.size()},
                                               {6, 566},
                                               {10, 558},
                                               {14, 552},
                                               {kRecord + 4, 0x1FF},
                                               {kRecord + 9, std::bit_cast<uint32_t>(3.f)},
                                               {kRecord + 17, 0x8003},
                                               {kRecord + 21, 0x6261},
                                               {kRecord + 341, 7},
                                               {kRecord + 545, 0x0605},
                                               {kSettings + 4, 20},
                                               {kSettings + 44, 0x10000},
                                               {kSettings + 66356, '?'},
                                               {kSettings + 66361, 700},
                                               {kSettings + 66381, 65536},
                                               {kSettings + 66414, 1},
                                               {kSettings + 66442, 255},
                                               {kSettings + 66452, 65536},
                                               {kSettings + 66492, 0}};
  for (const auto& [offset, expected] : words) {
    uint32_t word;
    std::memcpy(&word, &block[offset], sizeof word);
    EXPECT_EQ(word, expected) << offset;
  }
}

TEST(CharacterFile, RefusesMalformedBlocks) {
  const auto load = [](std::span<const uint8_t> block, uint32_t version = 0x20000) {
    const uint8_t* end = block.data() + block.size();
    return StatusOf(
        [&] { NewComObject<COCRSessionExtraInfo>()->Load(nullptr, block.data(), version, &end); });
  };
  const std::vector<uint8_t> good = StoredBlock();
  EXPECT_EQ(load(good), kSuccess);
  EXPECT_EQ(load(good, 0x10002), kOcrBadFileVersion);
  EXPECT_EQ(load(std::span(good).first(3000)), kDataEndEarly);
  const auto bits = [](float value) { return std::bit_cast<uint32_t>(value); };
  struct Damage {
    size_t offset;
    uint32_t word;
    size_t words = 1;
  };
  // A counted size of 559 asks for a second character where only 11 bytes are left. Sides of 2e9
  // pass one by one, but their area exceeds the block. The runs of 64 and 16 words fill a text
  // field and leave it without a closing zero.
  for (const Damage& d : {Damage{0, 700},
                          {4, 0x41414141, 70},
                          {6, ~0u},
                          {10, 559},
                          {14, 0},
                          {14, ~0u},
                          {kRecord + 9, bits(NAN)},
                          {kRecord + 9, bits(-3)},
                          {kRecord + 13, 0},
                          {kRecord + 9, bits(2e9f), 2},
                          {kRecord + 21, ~0u, 64},
                          {kRecord + 277, ~0u, 16},
                          {kSettings + 52, ~0u, 64}}) {
    std::vector<uint8_t> block = good;
    for (size_t i = 0; i < d.words; ++i) std::memcpy(&block[d.offset + 4 * i], &d.word, 4);
    EXPECT_EQ(load(block), kDataEndEarly) << d.offset;
  }
}

TEST(CharacterFile, CharactersWithoutAFeatureCodeSelectTheOlderClassifier) {
  const TestFolder folder;
  const TextReader reader;
  // Feature code 0 shares no bit with kBitmapFeatures, so reading this character back switches the
  // set to the older classifier for the training that follows.
  reader.set->characters.Append(
      {.featureCode = 0, .width = 1, .height = 1, .value = "x", .pixels = {0}});
  ASSERT_TRUE(Ord_2088(reader.set.get(), folder / "a", nullptr));
  ASSERT_TRUE(Ord_2052(reader.set.get(), folder / "a", 0, 0, nullptr));
  Ord_2057(reader.set.get(), OVRA_OCR_FINE);
  ASSERT_TRUE(reader.Train(DrawPrint({"AK"}), "AK"));
  const auto report = reader.Read(DrawPrint({"KA"}).image, nullptr);
  EXPECT_STREQ(report->text, "KA");
  EXPECT_EQ(report->characters[0].classificationScore, 0u);
}

}  // namespace
}  // namespace Ocr
