/*
 * Tests the image codecs through the public read and write calls. Images are encoded to bytes and
 * decoded again, exactly or within a tolerance, with and without palettes. Files in forms that
 * other programs produce are built by hand or with libpng, libtiff and libjpeg, and some of them
 * must be refused. The parameterized tests at the end damage small files byte by byte and check
 * the status, the target image and the silence of the libraries.
 */
#include <png.h>
#include <tiffio.h>

#include <cstdio>
#include <cstring>

#include <jpeglib.h>  // needs <cstdio> before it

#include "frame/objects/typed_array.h"
#include "platform/services/files/image_files.h"
#include "platform/services/images/convert.h"
#include "testing/checks.h"
#include "testing/files.h"

namespace {

using Bytes = std::vector<uint8_t>;
using Palette = std::vector<PaletteEntry_struct>;

// Plain files do not keep the fourth channel.
TestImage Opaque(TestImage image) {
  // The image was passed by value, so clearing the channel here leaves the caller's pixels alone.
  // Types without a fourth channel pass through unchanged.
  for (int y = 0; y < image->height; ++y) {
    for (int x = 0; x < image->width; ++x) {
      if (image->type == OVRA_IMAGE_RGB32) image.at<PixelRGB32>(x, y).alpha = 0;
      if (image->type == OVRA_IMAGE_RGBU64) image.at<PixelRGBU64>(x, y).alpha = 0;
    }
  }
  return image;
}

Bytes Encoded(const GRImage_struct* image, const FileOptions& options, FilePalette palette = {}) {
  TypedArray1D<uint8_t> bytes;
  EXPECT_EQ(WriteImageStringEx(image, bytes.get(), options, palette), kSuccess);
  return {bytes.begin(), bytes.end()};
}

TestImage Decoded(const Bytes& bytes) {
  TestImage image;
  EXPECT_EQ(UnflattenImage(image, bytes), kSuccess);
  return image;
}

Palette Rainbow() {
  Palette palette;
  // The first two values add up to 255, an odd number, so they differ in every entry. No entry is
  // grey, and ApplyPalette has to choose RGB32.
  for (int i = 0; i < 256; ++i) palette.push_back({uint8_t(i), uint8_t(255 - i), uint8_t(i / 2)});
  return palette;
}

TEST(FileCodecs, LosslessFormatsKeepEveryPixelOfTheTypesThatTheyTake) {
  struct Case {
    FileOptions options;
    std::string_view types;
  };
  // The string lists the type numbers that the encoder accepts; the remaining types up to 7 must
  // be refused.
  for (const Case& c :
       {Case{BmpOptions{}, "04"}, Case{BmpOptions{true}, "04"}, Case{PngOptions{0}, "01467"},
        Case{PngOptions{}, "01467"}, Case{PngOptions{1000}, "01467"}, Case{TiffOptions{}, "012467"},
        Case{TiffOptions{2, OVRA_TIFF_WHITE_IS_ZERO, OVRA_TIFF_PACKBITS}, "012467"},
        Case{TiffOptions{1000, 1, OVRA_TIFF_LZW}, "012467"}, Case{TiffOptions{3, 1, 99}, "012467"},
        Case{Jpeg2000Options{}, "01467"}, Case{Jpeg2000Options{false, 1, false, 99}, "01467"}}) {
    for (uint32_t type = 0; type < 8; ++type) {
      SCOPED_TRACE(testing::Message() << "format " << c.options.index() << ", type " << type);
      const bool taken = c.types.find(char('0' + type)) != c.types.npos;
      TypedArray1D<uint8_t> bytes;
      // An image without pixels shows the order of the checks: the type is judged first, and only
      // an accepted type gets as far as kNoPixels.
      EXPECT_EQ(WriteImageStringEx(TestImage(type), bytes.get(), c.options),
                taken ? kNoPixels : kTypeNotSupported);
      if (!taken) continue;
      // Odd widths bring row padding into play: 301 bytes are stored as 304 in a BMP. A row of 301
      // pixels is also longer than the 254 that one literal stretch may hold.
      for (const auto& [width, height] : {std::pair{1, 1}, {2, 5}, {301, 7}}) {
        const TestImage image = RandomImage(type, width, height);
        EXPECT_TRUE(SamePixels(Decoded(Encoded(image, c.options)), Opaque(image))) << width;
      }
    }
  }
}

TEST(FileCodecs, RunLengthsShrinkFlatImages) {
  // Each row has a flat start of at least 300 pixels, more than one run can hold, and a flat end
  // of 360. Between them values repeat once, twice, three or four times depending on the row,
  // which covers both sides of the shortest run of 3.
  const auto image = GeneratedImage<PixelU8>(700, 20, [](int x, int y) {
    return x < 300 + y ? 7 : x < 340 ? x / (1 + y % 4) : 200;
  });
  const Bytes file = Encoded(image, BmpOptions{true});
  // The 14000 pixels would take as many bytes without runs. Of the 3000 allowed, 1078 go to the
  // headers and the palette.
  EXPECT_LT(file.size(), 3000u);
  EXPECT_TRUE(SamePixels(Decoded(file), image));
}

TEST(FileCodecs, LossyFormatsTradeSizeForFidelity) {
  // Smooth ramps with a little noise. No channel wraps around: the highest values are 129, 190 and
  // 250, so there are no hard edges to spoil the comparison.
  const auto image = GeneratedImage<PixelRGB32>(128, 96, [](int x, int y) {
    return RGB_struct{uint8_t(x + (x * y) % 3), uint8_t(2 * y), uint8_t(250 - x), 0};
  });
  const Bytes fine = Encoded(image, JpegOptions{1000});
  EXPECT_TRUE(NearPixels(Decoded(fine), image, 6));  // colour is kept at half the resolution
  EXPECT_LT(Encoded(image, JpegOptions{0}).size(), fine.size() / 2);

  const Bytes small = Encoded(image, Jpeg2000Options{false, 40});
  // The pixels hold 36864 bytes of colour, so the bound is 970 bytes. Dividing by 38 leaves some
  // room above the 40 asked for.
  EXPECT_LT(small.size(), 128 * 96 * 3 / 38u);
  EXPECT_TRUE(NearPixels(Decoded(small), image, 8));
}

TEST(FileCodecs, PalettesGiveIndexesGreysOrColours) {
  const TestFolder folder;
  const TestFile file = folder / "indexed";
  const Palette rainbow = Rainbow();
  // The largest index is 2 * 39 + 8 = 86, so the pixels stay within the palette without wrapping.
  const auto indexes = GeneratedImage<PixelU8>(40, 9, [](int x, int y) { return 2 * x + y; });
  const auto colours = GeneratedImage<PixelRGB32>(40, 9, [&](int x, int y) {
    const auto entry = rainbow[2 * x + y];
    return RGB_struct{entry.blue, entry.green, entry.red, 0};
  });
  TestImage greys;
  ASSERT_EQ(Convert(colours, greys), kSuccess);

  for (const std::string_view type : {"BMP", "PNG", "TIFF", "TQMX", "JPEG2000", "JPEG"}) {
    SCOPED_TRACE(type);
    ASSERT_EQ(WriteImage(indexes, file, type, rainbow), kSuccess);
    TestImage image, colour(OVRA_IMAGE_RGB32);
    // Starts with one entry so that the formats without an indexed form must really clear it.
    Palette palette(1);
    ASSERT_EQ(ReadImage(colour, file, &palette), kSuccess);
    // Indexes written with a palette arrive as colours in an RGB32 target, even though the palette
    // is asked for as well. Only JPEG may deviate.
    EXPECT_TRUE(NearPixels(colour, colours, type == "JPEG" ? 8 : 0));
    if (type.starts_with("JPEG")) {  // these have no indexed form
      EXPECT_TRUE(palette.empty());
      continue;
    }
    EXPECT_EQ(palette, rainbow);
    // The same file read in two ways: a caller who takes the palette gets the indexes, and one who
    // does not gets the greys of the colours.
    ASSERT_EQ(ReadImage(image, file, &palette), kSuccess);
    EXPECT_TRUE(SamePixels(image, indexes));
    ASSERT_EQ(ReadImage(image, file), kSuccess);
    EXPECT_TRUE(SamePixels(image, greys));
    ASSERT_EQ(ReadImageAndLumenoInfo(colour, file), kSuccess);
    // TQMX is the exception: this call gives back the indexes from it, and greys from the other
    // indexed formats.
    EXPECT_TRUE(SamePixels(colour, type == "TQMX" ? indexes : greys));
  }
}

TEST(FileCodecs, PngAgreesWithOtherPrograms) {
  const auto image = ImageOf<PixelRGB32>({{{1, 2, 3, 0}, {4, 5, 6, 0}}});
  const Bytes file = Encoded(image, PngOptions{});
  png_image png{};
  png.version = PNG_IMAGE_VERSION;
  ASSERT_TRUE(png_image_begin_read_from_memory(&png, file.data(), file.size()));
  png.format = PNG_FORMAT_RGBA;
  Bytes rgba(8);
  ASSERT_TRUE(png_image_finish_read(&png, nullptr, rgba.data(), 0, nullptr));
  // Pixels lie in memory as blue, green, red, while libpng was asked for red first. The missing
  // fourth channel reads as opaque.
  EXPECT_EQ(rgba, (Bytes{3, 2, 1, 255, 6, 5, 4, 255}));

  // Reuses the width and height that reading left in `png`, so each file is 2 x 1 pixels. The
  // whole 300-byte buffer is decoded, so the bytes after the end of the PNG must do no harm.
  const auto written = [&](uint32_t format, const void* pixels) {
    Bytes bytes(300);
    size_t size = bytes.size();
    png.format = format;
    EXPECT_TRUE(png_image_write_to_memory(&png, bytes.data(), &size, 0, pixels, 0, nullptr));
    return Decoded(bytes);
  };
  const uint16_t words[] = {0x0102, 0xFFFE};
  EXPECT_TRUE(SamePixels(written(PNG_FORMAT_RGBA, rgba.data()), image));
  // The same bytes taken as pairs of grey and alpha are 3, 2 and 1, 255; the greys 3 and 1 remain
  // and the alpha has no influence.
  EXPECT_TRUE(SamePixels(written(PNG_FORMAT_GA, rgba.data()), ImageOf<PixelU8>({{3, 1}})));
  // The two bytes of each word differ, so swapping them would show: 0x0102 must come back as 258.
  EXPECT_TRUE(SamePixels(written(PNG_FORMAT_LINEAR_Y, words), ImageOf<PixelU16>({{258, 65534}})));
}

// `table` holds the colours or the bit fields.
Bytes Bmp(int width, int height, uint32_t bits, uint32_t coding, std::vector<uint32_t> table,
          const Bytes& pixels) {
  const uint32_t entries = table.size();
  // These 13 words and the two letters make up the 54 bytes of headers. The file size and the byte
  // count of the pixels stay 0, which DecodeBmp does not mind. The count of table entries is taken
  // beforehand, because the insertion changes the size.
  table.insert(table.begin(), {0, 0, 54 + 4 * entries, 40, uint32_t(width), uint32_t(height),
                               1 | bits << 16, coding, 0, 0, 0, bits <= 8 ? entries : 0, 0});
  Bytes file(2 + 4 * table.size() + pixels.size());
  std::memcpy(&file[0], "BM", 2);
  std::memcpy(&file[2], table.data(), 4 * table.size());
  std::ranges::copy(pixels, file.end() - pixels.size());
  return file;
}

TEST(FileCodecs, ReadsTheBitmapsOfOtherPrograms) {
  const std::vector<uint32_t> greys{0, 0x090909, 0x050505};
  // The negative height puts the top row first. 0xA0 begins with the bits 101 and 0x40 with 010;
  // each row is padded to 4 bytes.
  EXPECT_TRUE(SamePixels(Decoded(Bmp(3, -2, 1, 0, greys, {0xA0, 0, 0, 0, 0x40, 0, 0, 0})),
                         Drawn({"9.9", ".9."})));
  // From the bottom: a run of 3 gives 1, 2, 1; the row ends; a move by 1, 1 leads to the second
  // pixel of the top row; 3 literal pixels give 2, 1, 2. What the move passes over keeps index 0.
  const Bytes runs{3, 0x12, 0, 0, 0, 2, 1, 1, 0, 3, 0x21, 0x20, 0, 1};
  EXPECT_TRUE(SamePixels(Decoded(Bmp(4, 3, 4, 2, greys, runs)), Drawn({".595", "....", "959."})));
  // The second pixel is 0x041F: blue is 31 of 31 and becomes 255, green is 32 of 63 and becomes
  // 130.
  EXPECT_TRUE(SamePixels(Decoded(Bmp(2, 1, 16, 3, {0xF800, 0x7E0, 0x1F}, {0, 0xF8, 0x1F, 0x04})),
                         ImageOf<PixelRGB32>({{{0, 0, 255, 0}, {255, 130, 0, 0}}})));
  // The fourth byte, 255, is covered by no bit field and must come back as 0.
  EXPECT_TRUE(SamePixels(Decoded(Bmp(1, 1, 32, 0, {}, {1, 2, 3, 255})),
                         ImageOf<PixelRGB32>({{{1, 2, 3, 0}}})));

  TestImage image;
  EXPECT_EQ(UnflattenImage(image, Bmp(1, 1, 12, 0, {}, Bytes(4))), kBadFilePixelDepth);
  // Five pixels in a row of four: with 8 bits the padded row is no wider, so the run is refused.
  EXPECT_EQ(UnflattenImage(image, Bmp(4, 1, 8, 1, greys, {5, 1, 0, 1})), kBadFileFormat);
  // These files hold hardly any pixel data, so the sizes must be refused by the limits in
  // Picture::Begin. INT32_MIN tests a negative width, and a height whose sign cannot be dropped in
  // 32 bits.
  for (const int side : {50'000, INT32_MAX, INT32_MIN}) {
    EXPECT_EQ(UnflattenImage(image, Bmp(side, side, 24, 0, {}, Bytes(4))), kBadFileFormat);
    EXPECT_EQ(UnflattenImage(image, Bmp(50'000, side, 8, 1, greys, {0, 1})), kBadFileFormat);
  }
}

TEST(FileCodecs, ReadsTheTiffFilesOfOtherPrograms) {
  const TestFolder folder;
  const TestFile file = folder / "a";
  // Each call replaces the file, so the previous handle must have been closed, which `read` does.
  const auto create = [&](int width, int height, int bits, int samples, int photometric) {
    TIFF* tiff = TIFFOpen(file, "wb");  // big-endian
    TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, width);
    TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, height);
    TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, bits);
    TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, samples);
    TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, photometric);
    return tiff;
  };
  TestImage image;
  const auto read = [&](TIFF* tiff) {
    TIFFClose(tiff);
    return ReadImageAndLumenoInfo(image, file);
  };

