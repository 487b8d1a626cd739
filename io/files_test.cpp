/*
 * Tests the file functions of both families, ovra and GW, on files in a test folder: choice of
 * format, order of argument checks, outputs after failures, palettes, options, file information
 * and text encoding. FileExports gives each of its tests a folder, a random source image, a
 * destination image and an error struct. Several tests write with one family and read or compare
 * with the other, so that the two cannot drift apart. The last test runs six threads on shared
 * images and files.
 */
#include "ovra/files.h"

#include <array>
#include <cstring>
#include <thread>

#include "gw/files.h"
#include "platform/services/attachments/custom_data.h"
#include "platform/services/attachments/overlays.h"
#include "platform/services/images/palettes.h"
#include "testing/checks.h"
#include "testing/files.h"

namespace {

std::string TypeNameOf(const char* path) {
  HostArray<char> name;
  HostError error;
  GW_GetFileInfo(path, name, nullptr, nullptr, nullptr, nullptr, &error);
  return std::string(HostString(name));
}

class FileExports : public testing::Test {
 protected:
  const TestFolder folder;
  // Declared after folder because it is built from it. The name has no extension, so ovraWriteFile
  // would refuse it; the tests write it with the functions that fix the format themselves.
  const TestFile file = folder / "file";
  const TestImage source = RandomImage<PixelU8>(70, 40);
  TestImage image;
  HostError error;
};

TEST_F(FileExports, TheLastExtensionChoosesTheFormat) {
  // JPEG2000 is a type name but not an extension, and in "a.png.x" the last extension counts.
  for (const char* name : {"none", "a.", "a.gif", "a.jpegx", "a.tiff2", "a.JPEG2000", "a.png.x"}) {
    EXPECT_EQ(Outcome(ovraWriteFile(source, folder / name, nullptr)), kFileTypeNotSupported)
        << name;
  }
  // The type is settled before a file is created, so refused names leave nothing behind.
  EXPECT_EQ(folder.EntryCount(), 0);
  for (const auto& [name, type] : {std::pair{"a.bmp", "BMP"},
                                   {"a.Tif", "TIFF"},
                                   {"a.TIFF", "TIFF"},
                                   {"a.jpg", "JPEG"},
                                   {"a.jpeg", "JPEG"},
                                   {"a.bmp.png", "PNG"},
                                   {"a.tqmx", "TQMX"},
                                   {"a.tqx", "TQMX"},
                                   {"a.jp2", "JPEG2000"}}) {
    ASSERT_EQ(Outcome(ovraWriteFile(source, folder / name, nullptr)), kSuccess) << name;
    EXPECT_EQ(TypeNameOf(folder / name), type);
  }
}

TEST_F(FileExports, OrderOfChecks) {
  // ovraWriteFile looks at the name before the image; the other functions here that take an image
  // look at the image first.
  EXPECT_EQ(Outcome(ovraWriteFile(nullptr, nullptr, nullptr)), kNullPointer);
  EXPECT_EQ(Outcome(ovraWriteFile(nullptr, "a.gif", nullptr)), kFileTypeNotSupported);
  EXPECT_EQ(Outcome(ovraWriteFile(nullptr, "a.png", nullptr)), kNotAnImage);
  EXPECT_EQ(Outcome(ovraWritePNGFile(nullptr, nullptr, 0, nullptr)), kNotAnImage);
  EXPECT_EQ(Outcome(ovraWritePNGFile(source, nullptr, 0, nullptr)), kNullPointer);
  EXPECT_EQ(Outcome(ovraReadFile(nullptr, nullptr, nullptr, nullptr)), kNotAnImage);
  EXPECT_EQ(Outcome(ovraReadLumenoFile(image, nullptr, nullptr, nullptr)), kNullPointer);
  EXPECT_EQ(Outcome(ovraGetFileInfo(nullptr, 0, 0, 0, 0, 0, 0)), kNullPointer);
}

TEST_F(FileExports, FailuresLeaveOutputsAndLocksAlone) {
  // The alpha of 4 and the count of -1 are marks that show whether a failed read has stored
  // anything.
  RGB_struct table[256] = {{1, 2, 3, 4}};
  int32_t count = -1;
  EXPECT_EQ(Outcome(ovraReadFile(image, file, table, &count)), kCannotReadFile);
  file.Write("no image");
  EXPECT_EQ(Outcome(ovraReadLumenoFile2(image, file, 0, table, &count)), kBadFileFormat);
  EXPECT_EQ(Outcome(ovraWriteBMPFile(source, folder / "no/file", 0, nullptr)), kCannotWriteFile);
  // The refused write must not have emptied the existing file, whose content is compared below.
  EXPECT_EQ(Outcome(ovraWriteJPEGFile(TestImage(OVRA_IMAGE_I16, 1, 1), file, 750, nullptr)),
            kTypeNotSupported);
  EXPECT_EQ(std::tuple(count, table[0].alpha, file.Content()), std::tuple(-1, 4, "no image"));

  std::thread([&] {  // would wait for ever for a lock that was kept
    // The write locks source for reading and the last read locks it for writing, so a lock of
    // either kind left over from the failures above would block.
    EXPECT_TRUE(ovraWriteLumenoFile(source, file, nullptr));
    EXPECT_TRUE(ovraReadFile(image, file, nullptr, nullptr));
    EXPECT_TRUE(ovraReadFile(source, file, nullptr, nullptr));
  })
      .join();
}

TEST_F(FileExports, ColourTablesPassBetweenBothFamilies) {
  RGB_struct table[256] = {};
  // The table holds blue, green, red and alpha, the palette red, green and blue, so this entry
  // arrives there as {30, 20, 10}.
  table[7] = {10, 20, 30, 255};
  ASSERT_TRUE(ovraWritePNGFile2(source, file, 750, table, 0));

  HostArray<PaletteEntry_struct> palette;
  uint32_t reserved = 9;
  GW_ReadFile2(image.ref(), file, &reserved, 1, 0, nullptr, 0, palette, &error);
  ASSERT_EQ(error.Take(), kSuccess);
  EXPECT_TRUE(SamePixels(image, source));
  EXPECT_EQ(reserved, 0u);
  ASSERT_EQ(palette.elements().size(), 256u);
  EXPECT_EQ(palette.elements()[7], (PaletteEntry_struct{30, 20, 10}));

  const uint32_t compress = 1;
  GW_WriteBMPFile(source.ref(), file, palette, 1, &compress, &error);
  int32_t count = -1;
  ASSERT_TRUE(ovraReadFile(image, file, nullptr, &count));
  EXPECT_EQ(count, -1);
  ASSERT_TRUE(ovraReadFile2(image, file, 0, table, &count));
  EXPECT_EQ(count, 256);
  // The alpha of 255 does not come back: colours made from palette entries have alpha 0.
  EXPECT_EQ(std::memcmp(&table[7], std::array<uint8_t, 4>{10, 20, 30, 0}.data(), 4), 0);

  ASSERT_TRUE(ovraWriteJPEGFile(source, file, 750, nullptr));
  ASSERT_TRUE(ovraReadFile(image, file, table, &count));
  // A JPEG file has no palette, so the count becomes 0 and the host array, which held 256 entries,
  // is emptied below.
  EXPECT_EQ(count, 0);
  GW_ReadFile(image.ref(), file, &reserved, 1, nullptr, 0, palette, &error);
  EXPECT_TRUE(palette.elements().empty());
}

TEST_F(FileExports, BothFamiliesPassTheirOptions) {
  const TestImage colour = RandomImage<PixelRGB32>(70, 40);
  const TestFile twin = folder / "twin";
  // The two files must match each other and differ from one written with the defaults. An option
  // dropped by both families would pass the first comparison but fail the second.
  const auto expectSameButNotDefault = [&](const char* defaultName) {
    EXPECT_EQ(error.Take(), kSuccess);
    EXPECT_TRUE(file.Content() == twin.Content()) << defaultName;
    EXPECT_TRUE(ovraWriteFile(colour, folder / defaultName, nullptr));
    EXPECT_FALSE(file.Content() == (folder / defaultName).Content()) << defaultName;
  };
  const uint32_t zero = 0;
  ovraWriteJPEGFile(colour, file, 0, nullptr);
  GW_WriteJPEGFile(colour.ref(), twin, nullptr, 1, &zero, &error);
  expectSameButNotDefault("a.jpg");
  ovraWritePNGFile(colour, file, 0, nullptr);
  GW_WritePNGFile(colour.ref(), twin, nullptr, 1, &zero, &error);
  expectSameButNotDefault("a.png");
  const TIFFWriteOptions_struct tiff{4, OVRA_TIFF_BLACK_IS_ZERO, OVRA_TIFF_LZW};
  ovraWriteTIFFFile(colour, file, &tiff, nullptr);
  GW_WriteTIFFFile(colour.ref(), twin, nullptr, 3, &tiff, &error);
  expectSameButNotDefault("a.tif");
  const JPEG2000WriteOptions_struct advanced{1, 0, 2, 0};
  const GW_JPEG2000Options cluster{0, 4, 1, 0, 2, 0};
  ovraWriteJPEG2000File(colour, file, 0, 4, &advanced, nullptr);
  GW_WriteJPEG2000File(colour.ref(), twin, nullptr, 6, &cluster, &error);
  expectSameButNotDefault("a.jp2");
  // These three share one signature and insist on their options, whereas the TIFF writer accepts
  // null.
  for (const auto write : {GW_WriteBMPFile, GW_WriteJPEGFile, GW_WritePNGFile}) {
    write(colour.ref(), twin, nullptr, 1, /*options=*/nullptr, &error);
    EXPECT_EQ(error.Take(), kNullPointer);
  }

  // Null options must give the same bytes as the default files that expectSameButNotDefault left
  // in the folder.
  ovraWriteTIFFFile(colour, file, nullptr, nullptr);
  EXPECT_TRUE(file.Content() == (folder / "a.tif").Content());
  ovraWriteJPEG2000File(colour, file, 1, 4, nullptr, nullptr);
  EXPECT_TRUE(file.Content() == (folder / "a.jp2").Content());
}

TEST_F(FileExports, FileInformation) {
  const TestImage wide(OVRA_IMAGE_RGBU64, 5, 3);
  // Values other than 1 for the steps show that the scale really travels through the file.
  wide->unit = 4, wide->xStep = 0.5f, wide->yStep = 2;
  ASSERT_TRUE(ovraWriteLumenoFile(wide, file, nullptr));
  uint32_t unit, type, format;
  int32_t width, height;
  float x, y;
  ASSERT_TRUE(ovraGetFileInfo(file, &unit, &x, &y, &width, &height, &type));
  EXPECT_EQ(std::tie(unit, x, y, width, height, type), std::tuple(4u, 0.5f, 2.f, 5, 3, 6u));

  for (const char* name : {"a.bmp", "a.tif", "a.jpg", "a.png", "a.jp2"}) {
    ASSERT_TRUE(ovraWriteFile(TestImage(OVRA_IMAGE_RGB32, 9, 2), folder / name, nullptr));
    GW_FileScale scale;
    GW_GetFileInfo_v2(folder / name, nullptr, &format, &type, &width, &height, &scale, &error);
    ASSERT_EQ(error.Take(), kSuccess);
    EXPECT_EQ(std::tie(format, type, width, height, scale.xStep, scale.unit),
              std::tuple(8u, 4u, 9, 2, 1.f, 0u))
        << name;
  }
}

TEST_F(FileExports, GroupNamesArriveInTheSingleByteEncoding) {
  // The name holds é in UTF-8 as the two bytes C3 A9; in the single-byte form expected at the end
  // it is E9.
  ASSERT_EQ(OverlayLine(source, {0, 0}, {1, 1}, {}, 1, "caf\xC3\xA9"), kSuccess);
  SetEncoding(StringEncoding::kUtf8);
  ASSERT_EQ(SetStringEncodingCustomKey(source), kSuccess);
  ASSERT_TRUE(ovraWriteLumenoFile(source, file, nullptr));
  ASSERT_TRUE(ovraReadLumenoFile(image, file, nullptr, nullptr));
  EXPECT_EQ(OverlayOf(image).groups.at(0).name, "caf\xE9");
}

// All threads share the source, the destination and the files, so a reader meets files that are
// just being replaced.
TEST(FileThreads, ReadersSeeWholeFilesAndWholeImages) {
  const TestFolder folder;
  const TestImage source = RandomImage<PixelU8>(64, 48), shared;
  const auto work = [&] {
    // Private to the thread, so the comparison with source is not disturbed by the reads into
    // shared.
    const TestImage own;
    for (int round = 0; round < 3; ++round) {
      for (const std::string_view name : {"a.png", "a.bmp", "a.tif", "a.jp2", "a.tqx", "a.jpg"}) {
        EXPECT_EQ(Outcome(ovraWriteFile(source, folder / name, nullptr)), kSuccess);
        EXPECT_EQ(Outcome(ovraReadFile(own, folder / name, nullptr, nullptr)), kSuccess);
        // JPEG is lossy, so its pixels may differ from the source.
        EXPECT_TRUE(name == "a.jpg" || SamePixels(own, source)) << name;
        EXPECT_EQ(Outcome(ovraReadLumenoFile(shared, folder / name, nullptr, nullptr)), kSuccess);
        EXPECT_EQ(Outcome(ovraWriteFile(shared, folder / "b.bmp", nullptr)), kSuccess);
        // A failed read must give back its lock on shared, or later calls that use the image would
        // hang.
        EXPECT_EQ(Outcome(ovraReadFile(shared, folder / "no", nullptr, nullptr)), kCannotReadFile);
      }
    }
  };
  std::vector<std::jthread> threads;
  for (int i = 0; i < 6; ++i) threads.emplace_back(work);
  // Destroying a jthread joins it, so the entries are counted after all the work is done.
  threads.clear();
  // The six names and b.bmp make 7: nothing else may be left over from replacing files, and the
  // failed reads must not create "no".
  EXPECT_EQ(folder.EntryCount(), 7);
}

}  // namespace
