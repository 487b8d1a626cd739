/*
 * Runs the flat field correction through its C and host entry points on small drawn images whose
 * results can be worked out by hand, and on random or synthetic ones checked against another
 * result. A successful call may leave a table attached to the flat field image, so the order of
 * calls on one image matters: later calls can reuse, replace or drop what an earlier one left. The
 * last tests feed hand-built tables to the loader and share one flat field between threads.
 */
#include <thread>

#include "ovra/files.h"
#include "private/flat_field.h"
#include "testing/checks.h"
#include "testing/files.h"
#include "testing/lit_scenes.h"
#include "testing/regions.h"
#include "threshold/flatfield/correction_table.h"

namespace {

TestImage Corrected(const GRImage_struct* source, const GRImage_struct* flatField,
                    const GRImage_struct* dark, FlatFieldCorrectionOptions options = {},
                    const ROI_struct* roi = nullptr) {
  // The result needs the type of the source but no size, which the correction sets itself.
  TestImage result(source->type);
  EXPECT_EQ(Outcome(ovraFlatFieldCorrection(source, result, flatField, dark, roi, &options)),
            kSuccess);
  return result;
}

bool HasTable(const TestImage& image) {
  // Starts at neither 0 nor 1, so a call that writes nothing does not pass for a table that was
  // found.
  uint32_t present = 7;
  HostError error;
  Priv_IsFlatFieldTablePresent(image.ref(), &present, &error);
  return present == 1;
}

TEST(FlatFieldCorrection, PixelRules) {
  const auto row = [](std::initializer_list<int16_t> pixels) {
    return ImageOf<PixelI16>({pixels});
  };
  // The distinct differences are 0, 25, 50, 100 and 200.
  const TestImage flat = row({10, 35, 60, 110, 210, 210, 210}),
                  dark = row({10, 10, 10, 10, 10, 10, 10});
  // Less the dark image this is 7, 29990, 7, 7, 7, -7 and -32768, the last one limited to the
  // range of the type. Each is multiplied by the middle difference 50 and divided by its own:
  // 29990 * 50 / 25 is limited to 32767, 7 * 50 / 100 = 3.5 is cut to 3, and -32768 * 50 / 200
  // gives -8192. Where the difference is 0 the 7 stays.
  const TestImage source = row({17, 30000, 17, 17, 17, 3, -32768});
  for (const int storeTable : {0, 1}) {
    EXPECT_TRUE(SamePixels(Corrected(source, flat, dark, {NAN, 0, storeTable}),
                           row({7, 32767, 7, 3, 1, -1, -8192})));
  }
  // A scale of 2 doubles the factors, but not where the difference is 0: the first pixel stays 7.
  // The scales NAN and 0 count as 1.
  EXPECT_TRUE(
      SamePixels(Corrected(source, flat, dark, {2, 0, 0}), row({7, 32767, 14, 7, 3, -3, -16384})));
  // Of the two distinct values 4 and 8 the lower is the reference, so 8 * 4 / 8 and 4 * 4 / 4 both
  // give 4.
  EXPECT_TRUE(SamePixels(Corrected(Drawn({"884"}), Drawn({"884"}), nullptr), Drawn({"444"})));
}

TEST(FlatFieldCorrection, ByRowUsesColumnMeans) {
  // The column means are 3, 5 and 9 for the flat field and 3, 1 and 1 for the dark image. By row
  // only the widths have to agree, so the heights of 2 and 3 may differ.
  const TestImage flat = Drawn({"249", "469"}), dark = Drawn({"301", "311", "321"});
  const TestImage source = Drawn({"959", "333"});
  for (const int storeTable : {0, 1}) {  // differences 0, 4 and 8
    EXPECT_TRUE(
        SamePixels(Corrected(source, flat, dark, {0, 1, storeTable}), Drawn({"644", ".21"})));
  }
  const FlatFieldCorrectionOptions byRow{0, 1, 0};
  EXPECT_EQ(
      Outcome(ovraFlatFieldCorrection(source, source, Drawn({"22"}), nullptr, nullptr, &byRow)),
      kSizesDiffer);
}

TEST(FlatFieldCorrection, TheHostMayGiveOnlyADarkImage) {
  const TestImage source = Drawn({"59", "71"}), dark = Drawn({"12", "23"}), result;
  HostError error;
  const auto subtract = [&](const TestImage& offsets, uint32_t byRow) {
    GW_FlatFieldCorrection(source.ref(), result.ref(), nullptr, offsets.ref(), nullptr, 0, byRow, 0,
                           &error);
    return error.Take();
  };
  EXPECT_EQ(subtract(dark, 0), kSuccess);
  EXPECT_TRUE(SamePixels(result, Drawn({"47", "5."})));
  EXPECT_EQ(subtract(dark, 1), kSuccess);
  // The column means 1.5 and 2.5 give 3 for 5 - 1.5 and 6 for 9 - 2.5, so a half lowers the
  // result. 1 - 2.5 ends at 0.
  EXPECT_TRUE(SamePixels(result, Drawn({"36", "5."})));
  EXPECT_EQ(subtract(Drawn({"1"}), 1), Status(-1));
  GW_FlatFieldCorrection(source.ref(), result.ref(), nullptr, nullptr, nullptr, 0, 0, 0, &error);
  EXPECT_EQ(error.Take(), kNoFlatFieldImage);
}

TEST(FlatFieldCorrection, OnlyTheRegionChangesWhicheverImageIsWritten) {
  const TestImage images[] = {RandomImage<PixelU8>(30, 20, 1), RandomImage<PixelU8>(30, 20, 2),
                              RandomImage<PixelU8>(30, 20, 3)};
  const TestImage everywhere = Corrected(images[0], images[1], images[2]);
  const FlatFieldCorrectionOptions options{};
  // The rectangles reach over the left edge or miss the image, which is 30 wide, altogether; the
  // latter must change nothing.
  for (const std::vector<TestContour>& contours : std::vector<std::vector<TestContour>>{
           {{OVRA_CONTOUR_RECT, {-5, 3, 12, 9}}},
           {{OVRA_CONTOUR_RECT, {40, 3, 50, 9}}},
           {{OVRA_CONTOUR_ROTATED_RECT, {5, 6, 25, 14, 30000}}},
           {{OVRA_CONTOUR_RECT, {1, 1, 9, 9}}, {OVRA_CONTOUR_OVAL, {12, 8, 35, 19}}}}) {
    const AutoROI roi = RegionOf(contours);
    const TestImage expected = images[0];
    ASSERT_EQ(ImageToImage(expected, everywhere, nullptr, {0, 0, 30, 20}, MaskOf(roi, 30, 20)),
              kSuccess);
    EXPECT_TRUE(SamePixels(Corrected(images[0], images[1], images[2], {}, roi), expected));
    // The destination is in turn the source, the flat field and the dark image. Each round needs
    // fresh copies, as the call before has overwritten one of them.
    for (int written = 0; written < 3; ++written) {
      const std::vector<TestImage> in(images, images + 3);
      EXPECT_TRUE(ovraFlatFieldCorrection(in[0], in[written], in[1], in[2], roi, &options));
      EXPECT_TRUE(SamePixels(in[written], expected)) << written;
    }
  }
}

TEST(FlatFieldCorrection, Refusals) {
  const TestImage image = Drawn({"12"}), real(OVRA_IMAGE_FLOAT, 2, 1), result;
  // `dark` is a void pointer so that a string can be passed where an image is expected.
  const auto correct = [&](const GRImage_struct* flat, const void* dark, const ROI_struct* roi) {
    const FlatFieldCorrectionOptions options{};
    return Outcome(ovraFlatFieldCorrection(
        image, result, flat, static_cast<const GRImage_struct*>(dark), roi, &options));
  };
  EXPECT_EQ(correct(nullptr, image, nullptr), kNotAnImage);
  EXPECT_EQ(correct(image, "no image", nullptr), kNotAnImage);
  EXPECT_EQ(correct(real, nullptr, nullptr), kTypesDiffer);
  EXPECT_EQ(correct(result, nullptr, nullptr), kNoPixels);
  EXPECT_EQ(correct(Drawn({"1"}), nullptr, nullptr), kSizesDiffer);
  EXPECT_EQ(correct(image, Drawn({"1"}), nullptr), kSizesDiffer);
  EXPECT_EQ(correct(image, nullptr, RegionOf({{OVRA_CONTOUR_LINE, {0, 0, 1, 1}}})),
            kRegionNotClosed);
  // An oval alone is refused, though a region of a rectangle and an oval is accepted above.
  EXPECT_EQ(correct(image, nullptr, RegionOf({{OVRA_CONTOUR_OVAL, {0, 0, 4, 4}}})),
            kContourTypeNotSupported);
}

TEST(FlatFieldCorrection, AKeptTableLevelsAVignettedSceneAlsoFromAFile) {
  const auto dark = NoisyImage<PixelU16>(64, 48, 30, [](int, int) { return 900; });
  const auto gain = NoisyImage<PixelU16>(
      64, 48, 300, [](int, int) { return 10000; }, 2);
  // Light falls to 1 - 1600 / 3600, about 0.56, in the corner (0, 0). As both shots share dark
  // image, vignetting and gain, (scene - dark) / (flat - dark) is 30000 / 50000 = 0.6 everywhere
  // but for rounding, and the result is level.
  const auto shot = [&](double light) {
    return NoisyImage<PixelU16>(64, 48, 0, [&](int x, int y) {
      const double vignetting = 1 - ((x - 32) * (x - 32) + (y - 24) * (y - 24)) / 3600.0;
      return dark.at<PixelU16>(x, y) + light * vignetting * gain.at<PixelU16>(x, y) / 10000;
    });
  };
  const TestImage flat = shot(50000), scene = shot(30000), loaded;
  const TestImage level = Corrected(scene, flat, dark, {0, 0, 1});
  const auto [least, most] = std::ranges::minmax(AllPixels<PixelU16>(level));
  EXPECT_LT(most - least, 0.0005 * least);

  const TestFolder folder;
  ASSERT_TRUE(ovraWriteLumenoFile(flat, folder / "flat.png", nullptr));
  ASSERT_TRUE(ovraReadLumenoFile(loaded, folder / "flat.png", nullptr, nullptr));
  // The table went into the file with the flat field. It already holds the dark image and the
  // scale, so the null dark image and the scale of 5 given here have no effect.
  EXPECT_TRUE(SamePixels(Corrected(scene, loaded, nullptr, {5, 0, 1}), level));
}

TEST(FlatFieldCorrection, TheTableGoesWhenItIsNotWantedOrOutOfDate) {
  const TestImage flat = Drawn({"248", "842"});
  EXPECT_FALSE(HasTable(flat));
  Corrected(flat, flat, nullptr, {0, 0, 1});
  EXPECT_TRUE(HasTable(flat));
  // The kept table is by pixel and would turn every pixel into 4. By row the column means are 5, 4
  // and 5, so a new table must be made, and 8 becomes 7.
  EXPECT_TRUE(SamePixels(Corrected(flat, flat, nullptr, {0, 1, 1}), Drawn({"147", "741"})));
  Corrected(flat, flat, nullptr, {0, 0, 0});
  EXPECT_FALSE(HasTable(flat));

  const FlatFieldCorrectionOptions keep{0, 0, 1};
  // The flat field is its own destination here. Its new pixels no longer match the table, which
  // must not stay even though it was asked for.
  EXPECT_TRUE(ovraFlatFieldCorrection(flat, flat, flat, nullptr, nullptr, &keep));
  EXPECT_FALSE(HasTable(flat));
}

// Writes the fields in the order in which FlatFieldCorrectionInfoData reads them, but without its
// checks, so that tables that do not fit together can be stored too.
struct StoredTable {
  void Exchange(PropertyExchange& exchange) {
    uint32_t hasDark = 1;
    float scale = 0, reserved = -1;
    ThrowIfError(DoImagePropertyExchange(table, exchange));
    exchange(hasDark);
    ThrowIfError(DoImagePropertyExchange(dark, exchange));
    exchange(scale, reserved, byRow);
  }
  TestImage table, dark;
  uint32_t byRow;
};

TEST(FlatFieldCorrection, AStoredTableMustBeWholeAndFitTogether) {
  const auto load = [](std::span<const uint8_t> bytes) {
    FlatFieldCorrectionInfoData data;
    return StatusOf([&] { Lumeno::LoadFromBytes(bytes, data); });
  };
  const TestImage table(OVRA_IMAGE_FLOAT, 2, 2), dark(OVRA_IMAGE_U8, 2, 2);
  // In turn: a table that is not float, a dark image that is not U8, a by-row table with two rows,
  // a dark image of another size, and images without pixels.
  for (StoredTable bad : {StoredTable{dark, dark, 0},
                          {table, table, 0},
                          {table, dark, 1},
                          {table, Drawn({"11"}), 0},
                          {TestImage(OVRA_IMAGE_FLOAT), TestImage(), 0}})
    EXPECT_EQ(load(Lumeno::SaveToBytes(bad)), kBadFileFormat);

  StoredTable good{table, dark, 0};
  const std::vector<uint8_t> bytes = Lumeno::SaveToBytes(good);
  EXPECT_EQ(load(bytes), kSuccess);
  for (size_t length = 0; length < bytes.size(); ++length)
    EXPECT_EQ(load(std::span(bytes).first(length)), kDataEndEarly) << length;
}

TEST(FlatFieldCorrectionThreads, ShareOneFlatFieldWhileItsTableComesAndGoes) {
  const TestImage source = RandomImage<PixelU8>(40, 30, 1), flat = RandomImage<PixelU8>(40, 30, 2);
  const auto work = [&](int byRow, int storeTable) {
    const TestImage first = Corrected(source, flat, nullptr, {0, byRow, storeTable});
    for (int i = 0; i < 100; ++i)
      ASSERT_TRUE(SamePixels(Corrected(source, flat, nullptr, {0, byRow, storeTable}), first));
  };
  // The three threads want different tables on the same image, yet each must keep getting its own
  // first result. The threads are declared last, so they are joined before the images they use are
  // destroyed.
  const std::jthread keeping(work, 0, 1), replacing(work, 1, 1), dropping(work, 0, 0);
}

}  // namespace