  TIFF* tiff = create(20, 18, 16, 3, PHOTOMETRIC_RGB);
  TIFFSetField(tiff, TIFFTAG_PLANARCONFIG, PLANARCONFIG_SEPARATE);
  TIFFSetField(tiff, TIFFTAG_TILEWIDTH, 16);
  TIFFSetField(tiff, TIFFTAG_TILELENGTH, 16);
  // The image takes 2 x 2 tiles, and each channel has its own plane, which makes 12. Tiles 0 to 3
  // are red, 4 to 7 green and 8 to 11 blue.
  for (int tile = 0; tile < 12; ++tile) {
    uint16_t samples[256];
    for (int i = 0; i < 256; ++i) samples[i] = 256 * tile + i;
    TIFFWriteEncodedTile(tiff, tile, samples, sizeof samples);
  }
  ASSERT_EQ(read(tiff), kSuccess);
  EXPECT_TRUE(SamePixels(image, GeneratedImage<PixelRGBU64>(20, 18, [](int x, int y) {
                           // Each sample tells its tile and its place there: x = 17, y = 2 lies in
                           // tile 1 at 2 * 16 + 1 = 33, so red is 289. Green and blue come 4 and 8
                           // tiles later, which adds 1024 and 2048.
                           const uint16_t red = y / 16 * 512 + x / 16 * 256 + y % 16 * 16 + x % 16;
                           return RGBU64_struct{uint16_t(red + 2048), uint16_t(red + 1024), red, 0};
                         })));

