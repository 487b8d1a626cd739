/*
 * Drives the picture browser through its C entry points: thumbnails are inserted, deleted,
 * replaced and focused in an RGB32 image, and pixels, cell indices and error codes are read back.
 * TestBrowser holds the image, the output arrays and the error that its calls share, so a
 * rectangle read afterwards belongs to the last call that wrote it. Its constructor sets up the
 * browser and then the focus, before a test can insert anything.
 */
#include "gw/browser.h"

#include "testing/checks.h"

namespace {

using Words = std::vector<int32_t>;

struct TestBrowser {
  explicit TestBrowser(const BrowserOptions& options, float aspectRatio = 0) {
    GW_BrowserSetup(image.ref(), &options, aspectRatio, nullptr, &rows, &error);
    GW_BrowserFocusSetup(image.ref(), 0xFF8000, &error);
  }
  int Insert(const TestImage& thumbnail, bool atEnd = false) {
    int32_t index = -9;
    GW_BrowserInsert(thumbnail.ref(), image.ref(), atEnd, nullptr, &index, location, rectangle,
                     &error);
    return index;
  }
  int Delete(int32_t index, bool leaveGap) {
    GW_BrowserDelete(image.ref(), leaveGap, &index, location, rectangle, &error);
    return index;
  }
  void Focus(int32_t index) {
    uint32_t focused = 1;
    GW_BrowserFocus(image.ref(), /*multiple=*/1, &focused, /*set=*/1, &index, location, rectangle,
                    &error);
  }
  uint32_t At(int x, int y) const { return image.at<PixelBits<uint32_t>>(x, y); }

