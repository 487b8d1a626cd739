/*
 * Exercises text reading through its C exports and its host exports, on prints drawn for the
 * purpose, so that places, greys and texts are known beforehand. The first tests use sets from
 * ovraCreateCharSet or a TextReader; those on OcrHost share one session and one error cluster for
 * the length of a test. A status left in that cluster stays until Take fetches it, and the
 * fixture's destructor demands that none is left over.
 */
#include "gw/ocr.h"
#include "ocr/reading/text_region.h"
#include "ovra/errors.h"
#include "private/ocr.h"
#include "testing/checks.h"
#include "testing/files.h"
#include "testing/host.h"
#include "testing/print_scenes.h"
#include "testing/regions.h"

namespace {

using testing::ElementsAre;

TEST(OcrSettings, AreCheckedBeforeTheyAreStored) {
  // One setting with its getter and setter: a fresh set must give initial, refuse one value with
  // status while keeping initial, and then store accepted.
  struct Case {
    int (*get)(const CharSet_struct*, int32_t*);
    int (*set)(CharSet_struct*, int32_t);
    int32_t initial, refused;
    Status status;
    int32_t accepted;
  };
  // Several accepted values lie right at a limit: 50 passes where 51 fails, and an upper size of
  // 20 may equal the lower size of 20, while 19 would reverse the range.
  for (const Case& c : {Case{Ord_2013, Ord_2012, 4, 51, kOcrBadBlockCount, 50},
                        Case{Ord_2015, Ord_2014, 0, -1, kOcrBadVerticalGap, 9},
                        Case{Ord_2017, Ord_2016, 1, 2, kOcrGapTooLarge, 0},
                        Case{Ord_2032, Ord_2043, 0, 99, kOcrBadSizeTolerance, 100},
                        Case{Ord_2036, Ord_2046, 20, 0, kOcrBadMinSize, 65536},
                        Case{Ord_2066, Ord_2067, 65536, 19, kOcrSizeRangeReversed, 20},
                        Case{Ord_2037, Ord_2047, 1, 0, kOcrSpacingTooSmall, 5},
                        Case{Ord_2060, Ord_2061, 1, 65537, kOcrWidthRangeReversed, 3},
                        Case{Ord_2064, Ord_2065, 65536, 0, kOcrHeightRangeReversed, 1}}) {
    // Each case needs its own set because the settings check one another: the lower size of 65536
    // accepted in one case would make the upper size of 20 in the next a reversed range.
    const auto set = Owned(ovraCreateCharSet());
    // A value that no case expects, so a getter that reports success without writing is noticed.
    int32_t value = -7;
    EXPECT_EQ(Outcome(c.set(set.get(), c.refused)), c.status);
    EXPECT_TRUE(c.get(set.get(), &value) && value == c.initial) << c.status;
    EXPECT_TRUE(c.set(set.get(), c.accepted) && c.get(set.get(), &value) && value == c.accepted)
        << c.status;
  }
  const auto set = Owned(ovraCreateCharSet());
  EXPECT_EQ(Outcome(Ord_2042(set.get(), ~0u)), kOcrBadAcceptanceLevel);
  EXPECT_EQ(Outcome(Ord_2051(set.get(), 255)), kOcrBadSubstitution);
  EXPECT_EQ(Outcome(Ord_2006(set.get(), 20, 10)), kOcrLimitsReversed);
  EXPECT_EQ(Outcome(Ord_2031(set.get(), nullptr)), kNullPointer);
  EXPECT_EQ(Outcome(Ord_3000(nullptr, 1)), kOcrNoCharacterSet);
  // All three start at 9, which none of the getters should return, so an unwritten output shows.
  uint8_t tails = 9, dual = 9;
  uint32_t objectType = 9;
  // The two flags treat 2 differently: the first reads back as 1, the second as 0. Ord_2091 is
  // given null for the outputs that aren't wanted.
  Ord_2008(set.get(), 2), Ord_2009(set.get(), &tails);
  Ord_2010(set.get(), 2), Ord_2011(set.get(), &dual);
  Ord_2044(set.get(), 0), Ord_2091(set.get(), nullptr, nullptr, nullptr, &objectType);
  EXPECT_THAT((std::array<uint32_t, 3>{tails, dual, objectType}), ElementsAre(1, 0, 0));
}

TEST(OcrCharacters, AreTrainedEditedAndShown) {
  const TextReader reader;
  CharSet_struct* set = reader.set.get();
  const PrintPicture picture = DrawPrint({"TET"});
  const auto train = [&](int32_t index, const char* text) {
    return Outcome(Ord_3003(set, picture.image, text, index, nullptr));
  };
  // The picture shows three characters, so two letters are too few, and 3 lies just past the last
  // index, 2.
  EXPECT_EQ(train(-1, "TE"), kOcrTrainingCountDiffers);
  EXPECT_EQ(train(3, "T"), kOcrBadTrainingIndex);
  EXPECT_EQ(train(-2, "T"), kOcrBadTrainingIndex);
  EXPECT_EQ(train(-1, "T\r\nET"), kOcrUnexpectedLines);
  EXPECT_EQ(train(0, ""), kOcrValueEmpty);
  // With -1 the text is dealt out over the picture, one letter for each character.
  EXPECT_EQ(train(-1, "TET"), kSuccess);
  // With an index the whole text names that one character, here the E. The set now holds T, E, T
  // and Echo.
  EXPECT_EQ(train(1, "Echo"), kSuccess);

  // Both indices hold a T, and a value has one reference at a time: marking the second takes the
  // mark from the first.
  for (const int index : {0, 2}) ovraSetReferenceChar(set, index, true);
  EXPECT_FALSE(Owned(ovraGetCharInfo2(set, 0))->isReference);
  EXPECT_EQ(Outcome(ovraRenameChar(set, 2, "x")), kOcrCannotRenameReference);
  EXPECT_EQ(Outcome(ovraRenameChar(set, 0, std::string(256, 'x').c_str())), kOcrValueTooLong);
  // The characters behind a deleted one move up, so Echo is found at 2 instead of 3.
  EXPECT_TRUE(ovraDeleteChar(set, 2));
  const auto info = Owned(ovraGetCharInfo2(set, 2));
  EXPECT_STREQ(info->value, "Echo");
  // Column 8 meets the middle bar of the E in row 10 and the gap above it in row 6. The character
  // image shows the greys of the print there, the internal image a mask of 255 and 0.
  for (const auto& [image, ink, paper] :
       {std::tuple{info->characterImage, 40, 210}, {info->internalImage, 255, 0}}) {
    const auto pixels = PixelsOf<PixelU8>(image);
    EXPECT_THAT((std::array<int, 4>{pixels.width, pixels.height, pixels(8, 10), pixels(8, 6)}),
                ElementsAre(15, 21, ink, paper));
  }
  // The info is a copy made for the caller and not the set's own record, so its address isn't
  // found.
  EXPECT_EQ(Outcome(Ord_2084(set, info.get(), TestImage())), kOcrBadCharacterIndex);
  EXPECT_EQ(Outcome(ovraDeleteChar(set, -2)), kOcrBadCharacterIndex);
  EXPECT_TRUE(ovraDeleteChar(set, OVRA_ALL_CHARACTERS));
  EXPECT_EQ(ovraGetCharCount(set), 0);
  EXPECT_EQ(ovraGetCharCount(nullptr), -1);
}

TEST(OcrReports, PlaceCharactersAndTellRefusals) {
  const TextReader reader = TrainedOnDots();
  CharSet_struct* set = reader.set.get();
  const TestImage image = DrawPrint({"TE"}).image;  // the E covers (31, 10) to (45, 30)
  // Starts right of the T, so the E is the first character read, and reaches beyond the picture's
  // edges.
  const AutoROI right = RegionOf({{OVRA_CONTOUR_RECT, {28, 4, 999, 999}}});
  const auto first = [&](const GRImage_struct* source, const ROI_struct* roi) {
    return Owned(ovraReadText(source, set, roi, reader.read.get(), nullptr, nullptr));
  };
  EXPECT_EQ(Outcome(bool(first(image, RegionOf({{OVRA_CONTOUR_ANNULUS, {9, 9, 2, 8, 0, 0}}})))),
            kBadRegion);
  EXPECT_EQ(Outcome(bool(first(image, RegionOf({{OVRA_CONTOUR_RECT, {0, 0, 5, 5}},
                                                {OVRA_CONTOUR_RECT, {0, 0, 5, 5}}})))),
            kBadRegion);
  EXPECT_EQ(Outcome(bool(first(RandomImage<PixelFloat32>(9, 9), nullptr))), kTypeNotSupported);
  EXPECT_EQ(Outcome(bool(first(TestImage(), nullptr))), kNoPixels);
  EXPECT_EQ(FailedFunction(), "ovraReadText");

  const auto report = first(image, right);
  // The error of the last refused call is still there: a successful call doesn't clear it.
  EXPECT_EQ(ovraGetLastError(), kNoPixels);
  const CharReadReport& e = report->characters[0];
  // Corners 0 and 2 lie opposite each other and are both inside the character.
  EXPECT_THAT((std::array{e.corners[0].x, e.corners[0].y, e.corners[2].x, e.corners[2].y}),
              ElementsAre(31, 10, 45, 30));
  EXPECT_EQ(e.score, 1000u);
  const auto third = Owned(Ord_2083(image, set, right));
  const CharReadReport3& c = third->characters[0];
  // These places count from the region's corner: 31 - 28 = 3 and 10 - 4 = 6. The size includes
  // both edges, 45 - 31 + 1 = 15 and 30 - 10 + 1 = 21.
  EXPECT_THAT((std::array{c.left, c.top, c.width, c.height}), ElementsAre(3, 6, 15, 21));
  // The outline is in picture coordinates again, and its right and bottom lie one past the last
  // pixel: 31 + 15 = 46 and 10 + 21 = 31.
  EXPECT_THAT(WordsOf(third->outlines->first), ElementsAre(31, 10, 46, 31));

  reader.MarkAllAsReferences();
  PatternList* list = Ord_2075(1);
  for (const int index : {0, 1}) Ord_2077(list, index ? "T" : "E", index);
  // The region shows an E while the text asks for a T; the full score comes from the list, which
  // has E at position 0.
  EXPECT_EQ(*Owned(Ord_2086(set, image, "T", list, nullptr, right)), 1000);
  // The refusal must name the export both with a list and without. The cast gives both elements
  // the one type that the braces need.
  for (const PatternList* patterns : {list, static_cast<PatternList*>(nullptr)}) {
    EXPECT_FALSE(Ord_2086(set, RandomImage<PixelFloat32>(9, 9), "T", patterns, nullptr, nullptr));
    EXPECT_EQ(FailedFunction(), "Ord_2086");
  }
  Ord_2076(list);
}

TEST(OcrReports, ABoxInAnUnwrappedRingMapsBackOntoItsCharacter) {
  const PrintPicture ring = DrawPrint({.text = "A7E", .radius = 60});
  const auto report = TrainedOnDots().Read(ring.image, ring.region);
  ASSERT_EQ(report->count, 3u);
  // Builds the same unwrapping that the reading used, to lead places in the straightened strip
  // back into the ring.
  const Ocr::TextRegion region(ring.image, ring.region->first, Ocr::kTopsInwards);
  for (int i = 0; i < 3; ++i) {
    const auto& c = report->characters[i];
    // The middle lies between the first and the last pixel, hence the - 1: left 3 and width 15
    // give 10.
    const PointDouble middle{c.left + (c.width - 1) / 2.0, c.top + (c.height - 1) / 2.0};
    EXPECT_LT(PointLength(region.ToImage(middle, {}) - ring.centres[i]), 2) << i;
  }
}

struct OcrHost : testing::Test {
  OcrHost() { GW_CreateSession(&session, &error); }
  ~OcrHost() override {
    // The reports hold handles of their own for the characters, which are released here one by one
    // before the array goes.
    for (const GW_CharacterReport3& report : reports.elements()) DisposeHandle(report.character);
    EXPECT_EQ(error.Take(), kSuccess);
    // Sets an error on purpose: disposing has to work all the same and reset the number to 0.
    error.status = 1;
    GW_DisposeSession(&session, &error);
    EXPECT_EQ(session, 0u);
  }