  // Two rows of one byte, with the bits 101 and 010. Where 0 means white, the clear bits must
  // become 255. The remaining bytes serve the cases below.
  uint8_t strip[8] = {0xA0, 0x40};
  tiff = create(3, 2, 1, 1, PHOTOMETRIC_MINISWHITE);
  TIFFSetField(tiff, TIFFTAG_COMPRESSION, COMPRESSION_CCITTFAX4);
  TIFFWriteEncodedStrip(tiff, 0, strip, 2);
  ASSERT_EQ(read(tiff), kSuccess);
  EXPECT_TRUE(SamePixels(image, Drawn({".#.", "#.#"}, 255)));

  Bytes padded(40 * 8, 9);
  tiff = create(40, 8, 8, 1, PHOTOMETRIC_MINISBLACK);
  TIFFSetField(tiff, TIFFTAG_COMPRESSION, COMPRESSION_ADOBE_DEFLATE);
  TIFFSetField(tiff, TIFFTAG_ROWSPERSTRIP, 8);
  TIFFWriteEncodedStrip(tiff, 0, padded.data(), padded.size());
  TIFFClose(tiff);
  const auto readWithHeight = [&](char height) {
    std::string bytes = file.Content();
    // Finds the directory entry of the image height: tag 0x0101, type 3 (16 bits) and count 1, all
    // big-endian. The value follows in bytes 8 and 9, so byte 9 is its low half. Only the declared
    // height changes; the strip keeps its 8 rows.
    bytes[bytes.rfind(std::string("\1\1\0\3\0\0\0\1", 8)) + 9] = height;
    file.Write(bytes);
    return ReadImageAndLumenoInfo(image, file);
  };
  ASSERT_EQ(readWithHeight(5), kSuccess) << "a strip may be padded";
  EXPECT_TRUE(SamePixels(image, GeneratedImage<PixelU8>(40, 5, [](int, int) { return 9; })));