  TestImage image{OVRA_IMAGE_RGB32};
  int32_t rows = 0;
  HostArray<int32_t> location, rectangle;
  HostError error;
};

TestImage Flat(uint8_t level, int width = 10, int height = 10) {
  return GeneratedImage<PixelU8>(width, height, [=](int, int) { return level; });
}

TEST(Browser, FitsThumbnailsIntoTheMiddleOfTheirCells) {
  TestBrowser browser({640, 480, 4, 0x404040, 5, 0});
  browser.Insert(Flat(1, 1000, 200));
  browser.Insert(Flat(2));
  EXPECT_EQ(browser.rows, 3);
  // Four columns in 640 pixels make cells 160 wide. With a spacing of 5 the second picture area
  // runs from 160 + 5 = 165 to 319 - 5 = 314.
  EXPECT_EQ(browser.rectangle.elements(), (Words{165, 5, 314, 116}));
  // The picture areas are 150 by 112. The 1000 by 200 thumbnail becomes 150 by 30 and starts at
  // row 5 + (112 - 30) / 2 = 46; the 10 by 10 one becomes 112 by 112 and starts at column 165 +
  // (150 - 112) / 2 = 184.
  EXPECT_EQ(
      (std::array{browser.At(5, 45), browser.At(5, 46), browser.At(183, 5), browser.At(184, 5)}),
      (std::array<uint32_t, 4>{0x404040, 0x010101, 0x404040, 0x020202}));
  EXPECT_EQ((std::array{browser.At(0, 9), browser.At(159, 0), browser.At(2, 9), browser.At(4, 9)}),
            (std::array<uint32_t, 4>{0x9F9F9F, 0x202020, 0x404040, 0x202020}));
}

TEST(Browser, DeepPixelsBecomeLevels) {
  const auto shown = [](const TestImage& thumbnail, uint32_t bitDepth) {
    ThrowIfError(SetBitDepth(thumbnail, bitDepth));
    // The image is 3 by 1 with one cell and no spacing, so a 3 by 1 thumbnail is shown pixel for
    // pixel.
    TestBrowser browser({3, 1, 1, 0, 0, 3}, 3);
    browser.Insert(thumbnail);
    return Words{int(browser.At(0, 0) & 255), int(browser.At(1, 0) & 255),
                 int(browser.At(2, 0) & 255)};
  };
  // With 12 bits, 24 becomes ((24 >> 3) + 1) >> 1 = 2, while 4096 no longer fits and turns into
  // 255.
  EXPECT_EQ(shown(ImageOf<PixelI16>({{-5, 24, 4096}}), 12), (Words{0, 2, 255}));
  EXPECT_EQ(shown(ImageOf<PixelI16>({{9, 9, 9}}), 0), (Words{128, 128, 128}));
  EXPECT_EQ(shown(ImageOf<PixelFloat32>({{-1, NAN, 2}}), 0), (Words{0, 0, 255}));
  // Six columns shrink to three with a step of 2.5, so the middle one blends 100 and 201 half and
  // half to 150.
  EXPECT_EQ(shown(ImageOf<PixelU8>({{0, 0, 100, 201, 0, 9}, {0, 0, 0, 0, 0, 0}}), 0),
            (Words{0, 150, 9}));
}

TEST(Browser, GapsAreFilledFirstAndTheGridGrows) {
  TestBrowser browser({40, 20, 2, 0, 2, 2}, 1);
  for (int i = 0; i < 3; ++i) EXPECT_EQ(browser.Insert(Flat(9)), i);
  EXPECT_EQ(browser.image->height, 40);
  EXPECT_EQ(browser.Delete(1, /*leaveGap=*/true), 1);
  EXPECT_EQ(browser.Delete(1, true), -1);
  EXPECT_EQ(browser.Insert(Flat(9), /*atEnd=*/true), 3);
  EXPECT_EQ(browser.Insert(browser.image), 1);
  int32_t index = -1;
  // Cells are 20 by 20, so the point (21, 61) lies in column 1 of row 3. That is index 3 * 2 + 1 =
  // 7, and four rows make 80 pixels.
  GW_BrowserReplace(Flat(9).ref(), browser.image.ref(), nullptr, &index, nullptr,
                    HostArray<int32_t>{21, 61}, &browser.error);
  EXPECT_EQ(std::pair(index, browser.image->height), std::pair(7, 80));
}

TEST(Browser, AfterACompactingDeleteItIsAsIfThePictureHadNeverBeenThere) {
  for (int style = 0; style < 6; ++style) {
    // Picture 3 is the last one and focused; deleting picture 0 instead moves focused pictures to
    // other cells.
    for (const int deleted : {0, 3}) {
      TestBrowser browser({61, 25, 3, 0x305070, 2 + style % 4, style}, 1),
          expected({61, 25, 3, 0x305070, 2 + style % 4, style}, 1);
      for (int i = 0; i < 4; ++i) {
        for (TestBrowser* each : {&browser, &expected}) {
          if (each == &expected && i == deleted) continue;
          const int index = each->Insert(RandomImage<PixelU8>(9, 30, i + 1));
          if (i % 2) each->Focus(index);
        }
      }
      browser.Delete(deleted, /*leaveGap=*/false);
      EXPECT_TRUE(SamePixels(browser.image, expected.image)) << style;
      browser.Delete(2, false), expected.Delete(2, false);
      for (TestBrowser* each : {&browser, &expected}) each->Insert(Flat(7));
      EXPECT_TRUE(SamePixels(browser.image, expected.image)) << style;
    }
  }
}

TEST(Browser, RefusesCellsWithoutPixelsAndAnImageThatHasChanged) {
  // Three pixels shared by four columns leave cells of width 0.
  EXPECT_EQ(TestBrowser({3, 9, 4, 0, 0, 0}).error.Take(), kSizesDiffer);
  EXPECT_EQ(TestBrowser({9, 9, 1, 0, -1, 0}).error.Take(), kSizesDiffer);
  TestBrowser browser({40, 40, 2, 0, 2, 2});
  browser.Focus(-2);
  EXPECT_EQ(browser.error.Take(), kBrowserNoCell);
  ThrowIfError(ResizeImage(browser.image, 10, 10));
  browser.Insert(Flat(9));
  EXPECT_EQ(browser.error.Take(), kSizesDiffer);
  ThrowIfError(ResizeAndCastImage(browser.image, 40, 40, OVRA_IMAGE_U8));
  browser.Insert(Flat(9));
  EXPECT_EQ(browser.error.Take(), kTypeNotSupported);
}

}  // namespace
