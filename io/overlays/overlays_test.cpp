#include <bit>
#include <numbers>

#include "frame/calls/results.h"
#include "gw.h"
#include "ovra.h"
#include "platform/services/attachments/overlays.h"
#include "platform/services/attachments/stored_attachments.h"
#include "platform/services/images/image_list.h"
#include "platform/services/images/palettes.h"
#include "testing/checks.h"
#include "testing/extra_info.h"
#include "testing/regions.h"

namespace {

constexpr RGB_struct kRed{0, 0, 255, 0}, kBlue{255, 0, 0, 0};
constexpr uint32_t kHostRed = 0xFF0000;

TestImage Merged(const GRImage_struct* image, const char* group = nullptr) {
  TestImage merged;
  EXPECT_EQ(Outcome(ovraMergeOverlay(merged, image, nullptr, 0, group)), kSuccess);
  return merged;
}

uint32_t ColourAt(const TestImage& image, int x, int y) {
  return image.at<PixelBits<uint32_t>>(x, y);
}

// 1 where an overlay covers the black image.
TestImage Covered(const GRImage_struct* image, const char* group = nullptr) {
  const TestImage merged = Merged(image, group);
  return GeneratedImage<PixelU8>(image->width, image->height,
                                 [&](int x, int y) { return ColourAt(merged, x, y) != 0; });
}

int AreaOf(const GRImage_struct* image) {
  return int(std::ranges::count(AllPixels<PixelU8>(Covered(image)), 1));
}

void MarkWithEveryShape(GRImage_struct* image) {
  const Point_struct corners[] = {{3, 3}, {40, 9}, {20, 30}};
  const int32_t cross[] = {0, 1, 0, 1, 1, 1, 0, 1, 0};
  const PointSymbolBitmap_struct symbol{3, 3, cross};
  const OverlayArc_struct arc{{5, 5, 21, 31}, 10, 200};
  const RGB_struct bitmap[] = {kRed, kBlue};
  ASSERT_TRUE(ovraOverlayClosedContour(image, corners, 3, &kBlue, OVRA_DRAW_HIGHLIGHT, "a"));
  ASSERT_TRUE(ovraOverlayArc(image, &arc, &kRed, OVRA_DRAW_OUTLINE, "b"));
  ASSERT_TRUE(ovraOverlayPoints(image, corners, 3, &kRed, 1, OVRA_POINT_AS_BITMAP, &symbol, "b"));
  ASSERT_TRUE(ovraOverlayText(image, {2, 15}, "Ag", &kRed, nullptr, nullptr));
  ASSERT_TRUE(ovraOverlayBitmap(image, {30, 1}, bitmap, 2, 1, nullptr));
}

TEST(Overlay, ShapesCoverTheirPixelsAlsoAfterAFlip) {
  const TestImage image(OVRA_IMAGE_U8, 12, 7), flipped, expected;
  ASSERT_TRUE(ovraOverlayRect(image, {1, 1, 3, 4}, &kRed, OVRA_DRAW_OUTLINE, nullptr));
  ASSERT_TRUE(ovraOverlayLine(image, {0, 5}, {4, 6}, &kRed, nullptr));
  ASSERT_TRUE(ovraOverlayOval(image, {0, 6, 5, 5}, &kRed, OVRA_DRAW_OUTLINE, nullptr));
  ASSERT_TRUE(ovraOverlayRect(image, {5, 10, 9, 9}, &kRed, OVRA_DRAW_FILL, nullptr));
  ASSERT_TRUE(ovraOverlayRect(image, {6, 7, 0, 0}, &kRed, OVRA_DRAW_FILL, nullptr));
  const TestImage truth = Drawn({".......###..", ".####.#...#.", ".#..#.#...#.", ".####.#...#.",
                                 ".......###..", "##........##", "..###.....##"});
  EXPECT_TRUE(SamePixels(Covered(image), truth));
  for (uint32_t axis = 0; axis < 3; ++axis) {
    ASSERT_TRUE(ovraFlip(flipped, image, axis) && ovraFlip(expected, truth, axis));
    EXPECT_TRUE(SamePixels(Covered(flipped), expected)) << axis;
  }
}

TEST(Overlay, FilledShapesAndWideLinesHaveTheirAreas) {
  constexpr double kOval = std::numbers::pi * 100 * 60;
  const TestImage oval(OVRA_IMAGE_U8, 210, 130), slice = oval, line = oval;
  ASSERT_TRUE(ovraOverlayOval(oval, {5, 5, 120, 200}, &kRed, OVRA_DRAW_FILL, nullptr));
  EXPECT_NEAR(AreaOf(oval), kOval, kOval / 100);

  const OverlayArc_struct topRight{{5, 5, 121, 201}, 0, 90};
  ASSERT_TRUE(ovraOverlayArc(slice, &topRight, &kRed, OVRA_DRAW_FILL, nullptr));
  EXPECT_NEAR(AreaOf(slice), kOval / 4, 200);  // its outline counts whole
  EXPECT_EQ(ColourAt(Merged(slice), 150, 40), kHostRed);

  const PointFloat ends[] = {{20.3f, 20}, {140.3f, 110}};
  ASSERT_TRUE(ovraOverlayLines3(line, ends, 2, 0, &kRed, "", 0, 10));
  EXPECT_NEAR(AreaOf(line), 150 * 10 + std::numbers::pi * 25, 15);
}

TEST(Overlay, ASliceOfAnEvenBoxHasStraightSides) {
  const TestImage slice(OVRA_IMAGE_U8, 8, 8);
  const OverlayArc_struct bottomLeft{{0, 0, 8, 8}, 180, 270};
  ASSERT_TRUE(ovraOverlayArc(slice, &bottomLeft, &kRed, OVRA_DRAW_FILL, nullptr));
  EXPECT_TRUE(SamePixels(Covered(slice), Drawn({"........", "........", "........", "........",
                                                "#####...", "#####...", ".####...", "..###..."})));
}

TEST(Overlay, ARegionShowsTheRimOfItsMask) {
  const TestContour contours[] = {{OVRA_CONTOUR_OVAL, {4, 9, 50, 40}},
                                  {OVRA_CONTOUR_POLYGON, {3, 3, 50, 9, 20, 50, 3, 3}},
                                  {OVRA_CONTOUR_ANNULUS, {30, 30, 10, 25, 30000, 250000}},
                                  {OVRA_CONTOUR_ROTATED_RECT, {15, 20, 50, 40, 30000}}};
  for (const TestContour& contour : contours) {
    const AutoROI roi = RegionOf({contour});
    const TestImage image(OVRA_IMAGE_U8, 60, 60), mask = MaskOf(roi, 60, 60);
    ASSERT_TRUE(ovraSetROIColor(roi, &kRed) && ovraOverlayROI(image, roi, 0, nullptr, nullptr));
    const TestImage covered = Covered(image);
    EXPECT_GT(AreaOf(image), 80);
    for (int i = 60; i < 59 * 60; ++i) {
      int inside = 0;
      for (int k = 0; k < 9 && covered.at<PixelU8>(i % 60, i / 60); ++k)
        inside += mask.at<PixelU8>(i % 60 + k % 3 - 1, i / 60 + k / 3 - 1);
      EXPECT_TRUE(!covered.at<PixelU8>(i % 60, i / 60) || (inside > 0 && inside < 9))
          << contour.kind << " at " << i;
    }
  }
}

TEST(Overlay, MergingShowsThePaletteOrTheSpreadLevelsAndAlsoWorksInPlace) {
  const TestImage image = ImageOf<PixelU8>({{0, 1, 2, 1}});
  const Point_struct corners[] = {{3, 0}, {9, 0}, {3, 9}};
  const RGB_struct palette[] = {kRed, {200, 0, 0, 0}};
  ASSERT_TRUE(ovraOverlayClosedContour(image, corners, 3, &kRed, OVRA_DRAW_HIGHLIGHT, nullptr));
  ASSERT_TRUE(ovraMergeOverlay(image, image, palette, 2, nullptr));
  EXPECT_EQ(AllPixels<PixelBits<uint32_t>>(image),
            (std::vector<uint32_t>{kHostRed, 200, 0, 0x800064}));
  EXPECT_FALSE(OverlayOf(image).HasItems());

  const TestImage deep = ImageOf<PixelI16>({{-1000, 0, 4095}});
  EXPECT_EQ(AllPixels<PixelBits<uint32_t>>(Merged(deep)),
            (std::vector<uint32_t>{0, 0x323232, 0xFFFFFF}));
  ThrowIfError(SetBitDepth(deep, 13));
  EXPECT_EQ(AllPixels<PixelBits<uint32_t>>(Merged(deep)), (std::vector<uint32_t>{0, 0, 0x7F7F7F}));
}

TEST(Overlay, GroupsAreCopiedRecolouredAndClearedByName) {
  const TestImage source(OVRA_IMAGE_U8, 3, 1), copy = source;
  ASSERT_TRUE(ovraOverlayLine(source, {0, 0}, {0, 0}, &kRed, "a") &&
              ovraOverlayLine(source, {1, 0}, {1, 0}, &kRed, "b"));
  ASSERT_TRUE(ovraOverlayLine(copy, {2, 0}, {2, 0}, &kRed, nullptr) &&
              ovraCopyOverlay(copy, source, "b"));
  const SetOverlayColorInfo_struct blue{"b", 0xFF, 0};
  ASSERT_TRUE(ovraSetOverlayColor(copy, &blue, 1));
  EXPECT_EQ(AllPixels<PixelBits<uint32_t>>(Merged(copy)),
            (std::vector<uint32_t>{0, 0xFF, kHostRed}));
  EXPECT_TRUE(SamePixels(Covered(source, "a"), Drawn({"#.."})));

  HostError error;
  const auto name = HostText("b");
  const HostArray<GWHandle> names{name};
  const HostArray<GW_OverlayProperty> properties{{2, 5}, {7, 9}};
  GW_SetOverlayProperties(copy.ref(), names, properties, &error);
  OverlayProperties_struct read;
  ASSERT_TRUE(ovraGetOverlayProperties(copy, "b", &read));
  EXPECT_EQ(std::to_array(read.values), (OverlayProperties{0, 0, 5, 9}));
  GW_ClearImageOverlay2(copy.ref(), &error, names);
  EXPECT_TRUE(SamePixels(Covered(copy), Drawn({"..#"})));
  GW_SetOverlayProperties(copy.ref(), names, HostArray<GW_OverlayProperty>{{4, 1}, {9, 1}}, &error);
  EXPECT_EQ(error.Take(), kDuplicateOverlayProperty);
}

TEST(Overlay, TheHostsContoursTakeTheLastColourAndItsLonePointServesAnEmptyList) {
  const TestImage image(OVRA_IMAGE_U8, 4, 1);
  HostRegion points(RegionOf(
      {{OVRA_CONTOUR_POINT, {0, 0}}, {OVRA_CONTOUR_POINT, {1, 0}}, {OVRA_CONTOUR_POINT, {2, 0}}}));
  HostError error;
  const Point_struct lone{3, 0};
  GW_OverlayROI(image.ref(), points, HostArray<uint32_t>{1, 2}, nullptr, &error);
  GW_OverlayPoints(image.ref(), &lone, nullptr, &kHostRed, &error);
  EXPECT_EQ(AllPixels<PixelBits<uint32_t>>(Merged(image)),
            (std::vector<uint32_t>{1, 2, 2, kHostRed}));
}

TEST(Overlay, HugeAndUndefinedShapesCostOnlyWhatIsVisible) {
  constexpr int32_t kFar = INT32_MAX;
  const TestImage image(OVRA_IMAGE_U8, 40, 30), turned;
  const Point_struct corners[] = {{-kFar, -kFar}, {kFar, kFar}, {INT32_MIN, kFar}};
  const PointFloat wild[] = {{NAN, 1}, {3e38f, -3e38f}, {5, 5}, {INFINITY, 0}};
  const OverlayTextOptions_struct huge{nullptr, kFar, 1, 1, 1, 1, 1, 2, {}, 33};
  ASSERT_TRUE(ovraOverlayLine(image, corners[0], corners[1], &kRed, nullptr));
  EXPECT_EQ(AreaOf(image), 30);
  for (const uint32_t mode : {OVRA_DRAW_OUTLINE, OVRA_DRAW_FILL}) {
    for (const OverlayArc_struct arc :
         {OverlayArc_struct{{-kFar / 2, 9, kFar, kFar}, 90, 270}, {{0, 0, 9, 9}, NAN, 1e300}}) {
      ASSERT_TRUE(ovraOverlayArc(image, &arc, &kRed, mode, nullptr) &&
                  ovraOverlayOval(image, arc.box, &kRed, mode, nullptr));
    }
    ASSERT_TRUE(ovraOverlayClosedContour(image, corners, 3, &kRed, 4 * mode, nullptr));
    ASSERT_TRUE(ovraOverlayLines3(image, wild, 4, 0, &kRed, "", 0, mode ? kFar : 1));
    ASSERT_TRUE(ovraOverlayText(image, mode ? corners[2] : Point_struct{5, 5}, "huge", &kRed, &huge,
                                nullptr));
    ASSERT_TRUE(ovraOverlayBitmap(image, corners[mode], &kRed, 1, 1, nullptr));
  }
  Merged(image);
  ThrowIfError(RotateAndDuplicateImOverlays(image, image, 17, true, 0, 0));
  Merged(image);
  ThrowIfError(ScaleImOverlays(image, 1e300, 1e-300));
  Merged(image);
}

TEST(Overlay, TheHostsFormsPaintWhatThoseOfCDo) {
  const TestImage inC(OVRA_IMAGE_U8, 60, 50), inHost = inC, copy = inC, merged;
  const Point_struct a{2, 3}, b{20, 9}, c{40, 2}, path[] = {b, c, {55, 20}};
  const PointFloat finePath[] = {{3, 45}, {50.5, 40}};
  const OverlayArc_struct arc{{12, 30, 15, 21}, 10, 200};
  const RGB_struct bitmap[] = {kRed, kBlue};
  ASSERT_TRUE(ovraOverlayLine(inC, a, b, &kRed, nullptr) &&
              ovraOverlayOpenContour(inC, path, 3, &kRed, nullptr) &&
              ovraOverlayLines3(inC, finePath, 2, 0, &kRed, "", 0, 3) &&
              ovraOverlayRect(inC, {12, 1, 5, 8}, &kRed, OVRA_DRAW_HIGHLIGHT, nullptr) &&
              ovraOverlayOval(inC, {12, 11, 9, 14}, &kRed, OVRA_DRAW_FILL, nullptr) &&
              ovraOverlayArc(inC, &arc, &kRed, OVRA_DRAW_OUTLINE, nullptr) &&
              ovraOverlayText(inC, b, "Ag", &kRed, nullptr, nullptr) &&
              ovraOverlayBitmap(inC, c, bitmap, 1, 2, nullptr));

  HostError error;
  const RectBounds rect{1, 12, 9, 17}, oval{11, 12, 25, 21}, arcBox{30, 12, 51, 27};
  const GW_Font font{{0, nullptr, 12, 0, 0, 0, 0, 0, 0}, 0, 0, 0};
  const uint32_t noBackground = 1 << 24;
  GW_OverlayLine(inHost.ref(), &a, &b, &kHostRed, &error);
  GW_OverlayLines(inHost.ref(), HostArray<Point_struct>{b, c, path[2]}, 0, &kHostRed, &error);
  GW_OverlayLines3(inHost.ref(), HostArray<PointFloat>{finePath[0], finePath[1]}, 0, &kHostRed,
                   &error, nullptr, 0, 3);
  GW_OverlayRect(inHost.ref(), &rect, 2, &kHostRed, &error);
  GW_OverlayOval(inHost.ref(), &oval, 1, &kHostRed, &error);
  GW_OverlayArc(inHost.ref(), &arcBox, 10, 200, 0, &kHostRed, &error);
  GW_OverlayText(inHost.ref(), "Ag", &b, &kHostRed, &noBackground, &font, &error);
  GW_OverlayBitmap(inHost.ref(), &c, HostArray2D<uint32_t>(2, 1, {kHostRed, 0xFF}), &error);
  GW_OverlayLine2(inHost.ref(), &a, &c, &kHostRed, &error, HostText("other"));
  GW_CopyImageOverlay(inHost.ref(), copy.ref(), &error);
  GW_ClearImageOverlay2(copy.ref(), &error, HostArray<GWHandle>{HostText("other")});
  GW_MergeOverlay(copy.ref(), merged.ref(), nullptr, &error);
  ASSERT_EQ(error.Take(), kSuccess);
  EXPECT_TRUE(SamePixels(merged, Merged(inC)));
}

TEST(Overlay, Refusals) {
  const TestImage image(OVRA_IMAGE_U8, 4, 4);
  const OverlayTextOptions_struct badAlignment{nullptr, 12, 0, 0, 0, 0, 0, 3, {}, 0};
  EXPECT_EQ(Outcome(ovraOverlayOval(image, {}, &kRed, OVRA_DRAW_HIGHLIGHT, nullptr)), kBadDrawMode);
  EXPECT_EQ(Outcome(ovraOverlayRect(image, {0, 0, -1, 1}, &kRed, 9, nullptr)), kBadRectangle);
  EXPECT_EQ(Outcome(ovraOverlayText(image, {}, "", &kRed, &badAlignment, nullptr)),
            kBadSecondTextAlignment);
  EXPECT_EQ(Outcome(ovraOverlayROI(image, AutoROI(), OVRA_POINT_AS_BITMAP, nullptr, nullptr)),
            kNullPointer);
  EXPECT_EQ(Outcome(ovraOverlayMetafile(image, &kRed, {}, nullptr)), kFileTypeNotSupported);
  EXPECT_FALSE(OverlayOf(image).HasItems());
}

TEST(FlatForm, EveryTypeComesBackWithItsOverlayAndCustomData) {
  for (uint32_t type = 0; type < 8; ++type) {
    const TestImage image = RandomImage(type, 45, 33), back;
    MarkWithEveryShape(image);
    ASSERT_TRUE(ovraWriteCustomData(image, "lot", "1234", 5));
    uint32_t size;
    const CallerResult<void> flat(ovraFlatten(image, 0, 0, 0, &size));
    ASSERT_EQ(Outcome(ovraUnflatten(back, flat.get(), size)), kSuccess);
    EXPECT_TRUE(SamePixels(back, image));
    EXPECT_TRUE(SamePixels(Merged(back), Merged(image)));
    EXPECT_STREQ(
        static_cast<char*>(CallerResult<void>(ovraReadCustomData(back, "lot", nullptr)).get()),
        "1234");
    EXPECT_FALSE(ovraUnflatten(back, flat.get(), size / 2));
    EXPECT_TRUE(SamePixels(back, image));
  }
}

TEST(FlatForm, ADamagedOverlayIsRefusedOrPaintsSomething) {
  const TestImage image(OVRA_IMAGE_U8, 45, 33), back = image;
  MarkWithEveryShape(image);
  StoredAttachments stored;
  ThrowIfError(SaveAttachments(image, &stored));
  for (size_t i = 0; i < stored.overlay.size(); i += 3) {
    StoredAttachments damaged = stored;
    damaged.overlay[i] ^= 0x7F;
    if (LoadAttachments(back, damaged) == kSuccess) Merged(back);
  }
}

TEST(FlatForm, TheHostsRecordHoldsTheNameAndBothLengths) {
  const TestImage image = RandomImage<PixelU8>(3, 2), back;
  ThrowIfError(SetImageName(image, "ab"));
  const HostArray<char> record;
  HostError error;
  GW_Flatten(image.ref(), 0, 0, 0, HostText("....mid...."), record, &error);
  const std::string_view bytes = HostString(record), flat = bytes.substr(13);
  EXPECT_EQ(bytes.substr(0, 13), std::string("\0\0\0\2abmid\0\0\0", 12) + char(flat.size()));
  ASSERT_TRUE(ovraUnflatten(back, flat.data(), flat.size()));
  EXPECT_TRUE(SamePixels(back, image));
  GW_Flatten(image.ref(), 0, 0, 0, HostText("short"), record, &error);
  EXPECT_EQ(error.Take(), kDataEndEarly);
}

TEST(ImageString, IsTheSameInBothInterfacesAndReadsBack) {
  const TestImage image = RandomImage<PixelU8>(9, 5), back;
  const CallerResult<ImageString_struct> string(ovraWriteBMPString(image, 1, nullptr));
  const HostArray<uint8_t> hostString;
  HostError error;
  const uint32_t compress = 1;
  GW_WriteBMPString(image.ref(), hostString, nullptr, 1, &compress, &error);
  EXPECT_EQ(hostString.elements(), std::vector(string->bytes, string->bytes + string->size));
  ASSERT_TRUE(ovraUnflatten(back, string->bytes, string->size));
  EXPECT_TRUE(SamePixels(back, image));
}

TEST(ImageString, TakesTheSameOptionsInBothInterfaces) {
  const TestImage image = RandomImage<PixelU8>(9, 5);
  const HostArray<uint8_t> jpeg, png, tiff;
  HostError error;
  const uint32_t quality = 300;
  GW_WriteJPEGString(image.ref(), jpeg, nullptr, 1, &quality, &error);
  GW_WritePNGString(image.ref(), png, nullptr, 1, &quality, &error);
  GW_WriteTIFFString(image.ref(), tiff, nullptr, 0, nullptr, &error);
  const auto bytesOf = [](ImageString_struct* result) {
    const CallerResult<ImageString_struct> string(result);
    return std::vector(string->bytes, string->bytes + string->size);
  };
  EXPECT_EQ(jpeg.elements(), bytesOf(ovraWriteJPEGString(image, quality, nullptr)));
  EXPECT_EQ(png.elements(), bytesOf(ovraWritePNGString(image, quality, 0, nullptr)));
  EXPECT_EQ(tiff.elements(), bytesOf(ovraWriteTIFFString(image, nullptr, nullptr)));
}

TEST(ExtraInfo, IsCopiedByKindAndNoCallCostsTheImageItsTemplate) {
  const TestImage source(OVRA_IMAGE_U8, 4, 4), bare = source, target = source;
  const ScopedClasses<TestTemplate> classes;
  TestTemplate::Attach(target, std::make_shared<std::string>("learnt"));
  uint32_t changed = 9, count;
  ASSERT_TRUE(ovraCopyLumenoInfo(bare, target, &changed) &&
              ovraCopyLumenoInfo(target, target, &count));
  ASSERT_TRUE(ovraSetOverlayColor(target, nullptr, 0) && ovraCopyOverlay(target, target, nullptr) &&
              ovraRemoveLumenoInfo2(target, 0));
  EXPECT_EQ(changed, 0u);
  const Point_struct point{};
  const OverlayProperties_struct properties{};
  ASSERT_TRUE(ovraSetOverlayProperties(target, nullptr, &properties) &&
              ovraClearOverlay(target, nullptr) &&
              ovraOverlayROI(target, AutoROI(), 0, nullptr, "") &&
              ovraOverlayOpenContour(target, &point, 0, &kRed, nullptr) &&
              ovraOverlayPoints(target, &point, 0, &kRed, 1, 0, nullptr, nullptr));
  ovraRemoveCustomData(target, "absent");

  ASSERT_TRUE(ovraWriteCustomData(source, "b", "", 0) && ovraWriteCustomData(target, "a", "x", 1));
  ASSERT_TRUE(ovraOverlayLine(source, {}, {}, &kRed, nullptr));
  const HostArray<uint32_t> kinds, present;
  HostError error;
  GW_CopyLumenoInfo(source.ref(), target.ref(), kinds, &error);
  EXPECT_EQ(kinds.elements(), (std::vector<uint32_t>{2, 6}));
  const CallerResult<char*> keys(ovraEnumerateCustomKeys(target, &count));
  EXPECT_EQ(std::vector<std::string>(keys.get(), keys.get() + count),
            (std::vector<std::string>{"a", "b"}));
  GW_RemoveLumenoInfo2(target.ref(), HostArray<uint32_t>{2}, &error);
  GW_IsLumenoInfoPresent2(target.ref(), HostArray<uint32_t>{0, 1, 2, 38}, present, &error);
  EXPECT_EQ(present.elements(), (std::vector<uint32_t>{1, 0, 0, 1}));
  EXPECT_TRUE(KindsOf(target) & kInfoPatternTemplate);
}

TEST(Palette, RunsThroughItsPointsInAnyOrder) {
  const HostArray<PaletteEntry_struct> palette;
  HostError error;
  GW_CreatePalette(HostArray<PaletteColorPoint_struct>{{0x0000FF, 200}, {0xC80000, 100}}, 0,
                   palette, 0, &error);
  const auto entries = palette.elements();
  EXPECT_EQ((std::array{entries.at(0), entries.at(150), entries.at(255)}),
            (std::array<PaletteEntry_struct, 3>{{{200, 0, 0}, {100, 0, 128}, {0, 0, 255}}}));
  const CallerResult<ColorTable_struct> table(ovraGetPalette(OVRA_PALETTE_LABELS));
  EXPECT_EQ(std::pair(table->count, std::bit_cast<uint32_t>(table->colours[1])),
            std::pair(256, kHostRed));
}

}  // namespace