  uint32_t session = 0;
  HostError error;
  HostArray<char> text;
  HostArray<GW_CharacterReport3> reports;
};

TEST_F(OcrHost, PropertiesHaveTypes) {
  struct Case {
    decltype(&GW_I32_Property) node;
    uint32_t property;
    Status status;
  };
  for (const Case& c : {Case{GW_I32_Property, OVRA_OCR_SPACE_GAP, kSuccess},
                        {GW_Boolean_Property, OVRA_OCR_READ_LINES, kSuccess},
                        {GW_I32_Property, OVRA_OCR_CHARACTER_COUNT, kOcrPropertyNotWritable},
                        {GW_I32_Property, OVRA_OCR_REJECT_BORDER, kOcrBooleanNotNumber},
                        {GW_I32_Property, OVRA_OCR_SUBSTITUTION, kOcrStringNotNumber},
                        {GW_Boolean_Property, OVRA_OCR_MIN_SIZE, kOcrNumberNotBoolean},
                        {GW_Boolean_Property, OVRA_OCR_THRESHOLD_STRATEGY, kOcrUnknownProperty},
                        {GW_I32_Property, 23, kOcrUnknownProperty}}) {
    // Writing 1 and reading into 0 shows in a single comparison whether the value made the round
    // trip; in the refused cases read has to stay 0.
    int32_t written = 1, read = 0;
    c.node(&session, true, c.property, &written, &error);
    // The cluster still carries the status of a refused write during this call, and that first
    // status is what Take returns.
    c.node(&session, false, c.property, &read, &error);
    EXPECT_EQ(error.Take(), c.status);
    EXPECT_EQ(read, c.status == kSuccess);
  }
  GW_String_PropertyNG(&session, true, OVRA_OCR_SUBSTITUTION, text, &error);
  EXPECT_EQ(error.Take(), kOcrNotOneMultibyteCharacter);
  // FE can't occur in UTF-8, so it is fit to show that the single-byte variant passes a byte
  // through unchanged.
  GW_String_Property(&session, true, OVRA_OCR_SUBSTITUTION, HostText("\xFE"), &error);
  GW_String_Property(&session, false, OVRA_OCR_SUBSTITUTION, text, &error);
  EXPECT_EQ(HostString(text), "\xFE");
  // Without the flag for all, -1 is just a bad index.
  GW_DeleteCharacter(&session, -1, false, &error);
  EXPECT_EQ(error.Take(), kOcrBadCharacterIndex);
  const uint32_t unknown = 200;
  GW_DeleteCharacter(&unknown, 0, true, &error);
  EXPECT_EQ(error.Take(), kNotAnOcrSession);
}

TEST_F(OcrHost, ReadsWithTheSessionsSettings) {
  GW_Train4(&session, DrawPrint({kDotAlphabet}).image.ref(), nullptr, 1, kDotAlphabet,
            OVRA_ALL_CHARACTERS, &error);
  uint32_t method = 1, lineCount = 0;
  double factor = 0.02;
  // The 0 asks for bright characters, which suits the print below with ink of 210 on paper of 40.
  GW_OcrLocalThreshold bright{0, 31, 31};
  GW_ThresholdDataLocal(&session, true, &method, &bright, &factor, &error);
  // One entry for each place in the text: a capital, a digit, then a space.
  const HostArray<GW_ValidCharacters> valid{
      {OVRA_OCR_UPPER_CASE, nullptr}, {OVRA_OCR_DIGITS, nullptr}, {OVRA_OCR_SPACE, nullptr}};
  GW_SetValidCharacters(&session, valid, &error);

  const PrintPicture picture = DrawPrint({.text = "K4EE", .degrees = 30, .ink = 210, .paper = 40});
  HostRegion region(picture.region), outlines(AutoROI().get());
  const TestImage ink;
  GW_ReadText4_Private(&session, picture.image.ref(), ink.ref(), region, 1, 0, &lineCount, text,
                       reports, outlines, &error);
  // The print has four characters but the list three entries. Three are reported, and the E in
  // third place comes back as the space that its entry admits.
  EXPECT_EQ(HostString(text), "K4 ");
  EXPECT_EQ(lineCount, 1u);
  EXPECT_EQ(HostString(reports.elements().at(1).character), "4");
  EXPECT_EQ(AutoROI(outlines)->contourCount, 3u);
  int marked = 0, onInk = 0;
  for (int y = 0; y < ink->height; ++y) {
    for (int x = 0; x < ink->width; ++x) {
      if (!ink.at<PixelU8>(x, y)) continue;
      ++marked;
      // The ink image covers a part of the picture, so its offset has to be added. 80 lies between
      // the paper's 40 and the ink's 210.
      onInk += picture.image.at<PixelU8>(x + ink->xOffset, y + ink->yOffset) > 80;
    }
  }
  // Makes sure that the share checked next rests on more than a few pixels.
  EXPECT_GT(marked, 200);
  EXPECT_GT(onInk, 0.85 * marked);
}

TEST_F(OcrHost, EditedCharactersComeBackFromAFileAndVerify) {
  const TestImage print = DrawPrint({"TE"}).image;
  // The E is trained as x on purpose, so that the file later has to show the renaming as well as
  // the reference mark.
  GW_Train4(&session, print.ref(), nullptr, 1, "Tx", OVRA_ALL_CHARACTERS, &error);
  GW_RenameCharacter(&session, 1, "E", &error);
  GW_SetReferenceChar(&session, 1, true, &error);
  const TestFolder folder;
  GW_WriteOCRFile(&session, folder / "set", "caf\xE9", &error);
  // Empties the session, so whatever is found afterwards came from the file.
  GW_DeleteCharacter(&session, 0, true, &error);
  GW_ReadOCRFileNG(&session, folder / "set", OVRA_OCR_FILE_ALL, false, text, &error);
  EXPECT_EQ(HostString(text), "caf\xC3\xA9");

  uint32_t isReference = 0;
  GW_GetCharacterInfo2(&session, 1, nullptr, nullptr, text, &isReference, &error);
  EXPECT_EQ(HostString(text), "E");
  EXPECT_TRUE(isReference);
  const HostArray<int32_t> scores;
  GW_VerifyText(&session, print.ref(), "TE", nullptr, nullptr, scores, &error);
  // T has no reference character and scores 0; the E is compared with its own reference and scores
  // in full.
  EXPECT_THAT(scores.elements(), ElementsAre(0, 1000));
}

TEST_F(OcrHost, ReadsARingClockwiseAndReportsCorners) {
  const PrintPicture ring = DrawPrint({.text = "A7", .radius = 60});
  HostRegion region(ring.region), outlines(AutoROI().get());
  // Index 0 is the first character clockwise, which is the 7 although it was drawn second.
  GW_Train2(&session, ring.image.ref(), region, 0, "upside-down 7", 0, &error);
  GW_ReadText3(&session, ring.image.ref(), region, 0, text, reports, outlines, &error);
  // The untrained A follows the 7 and comes back as the substitution character.
  EXPECT_EQ(HostString(text), "upside-down 7?");
  EXPECT_LT(PointLength(CentreOf(*AutoROI(outlines)->first) - ring.centres[1]), 2);

  const HostArray<GW_CharacterReport2> second;
  GW_ReadText2(&session, DrawPrint({"E"}).image.ref(), nullptr, text, second, &error);
  const GW_CharacterReport2 report = second.elements().at(0);
  const auto corners = HostElements<PointFloat>(report.corners);
  ASSERT_EQ(corners.size(), 5u);
  // The outline is closed by repeating its first corner. Corners lie on pixels, so 21 rows give a
  // difference of 20.
  EXPECT_TRUE(corners[0] == corners[4] && corners[2].y - corners[0].y == 20);
  // The fixture releases the handles inside its own reports, not those of this local array.
  DisposeHandle(report.character);
  DisposeHandle(report.corners);
}

}  // namespace