  tiff = create(40, 8, 8, 1, PHOTOMETRIC_MINISBLACK);
  TIFFSetField(tiff, TIFFTAG_COMPRESSION, COMPRESSION_JPEG);
  // The strip may hold 16 rows but gets 8, as high as the image at first. Raising the height to 16
  // then asks for rows that the data lacks.
  TIFFSetField(tiff, TIFFTAG_ROWSPERSTRIP, 16);
  TIFFWriteEncodedStrip(tiff, 0, padded.data(), padded.size());
  ASSERT_EQ(read(tiff), kSuccess);
  EXPECT_EQ(readWithHeight(16), kBadFileFormat) << "but not too short";

  // The decoder stops before the last pixels of such a strip.
  constexpr int kWidth = 30'000, kHeight = 150;
  Bytes tooLong(kWidth * (kHeight + 1), 9);
  tiff = create(kWidth, kHeight, 8, 1, PHOTOMETRIC_MINISBLACK);
  TIFFSetField(tiff, TIFFTAG_COMPRESSION, COMPRESSION_ADOBE_DEFLATE);
  TIFFSetField(tiff, TIFFTAG_ROWSPERSTRIP, kHeight);
  TIFFWriteEncodedStrip(tiff, 0, tooLong.data(), tooLong.size());
  // Images full of 77 are made and released just before the read, so that their memory is likely
  // to be used again. A pixel that the decoder leaves unset could then show up as 77.
  const auto other = [] {
    return GeneratedImage<PixelU8>(kWidth, kHeight, [](int, int) { return 77; });
  };
  { const TestImage disposedOf[] = {other(), other()}; }
  ASSERT_EQ(read(tiff), kSuccess);
  EXPECT_EQ(std::ranges::count(AllPixels<PixelU8>(image), 77), 0) << "pixels of other images";

  tiff = create(1, 1, 64, 1, PHOTOMETRIC_MINISBLACK);
  TIFFWriteEncodedStrip(tiff, 0, strip, 8);
  EXPECT_EQ(read(tiff), kBadFilePixelDepth);

  // Declares 10^10 pixels with 8 bytes of data behind them.
  tiff = create(100'000, 100'000, 8, 1, PHOTOMETRIC_MINISBLACK);
  TIFFSetField(tiff, TIFFTAG_COMPRESSION, COMPRESSION_LZW);
  TIFFWriteRawStrip(tiff, 0, strip, 8);
  EXPECT_EQ(read(tiff), kBadFileFormat);
}

// One scan of all blocks for each bit of each coefficient, so a small file could take minutes.
TEST(FileCodecs, JpegsOfManyScansAreRefused) {
  const TestFolder folder;
  const TestFile file = folder / "a.jpg";
  const auto readWithBits = [&](int bits) {
    // The first scan holds the constant coefficient. The others take one of the 63 remaining
    // coefficients each: first down to the highest bit position in use, then refined by one bit
    // per scan. That makes 1 + 63 * bits scans.
    std::vector<jpeg_scan_info> scans{{1, {0}, 0, 0, 0, 0}};
    for (int k = 1; k < DCTSIZE2; ++k) {
      for (int bit = bits - 1; bit >= 0; --bit)
        scans.push_back({1, {0}, k, k, bit == bits - 1 ? 0 : bit + 1, bit});
    }
    jpeg_error_mgr errors;
    jpeg_compress_struct jpeg{};
    jpeg.err = jpeg_std_error(&errors);
    jpeg_create_compress(&jpeg);
    FILE* const stream = std::fopen(file, "wb");
    jpeg_stdio_dest(&jpeg, stream);
    jpeg.image_width = jpeg.image_height = DCTSIZE;
    jpeg.input_components = 1;
    jpeg.in_color_space = JCS_GRAYSCALE;
    // Needs the colour space, and resets the list of scans, so it has to stand between the two.
    jpeg_set_defaults(&jpeg);
    jpeg.scan_info = scans.data();
    jpeg.num_scans = int(scans.size());
    jpeg_start_compress(&jpeg, TRUE);
    JSAMPLE row[DCTSIZE] = {200, 10, 30};
    JSAMPROW rows[] = {row};
    while (jpeg.next_scanline < jpeg.image_height) jpeg_write_scanlines(&jpeg, rows, 1);
    // Writes out what is still buffered but leaves the stream open, so the stream is closed
    // separately before the file is read.
    jpeg_finish_compress(&jpeg);
    jpeg_destroy_compress(&jpeg);
    std::fclose(stream);
    return ReadImage(TestImage(), file, nullptr);
  };
  EXPECT_EQ(readWithBits(1), kSuccess) << "64 scans";
  EXPECT_EQ(readWithBits(2), kBadFileFormat) << "127 scans";
}

TEST(FileCodecs, Jpeg2000NeedsEveryTileThatItDeclares) {
  const TestImage source = RandomImage<PixelU8>(16, 16);
  // Sets the byte at `offset` from the first occurrence of the marker, then drops everything
  // before the start of the codestream. The marker must occur in the file.
  const auto changed = [&](uint8_t marker, int offset, uint8_t value) {
    Bytes file = Encoded(source, Jpeg2000Options{});
    std::ranges::search(file, Bytes{0xFF, marker}).begin()[offset] = value;
    file.erase(file.begin(), std::ranges::search(file, Bytes{0xFF, 0x4F}).begin());  // the boxes
    return file;
  };
  constexpr uint8_t kSizes = 0x51, kTilePart = 0x90;
  TestImage image;
  // Byte 9 is the low byte of the image width, so 16 becomes 32, and the tiles present no longer
  // cover the image.
  EXPECT_EQ(UnflattenImage(image, changed(kSizes, 9, 32)), kBadFileFormat) << "twice the width";
  // Byte 11 is the number of parts of the tile, where 0 means that it is not stated.
  EXPECT_TRUE(SamePixels(Decoded(changed(kTilePart, 11, 0)), source)) << "parts need no count";
}

// Encodes one small image per parameter and gives the tests a way to read damaged copies of it.
// The libraries may not print anything meanwhile: stderr is captured before each test and must be
// empty after it.
class DamagedFiles : public testing::TestWithParam<std::tuple<FileOptions, uint32_t>> {
 protected:
  void SetUp() override { testing::internal::CaptureStderr(); }
  void TearDown() override { EXPECT_EQ(testing::internal::GetCapturedStderr(), ""); }

  Status Read(const Bytes& bytes) {
    // The target starts with a pixel of its own, because a failed read must leave it as it was.
    TestImage image = Drawn({"7"});
    const Status status = UnflattenImage(image, bytes);
    EXPECT_TRUE(status == kSuccess || SamePixels(image, Drawn({"7"})));
    return status;
  }

  const FileOptions options = std::get<0>(GetParam());
  // Initialized from `options`, so it has to be declared after it.
  const Bytes file = Encoded(RandomImage(std::get<1>(GetParam()), 5, 4), options, Rainbow());
};

TEST_P(DamagedFiles, CutOffAnywhereAreRefused) {
  // Stops one byte short of the whole file, so even a missing last byte must be noticed.
  for (size_t size = 0; size < file.size(); ++size) {
    EXPECT_EQ(Read({file.begin(), file.begin() + size}), kBadFileFormat) << size;
  }
}

// Only PNG has checksums; in other formats a changed byte may be just another picture.
TEST_P(DamagedFiles, ChangedAnywhereAreSurvived) {
  for (size_t i = 0; i < file.size(); ++i) {
    // Flips the lowest bit, which changes a number by one, and then all bits, which can turn a
    // small size into a huge one.
    for (const uint8_t bits : {0x01, 0xFF}) {
      Bytes damaged = file;
      damaged[i] ^= bits;
      const Status status = Read(damaged);
      // Running out of memory is not among the accepted results, so a size blown up by the damage
      // has to be refused before it is allocated.
      EXPECT_TRUE(status == kBadFileFormat ||
                  (!std::holds_alternative<PngOptions>(options) &&
                   (status == kSuccess || status == kBadFilePixelDepth)))
          << "byte " << i << ": " << testing::PrintToString(status);
    }
  }
}

// Six sets of options times two types give 12 instances, named by their index since the options
// have no printable name. Run lengths apply only to U8, so the RGB32 instance of BMP covers plain
// rows.
INSTANTIATE_TEST_SUITE_P(
    FileCodecs, DamagedFiles,
    testing::Combine(testing::Values<FileOptions>(BmpOptions{true}, TiffOptions{},
                                                  TiffOptions{2, 1, OVRA_TIFF_LZW}, JpegOptions{},
                                                  PngOptions{}, Jpeg2000Options{}),
                     testing::Values<uint32_t>(OVRA_IMAGE_U8, OVRA_IMAGE_RGB32)),
    [](const auto& test) { return std::to_string(test.index); });

}  // namespace
